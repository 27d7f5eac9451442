#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace vantor {

/// When speech begins and ends. Durations are in seconds.
struct VadSegmentationConfig {
    double minSpeechDuration = 0.15;       ///< shorter stretches are dropped
    double minSilenceDuration = 0.75;      ///< ends a stretch
    double maxSpeechDuration = 14;         ///< longer stretches are cut at a pause; infinity for no limit
    double speechPadding = 0.1;            ///< on both sides
    float silenceThresholdForSplit = 0.3f; ///< a pause that gets so quiet is preferred for a cut
    std::optional<float>
        negativeThreshold; ///< silence is below it; nothing: it follows the detector's threshold
    float negativeThresholdOffset = 0.15f; ///< from the speech threshold down to it
    double minSilenceAtMaxSpeech = 0.098;  ///< a pause must be longer for a cut
    /// Where no pause gets quiet enough, a cut goes to the longest one, else to the last one.
    bool useMaxPossibleSilenceAtMaxSpeech = true;

    float effectiveNegativeThreshold(float baseThreshold) const;
    /// At and above it somebody speaks, for a detector with this threshold.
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

/// The stretches of speech in a recording of so many samples at 16 kHz, from one probability for each 4096 of
/// them.
std::vector<VadSegment> segments(std::span<const float> probabilities, std::int64_t totalSamples,
                                 float speechThreshold, const VadSegmentationConfig& config);

} // namespace VadSegmentation
} // namespace vantor
