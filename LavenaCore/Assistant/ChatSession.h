#pragma once

#include "LavenaCore/Json/JSONValue.h"
#include "LavenaCore/Records/Segment.h"
#include "LavenaCore/Transcripts/TranscriptFormatter.h"

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

namespace lavena {

/// The conversation about one meeting, as the Messages API wants it: user and assistant in turn. Each
/// question carries the utterances that no answered question carried before, so every one is sent once. A
/// value; one thread at a time.
class ChatSession {
public:
    explicit ChatSession(std::int64_t meetingId, TranscriptFormatter formatter = {Language::polish});

    TranscriptFormatter formatter; ///< renders the utterances of the next question

    std::int64_t meetingId() const { return meetingId_; }
    const JSONValue::Array& messages() const { return messages_; }
    /// The caller passes the meeting's utterances behind this one to `beginTurn`.
    std::int64_t lastSentSegmentId() const { return lastSentSegmentId_; }
    bool hasPendingTurn() const { return pending_.has_value(); }

    /// Opens a turn and returns all messages to send. `commit` or `rollback` ends it; a turn still open is
    /// rolled back. Utterances of other meetings or sent before are left out.
    JSONValue::Array beginTurn(std::string_view question, const std::vector<Segment>& newSegments,
                               double meetingElapsedSeconds);
    /// Adds the answer's content blocks. An answer without any text is none: the turn is rolled back and the
    /// result is false. So it is without an open turn.
    bool commit(JSONValue::Array assistantContent);
    /// Forgets the open turn, if any; its utterances go with the next question.
    void rollback();

private:
    struct Turn {
        std::size_t messageCount;
        std::int64_t lastSentSegmentId;
    };

    std::int64_t meetingId_;
    JSONValue::Array messages_;
    std::int64_t lastSentSegmentId_ = 0;
    std::optional<Turn> pending_; ///< how things stood when the open turn began
};

} // namespace lavena
