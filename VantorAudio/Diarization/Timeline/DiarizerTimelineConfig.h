#pragma once

#include <cstdint>
#include <optional>

namespace vantor {

/// The form in which a segment's `activity` states the probability of speech.
enum class DiarizerActivityType {
    sigmoids, ///< as a probability p, just as the model returns it
    logits,   ///< as ln(p / (1 - p))
};
/// Converts a probability to this form.
float toActivity(DiarizerActivityType type, float probability);

/// Returns the number of frames nearest to a time. Halves are rounded away from zero. Throws
/// std::invalid_argument if the result isn't a valid number.
std::int64_t framesIn(float seconds, float frameDurationSeconds);

/// Settings that determine how a model's probabilities become segments.
struct DiarizerTimelineConfig {
    std::int64_t numSpeakers = 1; ///< how many speakers the model can tell apart
    float frameDurationSeconds = 0.08f;
    float onsetThreshold = 0.5f;      ///< speech begins above this
    float offsetThreshold = 0.5f;     ///< speech ends below this
    std::int64_t onsetPadFrames = 0;  ///< frames added before speech
    std::int64_t offsetPadFrames = 0; ///< frames added after speech
    std::int64_t minFramesOn = 0;     ///< speech of fewer frames is dropped
    std::int64_t minFramesOff = 0;    ///< pauses up to this long, measured after the padding, are bridged
    std::optional<std::int64_t> maxStoredFrames; ///< how many finalized frames to keep; by default, all
    DiarizerActivityType activityType = DiarizerActivityType::sigmoids;
    bool storeSegments = true; ///< stores segments in the timeline's speakers, instead of only returning them

    static constexpr DiarizerTimelineConfig defaults(std::int64_t numSpeakers, float frameDurationSeconds) {
        DiarizerTimelineConfig config;
        config.numSpeakers = numSpeakers;
        config.frameDurationSeconds = frameDurationSeconds;
        return config;
    }
    static constexpr DiarizerTimelineConfig sortformerDefault() { return defaults(4, 0.08f); }

    /// Get and set the paddings and minimum lengths in seconds. They are rounded to whole frames, so set
    /// `frameDurationSeconds` first.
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
