#pragma once

#include <cstdint>
#include <optional>

namespace vantor {

/// What a model's numbers are, for a segment's `activity`; thresholds are compared with the numbers
/// themselves.
enum class DiarizerActivityType {
    sigmoids, ///< as they are
    logits,   ///< ln(p / (1 - p))
};
float evaluate(DiarizerActivityType type, float probability);

/// Whole frames nearest to a time, halves away from zero. Throws std::invalid_argument when there is no such
/// number.
std::int64_t framesIn(float seconds, float frameDurationSeconds);

/// How probabilities become segments.
struct DiarizerTimelineConfig {
    std::int64_t numSpeakers = 1; ///< slots in each frame
    float frameDurationSeconds = 0.08f;
    float onsetThreshold = 0.5f;     ///< speech begins above
    float offsetThreshold = 0.5f;    ///< and ends below
    std::int64_t onsetPadFrames = 0; ///< added before speech
    std::int64_t offsetPadFrames = 0;
    std::int64_t minFramesOn = 0;                ///< shorter speech is dropped
    std::int64_t minFramesOff = 0;               ///< a pause up to this length joins two segments
    std::optional<std::int64_t> maxStoredFrames; ///< of finalized probabilities, the newest; all by default
    DiarizerActivityType activityType = DiarizerActivityType::sigmoids;
    bool storeSegments = true; ///< in the speakers, too

    static constexpr DiarizerTimelineConfig defaults(std::int64_t numSpeakers, float frameDurationSeconds) {
        DiarizerTimelineConfig config;
        config.numSpeakers = numSpeakers;
        config.frameDurationSeconds = frameDurationSeconds;
        return config;
    }
    static constexpr DiarizerTimelineConfig sortformerDefault() { return defaults(4, 0.08f); }

    /// The four lengths in seconds. Set `frameDurationSeconds` first; as `framesIn`.
    float onsetPadSeconds() const { return frameDurationSeconds * float(onsetPadFrames); }
    float offsetPadSeconds() const { return frameDurationSeconds * float(offsetPadFrames); }
    float minDurationOn() const { return frameDurationSeconds * float(minFramesOn); }
    float minDurationOff() const { return frameDurationSeconds * float(minFramesOff); }
    void setOnsetPadSeconds(float seconds) { onsetPadFrames = framesIn(seconds, frameDurationSeconds); }
    void setOffsetPadSeconds(float seconds) { offsetPadFrames = framesIn(seconds, frameDurationSeconds); }
    void setMinDurationOn(float seconds) { minFramesOn = framesIn(seconds, frameDurationSeconds); }
    void setMinDurationOff(float seconds) { minFramesOff = framesIn(seconds, frameDurationSeconds); }

    bool operator==(const DiarizerTimelineConfig&) const = default;
};

} // namespace vantor
