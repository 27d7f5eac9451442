#include "LavenaCore/Assistant/ClaudeClient.h"

#include "LavenaCore/Assistant/ClaudeError.h"
#include "LavenaCore/Assistant/LineSplitter.h"
#include "Platform/Net/Download.h"
#include "Platform/Net/Http.h"
#include "Platform/Tasks/Cancellation.h"
#include "Platform/Text/Characters.h"
#include "Platform/Text/Utf8.h"
#include "Platform/Text/WhiteSpace.h"

namespace lavena {

namespace {

using platform::text::Space;

/// Removes the API key from an error message. Some services repeat the key there, and the message appears in
/// windows and reports.
std::string withoutKey(std::string_view text, std::string_view apiKey) {
    constexpr std::size_t shortestKey = 8; // removing anything shorter would only mangle words
    const auto key = platform::text::trimmed(apiKey, Space::ascii);
    return key.size() < shortestKey ? std::string(text) : platform::text::replacing(text, key, "…");
}

constexpr std::size_t keptErrorBytes = 1 << 20; // an error's text is cut off after 1 MB
/// How long to wait for the end of the HTTP response once the model's answer is complete. Only then can the
/// connection be reused.
constexpr double maxSecondsAfterAnswer = 1;

/// Returns the first line of an error that comes from a gateway, such as a company's proxy, and not from the
/// service. Returns an empty text for a web page, whose first line says nothing useful.
std::string firstLine(std::string_view body) {
    constexpr std::size_t maxCharacters = 200;
    const auto line = platform::text::lines(platform::text::trimmed(body, Space::blanksAndBreaks)).front();
    // U+FEFF is a byte order mark, which some pages begin with.
    if (line.starts_with('<') || line.starts_with("\uFEFF<")) return "";
    const auto start = platform::text::prefix(line, maxCharacters);
    return std::string(start) + (start.size() < line.size() ? "…" : "");
}

/// Returns the event in a line of the stream, or null if the line has none.
JSONValue eventIn(std::string_view line) {
    constexpr std::string_view field = "data:";
    return line.starts_with(field) ? JSONValue::parseOrNull(line.substr(field.size())) : nullptr;
}

/// Returns the error that a response reports. `apiKey` is removed from its text.
ClaudeError reportedError(int status, std::string_view body, std::string_view apiKey) {
    const JSONValue json = JSONValue::parseOrNull(body);
    const JSONValue* error = json.find("error");
    const std::string* type = error ? error->findText("type") : nullptr;
    const std::string* message = error ? error->findText("message") : nullptr;
    const std::string bodyText = json.isNull() ? platform::utf8::repaired(body) : json.serializedString();
    return ClaudeError::http(status, type ? std::optional(*type) : std::nullopt,
                             message ? withoutKey(*message, apiKey)
                                     : firstLine(withoutKey(bodyText, apiKey)));
}

StreamAccumulator sendOnce(platform::HttpRequest request, std::string_view apiKey,
                           const ClaudeClient::TextReceiver& onText) {
    StreamAccumulator answer;
    LineSplitter lines("\r\n", [&](std::string_view line) {
        if (answer.finished()) return;
        std::optional<std::string> piece;
        try {
            piece = answer.apply(eventIn(line));
        } catch (const ClaudeError& error) {
            // An error of the type "interrupted" isn't retried: a new answer would repeat text that the user
            // has already seen.
            if (!answer.content().empty())
                throw ClaudeError::stream("interrupted", withoutKey(error.what(), apiKey));
            throw ClaudeError::stream(*error.type, withoutKey(error.message, apiKey));
        }
        if (piece && onText) onText(*piece);
    });

    int status = 0;
    std::string errorBody;
    platform::HttpClient::Receiver receiver;
    receiver.onResponse = [&](const platform::HttpResponse& response) {
        status = response.status;
        // The service itself never redirects. If the response does, it comes from a filter, or from a network
        // that requires a sign-in.
        if (platform::isBlockedByNetwork(response) || (status >= 300 && status <= 399))
            throw platform::HttpError(platform::HttpError::Case::proxy);
        return true;
    };
    receiver.onData = [&](std::string_view bytes) {
        if (status == 200) {
            if (answer.finished()) return false;
            lines.append(bytes);
            if (answer.finished()) request.idleTimeoutSeconds = maxSecondsAfterAnswer;
            return true;
        }
        errorBody += bytes.substr(0, keptErrorBytes - errorBody.size());
        return errorBody.size() < keptErrorBytes;
    };
    try {
        platform::HttpClient::shared().stream(request, receiver);
    } catch (const LineTooLong& error) {
        throw ClaudeError::invalidResponse(error.what());
    } catch (const platform::HttpError& error) {
        // `onData` has stopped the transfer, because it has received enough of the error.
        if (error.kind == platform::HttpError::Case::stopped && status != 200)
            throw reportedError(status, errorBody, apiKey);
        if (status == 0 && error.kind == platform::HttpError::Case::badAnswer)
            throw ClaudeError::invalidResponse("no HTTP response");
        lines.flush();
        if (!answer.finished()) throw; // a complete answer counts, however its connection ends
    }
    if (status != 200) throw reportedError(status, errorBody, apiKey);
    lines.flush();

    if (!answer.finished()) throw ClaudeError::invalidResponse("stream ended before message_stop");
    if (!answer.isRefusal() && platform::text::trimmed(answer.text(), Space::blanksAndBreaks).empty())
        throw answer.isCutOff() ? ClaudeError::stream("max_tokens", "no text within the token limit")
                                : ClaudeError::invalidResponse("no text in the answer");
    return answer;
}

} // namespace

StreamAccumulator ClaudeClient::send(std::string_view system, const JSONValue::Array& messages,
                                     const std::string& apiKey, const TextReceiver& onText) const {
    if (apiKey.empty()) throw ClaudeError::missingAPIKey();

    platform::HttpRequest request;
    request.url = config.endpoint;
    request.method = "POST";
    for (auto& [name, value] : ClaudeRequest::headers(config, apiKey)) request.headers.add(name, value);
    constexpr bool stream = true;
    request.body = ClaudeRequest::body(config, system, messages, stream).serializedString();
    request.idleTimeoutSeconds = 600;
    request.redirects = platform::HttpRequest::Redirects::manual; // they would send the key elsewhere

    double delaySeconds = retryBaseDelaySeconds;
    for (int attempt = 0;; ++attempt, delaySeconds *= 3) {
        try {
            return sendOnce(request, apiKey, onText);
        } catch (const ClaudeError& error) {
            if (!error.isRetryable() || attempt >= maxRetries) throw;
        }
        platform::sleepSeconds(delaySeconds);
    }
}

} // namespace lavena
