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

/// All that is stored of a meeting, ready to be written in the language of the windows. Reading and writing
/// take long for a long meeting.
struct StoredTranscript {
    Meeting meeting;
    std::vector<Segment> segments; ///< by start, then by id
    TranscriptFormatter formatter;

    /// Nothing for a meeting that isn't there. Throws StoreError.
    static std::optional<StoredTranscript> read(TranscriptStore& store, std::int64_t meetingId);
    /// The meeting's utterances in the order in which people read them. Throws StoreError.
    static std::vector<Segment> readSegments(TranscriptStore& store, std::int64_t meetingId);

    std::string markdown() const { return formatter.markdown(meeting, segments); }
    std::string text() const { return formatter.text(segments); }
};

} // namespace lavena
