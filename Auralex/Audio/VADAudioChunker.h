#pragma once

#include "Auralex/Audio/AudioChunking.h"

#include <memory>

namespace auralex {

class VoiceActivityDetector;

/// Cuts long audio into chunks that fit a window, which is what the speech model processes at once. Each cut
/// is in the middle of the longest silence in the second half of the window or, without a silence, at its
/// end. VAD means voice activity detection. Thread-safe.
class VADAudioChunker : public AudioChunking {
public:
    /// Ranges in `clipTimestamps`, and what remains after a cut, are left out if they have at most
    /// `maxIgnoredSamples`. `vad` finds the silences; by default, it is an EnergyVAD.
    explicit VADAudioChunker(std::int64_t maxIgnoredSamples,
                             std::shared_ptr<const VoiceActivityDetector> vad = nullptr);

    /// Throws WhisperError if a clip begins outside the audio.
    std::vector<AudioChunk> chunkAll(std::span<const float> audioArray, std::int64_t maxChunkLength,
                                     const std::optional<DecodingOptions>& decodeOptions) const override;

private:
    std::int64_t splitPoint(std::span<const float> audioArray, std::int64_t start, std::int64_t end) const;

    std::int64_t maxIgnoredSamples_;
    std::shared_ptr<const VoiceActivityDetector> vad_;
};

} // namespace auralex
