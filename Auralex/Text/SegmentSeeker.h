#pragma once

#include "Auralex/Text/SegmentSeeking.h"

#include <optional>
#include <string_view>
#include <vector>

namespace auralex {

/// Cuts segments at the model's timestamps, and times words by the model's attention to the audio. Subclasses
/// may replace single steps.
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

    /// The usable part of a window that has more text than the decoder can hold.
    struct UsablePart {
        DecodingResult result;
        float endSeconds = 0; ///< within the window; the next one begins there
    };
    /// Returns the part up to the last phrase closed by a timestamp, otherwise up to the last whole sentence
    /// or word. Nothing if that is less than a second.
    virtual std::optional<UsablePart> usablePart(const DecodingResult& result, int timeToken,
                                                 const WhisperTokenizer& tokenizer) const;

    /// A path through a matrix from its first to its last cell. Step k is at row textIndices[k] and column
    /// timeIndices[k]; the first few may be -1.
    struct Path {
        std::vector<int> textIndices;
        std::vector<int> timeIndices;
        bool operator==(const Path&) const = default;
    };
    /// Returns the path with the greatest sum of cells.
    virtual Path dynamicTimeWarping(const platform::MLMultiArray& matrix) const;

    /// Returns the words with their times within the window. Row i of the weights belongs to token i.
    virtual std::vector<WordTiming> findAlignment(const std::vector<int>& wordTokenIds,
                                                  const platform::MLMultiArray& alignmentWeights,
                                                  const std::vector<float>& tokenLogProbs,
                                                  const WhisperTokenizer& tokenizer) const;

    /// Limits for the duration of a word, in seconds.
    struct DurationConstraints {
        float median = 0;
        float max = 0;
    };
    virtual DurationConstraints
    calculateWordDurationConstraints(const std::vector<WordTiming>& alignment) const;
    virtual std::vector<WordTiming> truncateLongWordsAtSentenceBoundaries(std::vector<WordTiming> alignment,
                                                                          float maxDuration) const;
    /// Joins punctuation to the next word (`prepended`) or the previous one (`appended`); each text lists its
    /// marks. Marks without such a word lose their text, but keep their place and tokens.
    virtual std::vector<WordTiming> mergePunctuations(const std::vector<WordTiming>& alignment,
                                                      std::string_view prepended,
                                                      std::string_view appended) const;
    /// Distributes the words among the segments, and adjusts the segments' times to their words.
    virtual std::vector<TranscriptionSegment>
    updateSegmentsWithWordTimings(std::vector<TranscriptionSegment> segments,
                                  const std::vector<WordTiming>& mergedAlignment, std::int64_t seek,
                                  float lastSpeechTimestamp, float constrainedMedianDuration,
                                  float maxDuration, const WhisperTokenizer& tokenizer) const;
};

} // namespace auralex
