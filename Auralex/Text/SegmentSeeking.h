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
        bool textContinues = false; ///< whether the window's text continues at `seek`
    };

    virtual ~SegmentSeeking() = default;

    /// Cuts one window, which begins at sample `currentSeek` and has `segmentSize` samples.
    /// `allSegmentsCount` is the number of segments before it. `timeToken` is the token for 0.00 s.
    virtual SeekPointAndSegments findSeekPointAndSegments(const DecodingResult& decodingResult,
                                                          const DecodingOptions& options,
                                                          std::int64_t allSegmentsCount,
                                                          std::int64_t currentSeek, std::int64_t segmentSize,
                                                          int sampleRate, int timeToken,
                                                          const WhisperTokenizer& tokenizer) const = 0;

    /// Adds the words, with their times, to the segments of one window. Row i of `alignmentWeights` tells
    /// what part of the audio the i-th token of the segments refers to. `seek` is the first sample of the
    /// window, and `lastSpeechTimestamp` the end of the speech before it, in seconds.
    virtual std::vector<TranscriptionSegment>
    addWordTimestamps(std::vector<TranscriptionSegment> segments,
                      const platform::MLMultiArray& alignmentWeights, const WhisperTokenizer& tokenizer,
                      std::int64_t seek, std::string_view prependPunctuations,
                      std::string_view appendPunctuations, float lastSpeechTimestamp) const = 0;
};

} // namespace auralex
