#pragma once

#include "LavenaCore/Json/JSONValue.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>

namespace lavena {

/// Puts together an answer of the Messages API from the events in which it arrives. Each answer needs a new
/// accumulator. Not thread-safe.
class StreamAccumulator {
public:
    /// Adds an event, and returns the piece of text in it, if any. Unknown and malformed events are ignored.
    /// Throws ClaudeError (`stream`) for an error event.
    std::optional<std::string> apply(const JSONValue& event);

    const std::optional<std::string>& model() const { return model_; } ///< the model that began to answer
    const std::optional<std::string>& messageId() const { return messageId_; }
    const std::optional<std::string>& stopReason() const { return stopReason_; }
    const std::optional<JSONValue>& stopDetails() const { return stopDetails_; }
    bool isRefusal() const { return stopReason_ == "refusal"; }
    bool isCutOff() const { return stopReason_ == "max_tokens"; } ///< the answer reached the maximum length
    bool finished() const { return finished_; }                   ///< the whole answer has arrived

    JSONValue::Array content() const; ///< the answer's blocks, in order
    std::string text() const;         ///< all text, followed by "…" if the answer is cut off
    /// Returns the blocks that ChatSession keeps and sends back with the next question.
    JSONValue::Array echoContent() const { return sanitizeForEcho(content()); }
    /// Prepares blocks for sending them back to the service. If another model took over during the answer,
    /// removes the thoughts of the first one, which the service wouldn't accept.
    static JSONValue::Array sanitizeForEcho(JSONValue::Array blocks);

    const JSONValue::Object& usage() const { return usage_; }
    /// Token counts from `usage()`; 0 if the service didn't report them.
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
