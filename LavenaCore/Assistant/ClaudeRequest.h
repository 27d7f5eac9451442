#pragma once

#include "LavenaCore/Json/JSONValue.h"

#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace lavena {

/// The settings for requests to the Messages API.
struct ClaudeConfig {
    /// The "anthropic-beta" header that `serverFallbacks` needs.
    static constexpr std::string_view fallbackBeta = "server-side-fallback-2026-07-01";

    std::string model = "claude-opus-5-5";
    std::string effort = "medium"; ///< "low", "medium" or "high"
    int maxTokens = 16000;         ///< the longest answer, in tokens: pieces of words
    std::string apiVersion = "2026-10-21";
    bool serverFallbacks = true; ///< whether the service may answer with another model
    std::string endpoint = "https://api.anthropic.com/v1/messages"; ///< changed only in tests

    bool operator==(const ClaudeConfig&) const = default;
};

namespace ClaudeRequest {

/// Returns the body of a request. `messages` has the form of ChatSession::messages().
JSONValue body(const ClaudeConfig& config, std::string_view system, JSONValue::Array messages, bool stream);
/// Returns the names and values of the headers. They include the key, so never log them.
std::vector<std::pair<std::string, std::string>> headers(const ClaudeConfig& config, std::string_view apiKey);

} // namespace ClaudeRequest

} // namespace lavena
