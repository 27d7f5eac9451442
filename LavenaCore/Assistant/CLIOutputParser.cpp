#include "LavenaCore/Assistant/CLIOutputParser.h"

#include "LavenaCore/Assistant/LineSplitter.h"
#include "LavenaCore/Json/JSONValue.h"
#include "Platform/Json/Json.h"
#include "Platform/Text/WhiteSpace.h"

#include <utility>

namespace lavena {

namespace {

/// Returns the text under `key`, if the object's "type" is the given one. Otherwise returns a null pointer.
const std::string* textOfType(const JSONValue* object, std::string_view type, std::string_view key) {
    const std::string* found = object ? object->findText("type") : nullptr;
    return found && *found == type ? object->findText(key) : nullptr;
}

const std::string* firstText(const JSONValue* list) {
    const JSONValue::Array* values = list ? list->arrayValue() : nullptr;
    return values && !values->empty() ? values->front().stringValue() : nullptr;
}

} // namespace

CLIEvent CLIOutputParser::setAnswer(std::string text) {
    text_ = std::move(text);
    return {CLIEvent::Case::answer, text_};
}

CLIEvent CLIOutputParser::setError(std::string message) {
    errorMessage_ = message;
    return {CLIEvent::Case::error, std::move(message)};
}

CLIEvent CLIOutputParser::consume(std::string_view line) {
    if (engine_ == ChatEngine::gemini) {
        // All lines together are one JSON document, which may be as long as a line of another program.
        if (geminiOutput_.size() + line.size() > LineSplitter::maxLineBytes) throw LineTooLong();
        geminiOutput_.append(line).append("\n");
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
        if (innerType && *innerType == "message_start") {
            // If a message is still open, the connection was lost. This is the same message again, so the
            // first part is removed.
            if (openMessageStart_) text_.resize(*openMessageStart_);
            openMessageStart_ = text_.size();
        } else if (innerType && *innerType == "message_delta") {
            openMessageStart_.reset(); // this event is sent at the end of a message
        }
        if (!innerType || *innerType != "content_block_delta") return {};
        const std::string* piece = textOfType(inner->find("delta"), "text_delta", "text");
        if (!piece) return {};
        hasArrivedInPieces_ = true;
        text_ += *piece;
        return {CLIEvent::Case::delta, *piece};
    }
    if (type != "result") return {};
    const std::string* result = event.findText("result");
    const JSONValue* failed = event.find("is_error");
    if ((failed && failed->boolValue() == true) || (openMessageStart_ && !result)) {
        const std::string* message = result ? result : firstText(event.find("errors"));
        if (!message) message = event.findText("subtype");
        return setError(message ? *message : "error");
    }
    // If a message was broken off, the result has its whole text, which replaces the part in `text_`.
    // Otherwise the result only repeats the pieces.
    if (openMessageStart_) return setAnswer(text_.substr(0, *openMessageStart_) + *result);
    return result && !hasArrivedInPieces_ ? setAnswer(*result) : CLIEvent();
}

CLIEvent CLIOutputParser::consumeCodex(const JSONValue& event, std::string_view type) {
    if (type == "item.completed") {
        const std::string* message = textOfType(event.find("item"), "agent_message", "text");
        if (!message) return {};
        // The final answer replaces earlier messages, which only say what Codex is about to do. Messages that
        // aren't marked as final are joined.
        const std::string* phase = event.find("item")->findText("phase");
        const bool replacesText = text_.empty() || (phase && *phase == "final_answer");
        return setAnswer(replacesText ? *message : text_ + "\n\n" + *message);
    }
    // If a turn is completed with an answer, any earlier error was temporary, such as a lost connection.
    if (type == "turn.completed" && !text_.empty()) errorMessage_.reset();
    if (type != "error" && type != "turn.failed") return {};
    const JSONValue* details = event.find("error");
    const std::string* message = details ? details->findText("message") : nullptr;
    if (!message) message = event.findText("message");
    return setError(message ? *message : std::string(type));
}

CLIEvent CLIOutputParser::findLastResult(std::string_view output, std::string_view* documentText) {
    constexpr const char* uselessMessage = "[object Object]"; // what JavaScript prints for an object
    CLIEvent last;
    for (std::size_t start; (start = output.find('{')) != output.npos;) {
        output.remove_prefix(start);
        const std::string_view documentAndRest = output;
        try {
            // Removes the document from `output`.
            const auto document = platform::Json::takeFirst(output, platform::Json::RepeatedKeys::allowed);
            const platform::Json* details = document.find("error");
            const platform::Json* message = details ? details->find("message") : nullptr;
            const platform::Json* response = document.find("response");
            if (message && message->string() && *message->string() != uselessMessage)
                last = {CLIEvent::Case::error, *message->string()};
            else if (response && response->string())
                last = {CLIEvent::Case::answer, *response->string()};
            else
                continue;
            if (documentText)
                *documentText = documentAndRest.substr(0, documentAndRest.size() - output.size());
        } catch (const platform::JsonError&) {
            output.remove_prefix(1);
        }
    }
    return last;
}

CLIEvent CLIOutputParser::finish() {
    if (engine_ != ChatEngine::gemini) return {};
    const CLIEvent event = findLastResult(geminiOutput_);
    if (event.kind == CLIEvent::Case::error) return setError(event.text);
    if (event.kind == CLIEvent::Case::answer) return setAnswer(event.text);
    const auto output = platform::text::trimmed(geminiOutput_, platform::text::Space::blanksAndBreaks);
    return output.empty() ? CLIEvent() : setAnswer(std::string(output));
}

} // namespace lavena
