#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace auralex {

/// Tells, frame by frame, whether somebody speaks. Never changes; any thread.
class VoiceActivityDetector {
public:
    struct Range {
        std::int64_t startIndex = 0;
        std::int64_t endIndex = 0; ///< one past the last
        bool operator==(const Range&) const = default;
    };

    /// Throws std::invalid_argument for a rate or a frame length below 1.
    VoiceActivityDetector(int sampleRate, int frameLengthSamples, int frameOverlapSamples);
    virtual ~VoiceActivityDetector() = default;

    /// One answer a frame, the last one maybe short.
    virtual std::vector<bool> voiceActivity(std::span<const float> samples) const = 0;

    /// The stretches of samples with voice.
    virtual std::vector<Range> calculateActiveChunks(std::span<const float> samples) const;
    virtual std::int64_t voiceActivityIndexToAudioSampleIndex(std::int64_t frame) const;
    virtual float voiceActivityIndexToSeconds(std::int64_t frame) const;
    /// The frames of the longest run without voice, the first of equals; nothing when there is none.
    virtual std::optional<Range> findLongestSilence(const std::vector<bool>& voiceActivity) const;

    const int sampleRate;
    const int frameLengthSamples;
    const int frameOverlapSamples; ///< how far a detector may look past a frame's end
};

} // namespace auralex
