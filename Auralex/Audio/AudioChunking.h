#pragma once

#include "Auralex/Models/AudioChunk.h"
#include "Auralex/Models/DecodingOptions.h"
#include "Auralex/Models/TranscriptionResult.h"

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace auralex {

/// Cuts long audio into pieces that fit a window.
class AudioChunking {
public:
    virtual ~AudioChunking() = default;

    /// Returns the chunks in order of time. They refer to `audioArray`, which must outlive them.
    virtual std::vector<AudioChunk> chunkAll(std::span<const float> audioArray, std::int64_t maxChunkLength,
                                             const std::optional<DecodingOptions>& decodeOptions) const = 0;

    /// Shifts the results of each chunk, in place, to the chunk's position in the audio, and returns them in
    /// one list. Failures are logged and left out.
    static TranscriptionResults
    updateSeekOffsetsForResults(const std::vector<Outcome<TranscriptionResults>>& chunkedResults,
                                const std::vector<AudioChunk>& audioChunks);
};

} // namespace auralex
