#pragma once

#include "LavenaCore/Json/JSONValue.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>

namespace lavena {

/// Puts the events of one streamed answer of the Messages API together. A value; one thread at a time.
class StreamAccumulator {
public:
    /// Returns the piece of answer text that the event added, if any. Events of unknown or broken form change
    /// nothing. Throws ClaudeError, `stream`, for an error event.
    std::optional<std::string> apply(const JSONValue& event);

    const std::optional<std::string>& model() const { return model_; } ///< who answers
    const std::optional<std::string>& messageId() const { return messageId_; }
    const std::optional<std::string>& stopReason() const { return stopReason_; }
    const std::optional<JSONValue>& stopDetails() const { return stopDetails_; }
    bool isRefusal() const { return stopReason_ == "refusal"; }
    bool isCutOff() const { return stopReason_ == "max_tokens"; } ///< the model wanted to say more
    bool finished() const { return finished_; }                   ///< the end of the message has come

    JSONValue::Array content() const; ///< the answer's blocks in order
    std::string text() const;         ///< the text blocks in one, with "…" behind them if it is cut off
    /// What ChatSession keeps of the answer.
    JSONValue::Array echoContent() const { return sanitizeForEcho(content()); }
    /// Where another model took over, the service wants nothing back of what the first one thought.
    static JSONValue::Array sanitizeForEcho(JSONValue::Array blocks);

    const JSONValue::Object& usage() const { return usage_; }
    /// Figures of `usage`; 0 for those that were not told.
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
