#pragma once

#include "VantorAudio/Recognition/NemotronStreamingConfig.h"

#include <optional>

/// Builds the input of the streaming encoders for a chunk of sound: the last mel frames of the previous
/// chunk, followed by all mel frames of the chunk itself. There is a mel frame every 10 ms.
///
/// All arrays are contiguous, of shape [1, values per mel frame, mel frames].
namespace vantor::NemotronMelCache {

/// Returns the encoder's whole input. It has a fixed length: missing frames are zero, and excess ones are cut
/// off.
platform::MLMultiArray prepend(const std::optional<platform::MLMultiArray>& melCache,
                               const platform::MLMultiArray& chunkMel, const NemotronStreamingConfig& config);
/// Returns the last mel frames of this chunk, which the next one needs.
platform::MLMultiArray extract(const platform::MLMultiArray& chunkMel, const NemotronStreamingConfig& config);

} // namespace vantor::NemotronMelCache
