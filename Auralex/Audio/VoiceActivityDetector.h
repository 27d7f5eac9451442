#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace auralex {

/// Detects whether somebody speaks. The audio is examined in frames, which are short pieces of equal length.
/// Immutable and thread-safe.
class VoiceActivityDetector {
public:
    struct Range {
        std::int64_t startIndex = 0;
        std::int64_t endIndex = 0; ///< the position after the last element
        bool operator==(const Range&) const = default;
    };

    /// Throws std::invalid_argument for a rate or a frame length below 1, or a negative overlap.
    VoiceActivityDetector(int sampleRate, int frameLengthSamples, int frameOverlapSamples);
    virtual ~VoiceActivityDetector() = default;

    /// Returns for each frame whether it has a voice. The last frame may be shorter than the others.
    virtual std::vector<bool> voiceActivity(std::span<const float> samples) const = 0;

    /// Returns the stretches of audio in which somebody speaks, as positions of samples.
    virtual std::vector<Range> calculateActiveChunks(std::span<const float> samples) const;
    virtual std::int64_t voiceActivityIndexToAudioSampleIndex(std::int64_t frame) const;
    virtual float voiceActivityIndexToSeconds(std::int64_t frame) const;
    /// Returns the longest run of frames without a voice. If several are equally long, returns the first.
    /// Returns nothing if every frame has a voice.
    virtual std::optional<Range> findLongestSilence(const std::vector<bool>& voiceActivity) const;

    const int sampleRate;
    const int frameLengthSamples;
    const int frameOverlapSamples; ///< how much of the next frame is examined together with each frame
};

} // namespace auralex
