#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace vantor {

/// The rules for when speech starts and ends. Durations are in seconds.
struct VadSegmentationConfig {
    double minSpeechDuration = 0.15;  ///< shorter stretches are dropped
    double minSilenceDuration = 0.75; ///< how much silence after the first silent chunk ends a stretch
    double maxSpeechDuration = 14;    ///< longer stretches are split, if possible at a pause; may be infinite
    double speechPadding = 0.1;       ///< added on both sides of a stretch
    float silenceThresholdForSplit = 0.3f;  ///< a pause is clear if the probability of speech falls to this
    std::optional<float> negativeThreshold; ///< silence threshold; also determines the speech threshold
    float negativeThresholdOffset = 0.15f;  ///< speech threshold minus silence threshold
    /// Only longer pauses are used for a split. By default, all are, because a pause lasts at least 0.256 s.
    double minSilenceAtMaxSpeech = 0.098;
    /// A split is made at the longest clear pause. If no pause is clear, it is made at the longest one or, if
    /// this setting is false, at the last one.
    bool useMaxPossibleSilenceAtMaxSpeech = true;

    /// Returns the speech threshold: a chunk with at least this probability is speech. If `negativeThreshold`
    /// isn't set, this is `detectorThreshold`. Otherwise, it is `negativeThreshold` plus
    /// `negativeThresholdOffset`, but at most 1.
    float effectiveSpeechThreshold(float detectorThreshold) const;
    /// Returns the silence threshold: a chunk with a lower probability of speech is silent. This is
    /// `negativeThreshold` or, if that isn't set, `speechThreshold` (the result of the function above) minus
    /// `negativeThresholdOffset`, but at least 0.01.
    float effectiveNegativeThreshold(float speechThreshold) const;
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

/// Returns the speech in a recording of `totalSamples` at 16 kHz, given a probability for each 4096 samples.
std::vector<VadSegment> segments(std::span<const float> probabilities, std::int64_t totalSamples,
                                 float speechThreshold, const VadSegmentationConfig& config);

} // namespace VadSegmentation
} // namespace vantor
