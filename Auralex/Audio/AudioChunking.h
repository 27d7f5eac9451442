#pragma once

#include "Auralex/Models/AudioChunk.h"
#include "Auralex/Models/DecodingOptions.h"
#include "Auralex/Models/TranscriptionResult.h"

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace auralex {

/// Cuts long audio into chunks that fit a window: the stretch of audio (usually 30 s) that the model
/// processes at once.
class AudioChunking {
public:
    virtual ~AudioChunking() = default;

    /// Returns chunks of at most `maxChunkLength` samples. They refer to `audioArray`, which must outlive
    /// them. Audio that fits one chunk is returned whole. From longer audio, `clipTimestamps` in the options
    /// select the ranges to return, in that order.
    virtual std::vector<AudioChunk> chunkAll(std::span<const float> audioArray, std::int64_t maxChunkLength,
                                             const std::optional<DecodingOptions>& decodeOptions) const = 0;

    /// Adds each chunk's position in the audio to the times in its results. A word at 2 s in a chunk that
    /// begins at 30 s is then at 32 s. Returns the results as one list: the same objects, not copies. A
    /// failed chunk is logged and left out.
    static TranscriptionResults
    updateSeekOffsetsForResults(const std::vector<Outcome<TranscriptionResults>>& chunkedResults,
                                const std::vector<AudioChunk>& audioChunks);
};

} // namespace auralex
