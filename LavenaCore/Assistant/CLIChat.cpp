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

std::string contentText(const JSONValue* content) {
    if (!content) return "";
    if (const std::string* text = content->stringValue()) return *text;
    std::vector<std::string> texts;
    if (const JSONValue::Array* blocks = content->arrayValue())
        for (const JSONValue& block : *blocks)
            if (const std::string* text = block.findText("text")) texts.push_back(*text);
    return platform::text::joined(texts, "\n\n");
}

/// Some programs report the JSON document that their service sent. Replaces it by the message in it, and
/// keeps the text around it: there Claude Code says what to do, "Please run /login".
std::string readableMessage(const std::string& message) {
    std::string_view document;
    const CLIEvent event = CLIOutputParser::findLastResult(message, &document);
    if (event.kind != CLIEvent::Case::error) return message;
    const auto start = static_cast<std::size_t>(document.data() - message.data());
    return message.substr(0, start) + readableMessage(event.text) + message.substr(start + document.size());
}

/// Throws if Codex can't find its service, or with a subscription the region of the account, as it would go
/// on trying for minutes: at once without a network, otherwise after the last try, as a name may be unknown
/// for a moment. Not with a proxy, which may know the name. Other errors may pass without the internet: a
/// local server is busy, a proxy allows no WebSockets.
void throwIfUnreachable(const CLIEvent& event) {
    using Case = platform::HttpError::Case;
    const auto says = [&event](const char* words) { return event.text.find(words) != event.text.npos; };
    const bool isSearching = says("failed to lookup address") || says("routing discovery failed");
    if (event.kind != CLIEvent::Case::error || !isSearching) return;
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
                            const std::optional<std::string>& path) {
    const CLIProgram program = cliProgram(engine, model, system);
    auto prompt = CLIPrompt::render(systemInPrompt(engine) ? std::optional(system) : std::nullopt, messages);
    prompt = platform::text::replacing(prompt, "@", program.escapedAt);
    CLIOutputParser parser(engine);
    std::optional<CLIRunError> failure;
    try {
        const auto onLine = [&](std::string_view line) {
            const CLIEvent event = parser.consume(line);
            if (event.kind == CLIEvent::Case::delta && onDelta) onDelta(event.text);
            throwIfUnreachable(event);
        };
        CLIRunner::run(executable, program, prompt, path, onLine);
    } catch (const CLIRunError& error) {
        failure = error;
    }
    parser.finish();
    // The program's own message explains more than its exit status.
    if (const auto& message = parser.errorMessage()) throw CLIRunError::answer(readableMessage(*message));
    if (failure) {
        const CLIEvent event = CLIOutputParser::findLastResult(failure->message);
        throw event.kind == CLIEvent::Case::error ? CLIRunError::answer(readableMessage(event.text))
                                                  : *failure;
    }
    if (platform::text::trimmed(parser.text(), platform::text::Space::blanksAndBreaks).empty())
        throw CLIRunError::emptyAnswer();
    return platform::text::replacing(parser.text(), program.escapedAt, "@");
}

} // namespace lavena
