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

/// Cuts what a window said into segments, and says where the next window begins. Any thread.
class SegmentSeeking {
public:
    struct SeekPointAndSegments {
        std::int64_t seek = 0;
        std::optional<std::vector<TranscriptionSegment>> segments; ///< nothing for a silent window
        bool isTextLeft = false; ///< the window was cut short: its speech goes on at `seek`
    };

    virtual ~SegmentSeeking() = default;

    /// The window begins at the sample `currentSeek`; `timeToken` is the token of its 0.00 s.
    virtual SeekPointAndSegments findSeekPointAndSegments(const DecodingResult& decodingResult,
                                                          const DecodingOptions& options,
                                                          std::int64_t allSegmentsCount,
                                                          std::int64_t currentSeek, std::int64_t segmentSize,
                                                          int sampleRate, int timeToken,
                                                          const WhisperTokenizer& tokenizer) const = 0;

    /// The segments of one window with their words. Row i of the weights belongs to the i-th token of the
    /// segments.
    virtual std::vector<TranscriptionSegment>
    addWordTimestamps(std::vector<TranscriptionSegment> segments,
                      const platform::MLMultiArray& alignmentWeights, const WhisperTokenizer& tokenizer,
                      std::int64_t seek, std::string_view prependPunctuations,
                      std::string_view appendPunctuations, float lastSpeechTimestamp) const = 0;
};

} // namespace auralex
