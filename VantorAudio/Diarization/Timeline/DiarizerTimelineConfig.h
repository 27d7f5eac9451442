#pragma once

#include <cstdint>
#include <optional>

namespace vantor {

/// How a segment's `activity` is expressed. Thresholds are always compared with the model's own values.
enum class DiarizerActivityType {
    sigmoids, ///< the model's values, unchanged
    logits,   ///< ln(p / (1 - p))
};
float evaluate(DiarizerActivityType type, float probability);

/// Converts a time to the nearest frame, halves away from zero. Throws std::invalid_argument if the result
/// isn't a valid number.
std::int64_t framesIn(float seconds, float frameDurationSeconds);

/// How probabilities become segments.
struct DiarizerTimelineConfig {
    std::int64_t numSpeakers = 1; ///< slots per frame
    float frameDurationSeconds = 0.08f;
    float onsetThreshold = 0.5f;     ///< speech begins above this
    float offsetThreshold = 0.5f;    ///< speech ends below this
    std::int64_t onsetPadFrames = 0; ///< added before speech
    std::int64_t offsetPadFrames = 0;
    std::int64_t minFramesOn = 0;                ///< shorter speech is dropped
    std::int64_t minFramesOff = 0;               ///< pauses up to this length are bridged
    std::optional<std::int64_t> maxStoredFrames; ///< newest finalized probabilities to keep; all by default
    DiarizerActivityType activityType = DiarizerActivityType::sigmoids;
    bool storeSegments = true; ///< also in the speakers

    static constexpr DiarizerTimelineConfig defaults(std::int64_t numSpeakers, float frameDurationSeconds) {
        DiarizerTimelineConfig config;
        config.numSpeakers = numSpeakers;
        config.frameDurationSeconds = frameDurationSeconds;
        return config;
    }
    static constexpr DiarizerTimelineConfig sortformerDefault() { return defaults(4, 0.08f); }

    /// The four lengths in seconds, converted like `framesIn`. Set `frameDurationSeconds` first.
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
