#pragma once

#include "Auralex/Audio/AudioChunking.h"

#include <memory>

namespace auralex {

class VoiceActivityDetector;

/// Cuts long audio in the middle of the longest silence in the second half of each window. Thread-safe.
class VADAudioChunker : public AudioChunking {
public:
    /// The last `windowPadding` samples of a clip don't become a separate chunk. Uses an EnergyVAD by
    /// default.
    explicit VADAudioChunker(std::int64_t windowPadding,
                             std::shared_ptr<const VoiceActivityDetector> vad = nullptr);

    /// Throws WhisperError if a clip begins outside the audio.
    std::vector<AudioChunk> chunkAll(std::span<const float> audioArray, std::int64_t maxChunkLength,
                                     const std::optional<DecodingOptions>& decodeOptions) const override;

private:
    std::int64_t splitPoint(std::span<const float> audioArray, std::int64_t start, std::int64_t end) const;

    std::int64_t windowPadding_;
    std::shared_ptr<const VoiceActivityDetector> vad_;
};

} // namespace auralex
