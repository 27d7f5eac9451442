#pragma once

#include "LavenaCore/Json/JSONValue.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>

namespace lavena {

/// Assembles one streamed answer of the Messages API from its events. A value type; one thread at a time.
class StreamAccumulator {
public:
    /// Returns the piece of answer text that the event added, if any. Unknown and malformed events are
    /// ignored. Throws ClaudeError, `stream`, for an error event.
    std::optional<std::string> apply(const JSONValue& event);

    const std::optional<std::string>& model() const { return model_; } ///< the one that answers
    const std::optional<std::string>& messageId() const { return messageId_; }
    const std::optional<std::string>& stopReason() const { return stopReason_; }
    const std::optional<JSONValue>& stopDetails() const { return stopDetails_; }
    bool isRefusal() const { return stopReason_ == "refusal"; }
    bool isCutOff() const { return stopReason_ == "max_tokens"; } ///< the model had more to say
    bool finished() const { return finished_; }                   ///< the message is complete

    JSONValue::Array content() const; ///< the answer's blocks in order
    std::string text() const;         ///< the text blocks joined, followed by "…" if the answer is cut off
    /// What ChatSession keeps of the answer.
    JSONValue::Array echoContent() const { return sanitizeForEcho(content()); }
    /// If another model took over, removes what the first one thought: the service doesn't accept that back.
    static JSONValue::Array sanitizeForEcho(JSONValue::Array blocks);

    const JSONValue::Object& usage() const { return usage_; }
    /// Figures from `usage`; 0 if the service didn't report them.
    std::int64_t inputTokens() const { return usageFigure("input_tokens"); }
    std::int64_t outputTokens() const { return usageFigure("output_tokens"); }
    std::int64_t cacheReadTokens() const { return usageFigure("cache_read_input_tokens"); }
    std::int64_t cacheWriteTokens() const { return usageFigure("cache_creation_input_tokens"); }

private:
    std::optional<std::string> applyDelta(const JSONValue& event);
    void mergeUsage(const JSONValue* figures);
    std::int64_t usageFigure(std::string_view key) const;

    std::map<std::int64_t, JSONValue::Object> blocksByIndex_;
    std::optional<std::string> model_, messageId_, stopReason_;
    std::optional<JSONValue> stopDetails_;
    JSONValue::Object usage_;
    bool finished_ = false;
};

} // namespace lavena
