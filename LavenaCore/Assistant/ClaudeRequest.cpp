#include "LavenaCore/Assistant/ClaudeRequest.h"

namespace lavena::ClaudeRequest {

JSONValue body(const ClaudeConfig& config, std::string_view system, JSONValue::Array messages, bool stream) {
    // Tells the service what to keep for the next question, which then costs less.
    const auto cached = JSONValue::object({{"type", "ephemeral"}});
    JSONValue::Object members{
        {"model", config.model},
        {"max_tokens", config.maxTokens},
        {"stream", stream},
        {"system", JSONValue::array(
                       {JSONValue::object({{"type", "text"}, {"text", system}, {"cache_control", cached}})})},
        {"cache_control", cached},
        {"messages", std::move(messages)},
        {"output_config", JSONValue::object({{"effort", config.effort}})},
    };
    if (config.serverFallbacks) members["fallbacks"] = "default";
    return members;
}

std::vector<std::pair<std::string, std::string>> headers(const ClaudeConfig& config,
                                                         std::string_view apiKey) {
    std::vector<std::pair<std::string, std::string>> fields{
        {"content-type", "application/json"},
        {"x-api-key", std::string(apiKey)},
        {"anthropic-version", config.apiVersion},
    };
    if (config.serverFallbacks) fields.emplace_back("anthropic-beta", ClaudeConfig::fallbackBeta);
    return fields;
}

} // namespace lavena::ClaudeRequest
