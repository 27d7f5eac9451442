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

    /// In order of time. The chunks are parts of `audioArray`, which must outlive them.
    virtual std::vector<AudioChunk> chunkAll(std::span<const float> audioArray, std::int64_t maxChunkLength,
                                             const std::optional<DecodingOptions>& decodeOptions) const = 0;

    /// Moves the results of each chunk to where the chunk stands in the whole, in place, and returns them in
    /// one list. What failed is logged and left out.
    static TranscriptionResults
    updateSeekOffsetsForResults(const std::vector<Outcome<TranscriptionResults>>& chunkedResults,
                                const std::vector<AudioChunk>& audioChunks);
};

} // namespace auralex
