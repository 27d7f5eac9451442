#pragma once

#include "LavenaCore/Json/JSONValue.h"
#include "LavenaCore/Records/Segment.h"
#include "LavenaCore/Transcripts/TranscriptFormatter.h"

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

namespace lavena {

/// The conversation about one meeting, in the form that the Messages API expects: user and assistant take
/// turns. Each question includes the segments that no answered question has included, so that each is sent
/// only once. A value type; one thread at a time.
class ChatSession {
public:
    explicit ChatSession(std::int64_t meetingId, TranscriptFormatter formatter = {Language::polish});

    TranscriptFormatter formatter; ///< formats the segments of the next question

    std::int64_t meetingId() const { return meetingId_; }
    const JSONValue::Array& messages() const { return messages_; }
    /// The caller passes the meeting's segments after this one to `beginTurn`.
    std::int64_t lastSentSegmentId() const { return lastSentSegmentId_; }
    bool hasPendingTurn() const { return pending_.has_value(); }

    /// Begins a turn and returns all messages to send. `commit` or `rollback` ends it; a turn that is still
    /// open is rolled back. Segments of other meetings, or sent before, are left out.
    JSONValue::Array beginTurn(std::string_view question, const std::vector<Segment>& newSegments,
                               double meetingElapsedSeconds);
    /// Adds the answer's content blocks and ends the turn. Returns false if no turn is open, or if the answer
    /// has no text: then the turn is rolled back.
    bool commit(JSONValue::Array assistantContent);
    /// Discards the open turn, if any. Its segments are sent with the next question.
    void rollback();

private:
    struct Turn {
        std::size_t messageCount;
        std::int64_t lastSentSegmentId;
    };

    std::int64_t meetingId_;
    JSONValue::Array messages_;
    std::int64_t lastSentSegmentId_ = 0;
    std::optional<Turn> pending_; ///< the state before the open turn
};

} // namespace lavena
