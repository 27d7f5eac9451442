#pragma once

#include "LavenaCore/Json/JSONValue.h"
#include "LavenaCore/Records/Segment.h"
#include "LavenaCore/Transcripts/TranscriptFormatter.h"

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

namespace lavena {

/// The conversation with the assistant about one meeting. Its messages have the form that the Messages API
/// expects: user and assistant take turns. Each question brings along the segments, or utterances, that are
/// new since the last answered question, so each segment occurs only once. Not thread-safe.
class ChatSession {
public:
    explicit ChatSession(std::int64_t meetingId, TranscriptFormatter formatter = {Language::polish});

    TranscriptFormatter formatter; ///< formats the segments of the next question

    std::int64_t meetingId() const { return meetingId_; }
    const JSONValue::Array& messages() const { return messages_; }
    /// Returns the id of the last segment sent, or 0. The next question needs the segments after it.
    std::int64_t lastSentSegmentId() const { return lastSentSegmentId_; }
    bool hasPendingTurn() const { return beforeTurn_.has_value(); }

    /// Adds a question and returns all messages to send. This begins a turn, which `commit` or `rollback`
    /// ends. If an earlier turn is still open, it is rolled back first. Segments of other meetings are left
    /// out of the question, and so are those that were sent before.
    JSONValue::Array beginTurn(std::string_view question, const std::vector<Segment>& newSegments,
                               double meetingElapsedSeconds);
    /// Adds the answer's content blocks and ends the turn. If the answer has no text, rolls the turn back and
    /// returns false. Also returns false if no turn is open.
    bool commit(JSONValue::Array assistantContent);
    /// Discards the open turn, if any. Its segments are sent with the next question.
    void rollback();

private:
    struct State {
        std::size_t messageCount;
        std::int64_t lastSentSegmentId;
    };

    std::int64_t meetingId_;
    JSONValue::Array messages_;
    std::int64_t lastSentSegmentId_ = 0;
    std::optional<State> beforeTurn_; ///< what rollback() restores; empty if no turn is open
};

} // namespace lavena
