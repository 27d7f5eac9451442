#pragma once

#include "Auralex/Text/SegmentSeeking.h"

#include <optional>
#include <string_view>
#include <vector>

namespace auralex {

/// Cuts the text of a window into segments, at the timestamps that the model has written, and finds the seek
/// point, where the next window begins. The times of words follow from the alignment weights, which tell what
/// part of the audio each token refers to. Subclasses may replace single steps.
class SegmentSeeker : public SegmentSeeking {
public:
    SeekPointAndSegments findSeekPointAndSegments(const DecodingResult& decodingResult,
                                                  const DecodingOptions& options,
                                                  std::int64_t allSegmentsCount, std::int64_t windowStart,
                                                  std::int64_t windowLength, int sampleRate,
                                                  int firstTimeToken,
                                                  const WhisperTokenizer& tokenizer) const override;
    std::vector<TranscriptionSegment>
    addWordTimestamps(std::vector<TranscriptionSegment> segments,
                      const platform::MLMultiArray& alignmentWeights, const WhisperTokenizer& tokenizer,
                      std::int64_t windowStart, std::string_view prependPunctuations,
                      std::string_view appendPunctuations, float lastSpeechTimestamp) const override;

    /// The part of a window that can be used if the window has more text than the decoder can hold.
    struct UsablePart {
        DecodingResult result;
        float endSeconds = 0; ///< where the part ends and the next window begins
    };
    /// Returns the part up to the last timestamp that ends a phrase. If there is none, returns the part up to
    /// the last whole sentence or word. Returns nothing if the part would be shorter than a second, or if
    /// nothing tells where in the audio it ends. `firstTimeToken` is the timestamp token for 0 s.
    virtual std::optional<UsablePart> usablePart(const DecodingResult& result, int firstTimeToken,
                                                 const WhisperTokenizer& tokenizer) const;

    /// A path through a matrix, from the first cell to the last. The cell at step k is in row textIndices[k]
    /// and column timeIndices[k].
    struct Path {
        std::vector<int> textIndices;
        std::vector<int> timeIndices;
        bool operator==(const Path&) const = default;
    };
    /// Returns the path whose cells have the greatest sum. Rows are tokens, and columns are audio frames.
    virtual Path dynamicTimeWarping(const platform::MLMultiArray& matrix) const;

    /// Returns the words with their times in the window, or nothing if there are fewer than two words.
    /// Special tokens also count as words. Row i of the weights belongs to token i.
    virtual std::vector<WordTiming> findAlignment(const std::vector<int>& wordTokenIds,
                                                  const platform::MLMultiArray& alignmentWeights,
                                                  const std::vector<float>& tokenLogProbs,
                                                  const WhisperTokenizer& tokenizer) const;

    /// What is normal for the duration of a word, in seconds.
    struct DurationConstraints {
        float median = 0; ///< typical duration; limited to 0.7, as a longer one is implausible
        float max = 0;    ///< twice the median
    };
    virtual DurationConstraints
    calculateWordDurationConstraints(const std::vector<WordTiming>& alignment) const;
    /// Shortens marks that end a sentence, and the words after them, to at most `maxDuration`. The rest of
    /// their time is the pause between the sentences.
    virtual std::vector<WordTiming> truncateLongWordsAtSentenceBoundaries(std::vector<WordTiming> alignment,
                                                                          float maxDuration) const;
    /// Joins punctuation marks to words. An opening mark after a space, such as " (", is joined to the next
    /// word. All other marks are joined to the previous word. A mark without a previous word becomes an empty
    /// word, which only has the mark's tokens: `updateSegmentsWithWordTimings` counts them.
    virtual std::vector<WordTiming> mergePunctuations(const std::vector<WordTiming>& alignment,
                                                      std::string_view openingMarks,
                                                      std::string_view otherMarks) const;
    /// Assigns the words to their segments, and adjusts the times of the segments to those of their words.
    virtual std::vector<TranscriptionSegment>
    updateSegmentsWithWordTimings(std::vector<TranscriptionSegment> segments,
                                  const std::vector<WordTiming>& mergedAlignment, std::int64_t windowStart,
                                  float lastSpeechTimestamp, float typicalDuration, float maxDuration,
                                  const WhisperTokenizer& tokenizer) const;
};

} // namespace auralex
