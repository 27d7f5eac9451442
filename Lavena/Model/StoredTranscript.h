#pragma once

#include "LavenaCore/Records/Meeting.h"
#include "LavenaCore/Records/Segment.h"
#include "LavenaCore/Transcripts/TranscriptFormatter.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace lavena {

class TranscriptStore;

/// Everything that is stored about a meeting, and functions that write it as text in the user's language. For
/// a long meeting, they take a while.
struct StoredTranscript {
    Meeting meeting;
    std::vector<Segment> segments; ///< the utterances, sorted by start, then by id
    TranscriptFormatter formatter;

    /// Returns nothing if there is no such meeting. Throws StoreError.
    static std::optional<StoredTranscript> read(TranscriptStore& store, std::int64_t meetingId);
    /// Returns the meeting's utterances, sorted by start, then by id. Throws StoreError.
    static std::vector<Segment> readSegments(TranscriptStore& store, std::int64_t meetingId);

    std::string markdown() const { return formatter.markdown(meeting, segments); }
    std::string text() const { return formatter.text(segments); }
};

} // namespace lavena
