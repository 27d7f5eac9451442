#pragma once

#include "Auralex/Models/DecodingOptions.h"
#include "Auralex/Models/DecodingResult.h"
#include "Auralex/Models/TranscriptionSegment.h"
#include "Auralex/Models/WhisperTokenizer.h"

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

namespace auralex {

/// Cuts the text of a window into segments, and determines where the next window begins. Thread-safe.
class SegmentSeeking {
public:
    struct SeekPointAndSegments {
        std::int64_t seek = 0;                                     ///< first sample of the next window
        std::optional<std::vector<TranscriptionSegment>> segments; ///< absent for a silent window
        /// Whether the window had more text than the decoder can hold. The next window has the rest.
        bool isTextIncomplete = false;
    };

    virtual ~SegmentSeeking() = default;

    /// Cuts one window, which begins at sample `windowStart` and has `windowLength` samples.
    /// `allSegmentsCount` is the number of segments in earlier windows. `firstTimeToken` is the timestamp
    /// token for 0 s. The ids of later timestamps are greater.
    virtual SeekPointAndSegments findSeekPointAndSegments(const DecodingResult& decodingResult,
                                                          const DecodingOptions& options,
                                                          std::int64_t allSegmentsCount,
                                                          std::int64_t windowStart, std::int64_t windowLength,
                                                          int sampleRate, int firstTimeToken,
                                                          const WhisperTokenizer& tokenizer) const = 0;

    /// Adds the words, with their times, to the segments of one window. Row i of `alignmentWeights` tells
    /// what part of the audio the i-th token of the segments refers to. `windowStart` is the first sample of
    /// the window, and `lastSpeechTimestamp` the end of the speech before it, in seconds. Punctuation marks
    /// become a part of the next word (`prependPunctuations`) or of the previous one (`appendPunctuations`).
    virtual std::vector<TranscriptionSegment>
    addWordTimestamps(std::vector<TranscriptionSegment> segments,
                      const platform::MLMultiArray& alignmentWeights, const WhisperTokenizer& tokenizer,
                      std::int64_t windowStart, std::string_view prependPunctuations,
                      std::string_view appendPunctuations, float lastSpeechTimestamp) const = 0;
};

} // namespace auralex
