#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace auralex {

/// Detects, frame by frame, whether somebody speaks. Immutable and thread-safe.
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

    /// Returns one value per frame. The last frame may be shorter.
    virtual std::vector<bool> voiceActivity(std::span<const float> samples) const = 0;

    /// Returns the stretches with voice, in samples.
    virtual std::vector<Range> calculateActiveChunks(std::span<const float> samples) const;
    virtual std::int64_t voiceActivityIndexToAudioSampleIndex(std::int64_t frame) const;
    virtual float voiceActivityIndexToSeconds(std::int64_t frame) const;
    /// Returns the longest run of frames without voice, the first one in a tie. Nothing if there is none.
    virtual std::optional<Range> findLongestSilence(const std::vector<bool>& voiceActivity) const;

    const int sampleRate;
    const int frameLengthSamples;
    const int frameOverlapSamples; ///< how far a detector may look past a frame's end
};

} // namespace auralex
