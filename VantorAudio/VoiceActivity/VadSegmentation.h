#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace vantor {

/// The rules for when speech starts and ends. Durations are in seconds.
struct VadSegmentationConfig {
    double minSpeechDuration = 0.15;        ///< shorter stretches are dropped
    double minSilenceDuration = 0.75;       ///< ends a stretch
    double maxSpeechDuration = 14;          ///< longer stretches are split at a pause; infinity for no limit
    double speechPadding = 0.1;             ///< on both sides
    float silenceThresholdForSplit = 0.3f;  ///< pauses that get this quiet are preferred for a split
    std::optional<float> negativeThreshold; ///< silence is below it; by default from the detector's threshold
    float negativeThresholdOffset = 0.15f;  ///< how far it is below the speech threshold
    double minSilenceAtMaxSpeech = 0.098;   ///< a pause must be longer for a split
    /// If no pause is quiet enough, splits at the longest one; if false, at the last one.
    bool useMaxPossibleSilenceAtMaxSpeech = true;

    float effectiveNegativeThreshold(float baseThreshold) const;
    /// Returns the lowest probability of speech, for a detector with this threshold.
    float speechThreshold(float detectorThreshold) const;
    /// Throws VadError `invalidConfiguration`.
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
