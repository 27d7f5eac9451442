#pragma once

#include "Auralex/Text/SegmentSeeking.h"

#include <optional>
#include <string_view>
#include <vector>

namespace auralex {

/// Cuts at the timestamps that the model wrote, and times words by where the model listened. Subclasses may
/// replace single steps.
class SegmentSeeker : public SegmentSeeking {
public:
    SeekPointAndSegments findSeekPointAndSegments(const DecodingResult& decodingResult,
                                                  const DecodingOptions& options,
                                                  std::int64_t allSegmentsCount, std::int64_t currentSeek,
                                                  std::int64_t segmentSize, int sampleRate, int timeToken,
                                                  const WhisperTokenizer& tokenizer) const override;
    std::vector<TranscriptionSegment> addWordTimestamps(std::vector<TranscriptionSegment> segments,
                                                        const platform::MLMultiArray& alignmentWeights,
                                                        const WhisperTokenizer& tokenizer, std::int64_t seek,
                                                        std::string_view prependPunctuations,
                                                        std::string_view appendPunctuations,
                                                        float lastSpeechTimestamp) const override;

    /// What can stand of a window that says more than the decoder has places for.
    struct WholePart {
        DecodingResult result;
        float endSeconds = 0; ///< within the window; there the next one begins
    };
    /// Up to the last phrase that a timestamp closes, else up to where the last sentence or word ends.
    /// Nothing when that is no step forward.
    virtual std::optional<WholePart> wholePart(const DecodingResult& result, int timeToken,
                                               const WhisperTokenizer& tokenizer) const;

    /// Steps through a matrix from its first to its last cell: row textIndices[k], column timeIndices[k]. The
    /// first few may be -1.
    struct Path {
        std::vector<int> textIndices;
        std::vector<int> timeIndices;
        bool operator==(const Path&) const = default;
    };
    /// The way with the greatest sum of cells.
    virtual Path dynamicTimeWarping(const platform::MLMultiArray& matrix) const;

    /// The words with their times within the window. Row i of the weights belongs to token i.
    virtual std::vector<WordTiming> findAlignment(const std::vector<int>& wordTokenIds,
                                                  const platform::MLMultiArray& alignmentWeights,
                                                  const std::vector<float>& tokenLogProbs,
                                                  const WhisperTokenizer& tokenizer) const;

    /// What a word may last, in seconds.
    struct DurationConstraints {
        float median = 0;
        float max = 0;
    };
    virtual DurationConstraints
    calculateWordDurationConstraints(const std::vector<WordTiming>& alignment) const;
    virtual std::vector<WordTiming> truncateLongWordsAtSentenceBoundaries(std::vector<WordTiming> alignment,
                                                                          float maxDuration) const;
    /// Joins marks to the word before or behind them; each set is one text that holds the marks. Those that
    /// find no word lose their text, but keep their tokens' place.
    virtual std::vector<WordTiming> mergePunctuations(const std::vector<WordTiming>& alignment,
                                                      std::string_view prepended,
                                                      std::string_view appended) const;
    /// Deals the words out to the segments, whose times then follow their words.
    virtual std::vector<TranscriptionSegment>
    updateSegmentsWithWordTimings(std::vector<TranscriptionSegment> segments,
                                  const std::vector<WordTiming>& mergedAlignment, std::int64_t seek,
                                  float lastSpeechTimestamp, float constrainedMedianDuration,
                                  float maxDuration, const WhisperTokenizer& tokenizer) const;
};

} // namespace auralex
