#include "LavenaCore/Assistant/CLIOutputParser.h"

#include "LavenaCore/Assistant/LineSplitter.h"
#include "LavenaCore/Json/JSONValue.h"
#include "Platform/Text/WhiteSpace.h"

#include <utility>

namespace lavena {

namespace {

/// The text under one key of the object that stands under another, if its "type" is the given one.
const std::string* typedText(const JSONValue* object, std::string_view type, std::string_view key) {
    const std::string* found = object ? object->findText("type") : nullptr;
    return found && *found == type ? object->findText(key) : nullptr;
}

} // namespace

CLIEvent CLIOutputParser::answer(std::string text) {
    text_ = std::move(text);
    return {CLIEvent::Case::answer, text_};
}

CLIEvent CLIOutputParser::error(std::string message) {
    errorMessage_ = message;
    return {CLIEvent::Case::error, std::move(message)};
}

CLIEvent CLIOutputParser::consume(std::string_view line) {
    if (engine_ == ChatEngine::gemini) {
        if (raw_.size() + line.size() > LineSplitter::longest) throw LineTooLong();
        raw_.append(line).append("\n");
        return {};
    }
    const JSONValue event = JSONValue::parseOrNull(line);
    const std::string* type = event.findText("type");
    if (!type) return {};
    if (engine_ == ChatEngine::claudeCode) return consumeClaudeCode(event, *type);
    if (engine_ == ChatEngine::codex) return consumeCodex(event, *type);
    return {};
}

CLIEvent CLIOutputParser::consumeClaudeCode(const JSONValue& event, std::string_view type) {
    if (type == "stream_event") {
        const JSONValue* inner = event.find("event");
        const std::string* innerType = inner ? inner->findText("type") : nullptr;
        if (!innerType || *innerType != "content_block_delta") return {};
        const std::string* piece = typedText(inner->find("delta"), "text_delta", "text");
        if (!piece) return {};
        sawDelta_ = true;
        text_ += *piece;
        return {CLIEvent::Case::delta, *piece};
    }
    if (type != "result") return {};
    const std::string* result = event.findText("result");
    if (const JSONValue* failed = event.find("is_error"); failed && failed->boolValue() == true) {
        const std::string* message = result ? result : event.findText("subtype");
        return error(message ? *message : "error");
    }
    return result && !sawDelta_ ? answer(*result) : CLIEvent();
}

CLIEvent CLIOutputParser::consumeCodex(const JSONValue& event, std::string_view type) {
    if (type == "item.completed") {
        const std::string* message = typedText(event.find("item"), "agent_message", "text");
        if (!message) return {};
        return answer(text_.empty() ? *message : text_ + "\n\n" + *message);
    }
    if (type != "error" && type != "turn.failed") return {};
    const JSONValue* details = event.find("error");
    const std::string* message = details ? details->findText("message") : nullptr;
    if (!message) message = event.findText("message");
    return error(message ? *message : std::string(type));
}

CLIEvent CLIOutputParser::finish() {
    if (engine_ != ChatEngine::gemini) return {};
    const auto output = platform::text::trimmed(raw_, platform::text::Space::blanksAndBreaks);
    // Notices may stand before the document.
    for (std::size_t start = 0; start < output.size();) {
        const JSONValue document =
            output[start] == '{' ? JSONValue::parseOrNull(output.substr(start)) : nullptr;
        if (document.objectValue()) {
            const JSONValue* details = document.find("error");
            if (const std::string* message = details ? details->findText("message") : nullptr)
                return error(*message);
            if (const std::string* response = document.findText("response")) return answer(*response);
            break;
        }
        const std::size_t end = output.find('\n', start);
        start = end == output.npos ? end : end + 1;
    }
    return output.empty() ? CLIEvent() : answer(std::string(output));
}

} // namespace lavena
