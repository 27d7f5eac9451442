#include "LavenaCore/Assistant/CLIChat.h"

#include "LavenaCore/Assistant/CLIOutputParser.h"
#include "LavenaCore/Assistant/CLIProgram.h"
#include "LavenaCore/Assistant/CLIRunError.h"
#include "LavenaCore/Assistant/CLIRunner.h"
#include "Platform/Net/Http.h"
#include "Platform/Text/WhiteSpace.h"

#include <fmt/format.h>

#include <vector>

namespace lavena {

namespace {

/// Returns the text of a message, whose content is either a text or a list of blocks.
std::string contentText(const JSONValue* content) {
    if (!content) return "";
    if (const std::string* text = content->stringValue()) return *text;
    std::vector<std::string> texts;
    if (const JSONValue::Array* blocks = content->arrayValue())
        for (const JSONValue& block : *blocks)
            if (const std::string* text = block.findText("text")) texts.push_back(*text);
    return platform::text::joined(texts, "\n\n");
}

/// Makes a program's error message readable. Some programs print the whole JSON document that their service
/// sent. This function replaces the document with the message in it. The text around it is kept, because
/// Claude Code says there what to do: "Please run /login".
std::string readableMessage(const std::string& message) {
    std::string_view document;
    const CLIEvent event = CLIOutputParser::findLastResult(message, &document);
    if (event.kind != CLIEvent::Case::error) return message;
    const auto start = static_cast<std::size_t>(document.data() - message.data());
    return message.substr(0, start) + readableMessage(event.text) + message.substr(start + document.size());
}

/// Throws platform::HttpError if the event says that Codex can't find its service. Codex itself would go on
/// trying for minutes.
///
/// Without a network, throws at once. With one, throws only after the last of five tries, because a host's
/// name may be unknown for a moment. With a proxy, doesn't throw even then, because the proxy may know the
/// name. Codex may recover from all other errors.
void throwIfUnreachable(const CLIEvent& event) {
    using Case = platform::HttpError::Case;
    const auto says = [&event](const char* words) { return event.text.find(words) != event.text.npos; };
    // "Routing discovery" is the search for the region of a subscriber's account.
    const bool isLookupError = says("failed to lookup address") || says("routing discovery failed");
    if (event.kind != CLIEvent::Case::error || !isLookupError) return;
    if (!platform::isNetworkReachable()) throw platform::HttpError(Case::offline);
    const bool wasLastTry = says(" 5/5");
    if (wasLastTry && !platform::hasProxy("https://chatgpt.com"))
        throw platform::HttpError(Case::hostNotFound);
}

} // namespace

std::string CLIPrompt::render(std::optional<std::string_view> system, const JSONValue::Array& messages) {
    std::string prompt;
    if (system)
        prompt =
            fmt::format("<zasady>\n{}\n- Nie używaj żadnych narzędzi ani poleceń: odpowiadasz wyłącznie na "
                        "podstawie tego tekstu.\n</zasady>\n\n",
                        *system);
    for (const JSONValue& message : messages) {
        const std::string* role = message.findText("role");
        if (!role) continue;
        const char* tag = *role == "assistant" ? "asystent" : "użytkownik";
        prompt += fmt::format("<{0}>\n{1}\n</{0}>\n\n", tag, contentText(message.find("content")));
    }
    return prompt;
}

std::string CLIChat::answer(ChatEngine engine, const platform::Path& executable,
                            const std::optional<std::string>& model, std::string_view system,
                            const JSONValue::Array& messages,
                            const std::function<void(std::string_view)>& onDelta,
                            const std::optional<std::string>& searchPath) {
    const CLIProgram program = cliProgram(engine, model, system);
    auto prompt = CLIPrompt::render(systemInPrompt(engine) ? std::optional(system) : std::nullopt, messages);
    // Otherwise Gemini CLI would take the text after an "@" for the name of a file.
    prompt = platform::text::replacing(prompt, "@", program.escapedAtSign);
    CLIOutputParser parser(engine);
    std::optional<CLIRunError> failure;
    try {
        const auto onLine = [&](std::string_view line) {
            const CLIEvent event = parser.consume(line);
            if (event.kind == CLIEvent::Case::delta && onDelta) onDelta(event.text);
            throwIfUnreachable(event);
        };
        CLIRunner::run(executable, program, prompt, searchPath, onLine);
    } catch (const CLIRunError& error) {
        failure = error;
    }
    parser.finish();
    // The program's own message explains more than its exit status.
    if (const auto& message = parser.errorMessage()) throw CLIRunError::answer(readableMessage(*message));
    if (failure) {
        // The failure's message is what the program wrote to standard error, which may be a JSON document.
        const CLIEvent event = CLIOutputParser::findLastResult(failure->message);
        throw event.kind == CLIEvent::Case::error ? CLIRunError::answer(readableMessage(event.text))
                                                  : *failure;
    }
    if (platform::text::trimmed(parser.text(), platform::text::Space::blanksAndBreaks).empty())
        throw CLIRunError::emptyAnswer();
    // The answer may quote the prompt, where each "@" is escaped.
    return platform::text::replacing(parser.text(), program.escapedAtSign, "@");
}

} // namespace lavena
