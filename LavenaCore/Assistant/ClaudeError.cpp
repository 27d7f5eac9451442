#include "LavenaCore/Assistant/ClaudeError.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <tuple>
#include <utility>

namespace lavena {

namespace {

std::string describe(ClaudeError::Case kind, int status, const std::optional<std::string>& type,
                     const std::string& message) {
    switch (kind) {
    case ClaudeError::Case::http:
        return fmt::format("HTTP {} {}: {}", status, type.value_or(""), message);
    case ClaudeError::Case::stream:
        return fmt::format("Błąd strumienia {}: {}", type.value_or(""), message);
    case ClaudeError::Case::refusal:
        return type ? fmt::format("Model odmówił odpowiedzi ({}).", *type) : "Model odmówił odpowiedzi.";
    case ClaudeError::Case::invalidResponse:
        return "Nieprawidłowa odpowiedź: " + message;
    case ClaudeError::Case::missingAPIKey:
        break;
    }
    return "Brak klucza API Anthropic.";
}

} // namespace

ClaudeError::ClaudeError(Case kind, int status, std::optional<std::string> type, std::string message)
    : Error(describe(kind, status, type, message)),
      kind(kind),
      status(status),
      type(std::move(type)),
      message(std::move(message)) {}

ClaudeError ClaudeError::http(int status, std::optional<std::string> type, std::string message) {
    return {Case::http, status, std::move(type), std::move(message)};
}
ClaudeError ClaudeError::stream(std::string type, std::string message) {
    return {Case::stream, 0, std::move(type), std::move(message)};
}
ClaudeError ClaudeError::refusal(std::optional<std::string> category, std::string explanation) {
    return {Case::refusal, 0, std::move(category), std::move(explanation)};
}
ClaudeError ClaudeError::invalidResponse(std::string message) {
    return {Case::invalidResponse, 0, std::nullopt, std::move(message)};
}
ClaudeError ClaudeError::missingAPIKey() { return {Case::missingAPIKey, 0, std::nullopt, ""}; }

bool ClaudeError::isRetryable() const {
    constexpr std::array temporary{408, 429, 500, 502, 503, 504, 529}; // 529: the service is overloaded
    if (kind == Case::http) return std::find(temporary.begin(), temporary.end(), status) != temporary.end();
    return kind == Case::stream && (type == "overloaded_error" || type == "api_error");
}

bool ClaudeError::operator==(const ClaudeError& other) const {
    return std::tie(kind, status, type, message) ==
           std::tie(other.kind, other.status, other.type, other.message);
}

} // namespace lavena
