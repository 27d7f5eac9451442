#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace vantor {

/// The rules for when speech starts and ends. Durations are in seconds.
struct VadSegmentationConfig {
    double minSpeechDuration = 0.15;        ///< shorter stretches are dropped
    double minSilenceDuration = 0.75;       ///< silence longer than this by a chunk ends a stretch
    double maxSpeechDuration = 14;          ///< longer ones are split at a pause if possible; may be infinite
    double speechPadding = 0.1;             ///< added on both sides of a stretch
    float silenceThresholdForSplit = 0.3f;  ///< a split prefers pauses with a lower probability
    std::optional<float> negativeThreshold; ///< see `effectiveNegativeThreshold`
    float negativeThresholdOffset = 0.15f;  ///< speech threshold minus silence threshold
    double minSilenceAtMaxSpeech = 0.098;   ///< only longer pauses are used for a split
    /// Where to split if no pause is that quiet: at the longest pause or, if this is false, at the last one.
    bool useMaxPossibleSilenceAtMaxSpeech = true;

    /// Returns the silence threshold: a chunk with a lower probability of speech is silent. This is
    /// `negativeThreshold` if it is set, otherwise `baseThreshold` - `negativeThresholdOffset`, but at least
    /// 0.01.
    float effectiveNegativeThreshold(float baseThreshold) const;
    /// Returns the speech threshold: a chunk with at least this probability is speech. This is
    /// `detectorThreshold`, unless `negativeThreshold` is set: then it is `negativeThreshold` +
    /// `negativeThresholdOffset`, but at most 1.
    float speechThreshold(float detectorThreshold) const;
    /// Throws VadError `invalidConfiguration` for impossible values, such as a negative duration.
    void validate() const;
};

/// A stretch of speech, in seconds.
struct VadSegment {
    double startTime = 0, endTime = 0;

    double duration() const { return endTime - startTime; }
    std::int64_t startSample(double sampleRate) const { return std::int64_t(startTime * sampleRate); }
    std::int64_t endSample(double sampleRate) const { return std::int64_t(endTime * sampleRate); }
    std::int64_t sampleCount(double sampleRate) const {
        return endSample(sampleRate) - startSample(sampleRate);
    }
    bool operator==(const VadSegment&) const = default;
};

namespace VadSegmentation {

/// Returns the stretches of speech in a recording of `totalSamples` at 16 kHz, given one probability for each
/// 4096 samples.
std::vector<VadSegment> segments(std::span<const float> probabilities, std::int64_t totalSamples,
                                 float speechThreshold, const VadSegmentationConfig& config);

} // namespace VadSegmentation
} // namespace vantor
