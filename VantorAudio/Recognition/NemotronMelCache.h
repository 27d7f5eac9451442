#pragma once

#include "VantorAudio/Recognition/NemotronStreamingConfig.h"

#include <optional>

/// Builds the input of the streaming encoders for a chunk of sound: the last features of the previous chunk,
/// then those of its own. The features are mel frames, which describe the sound every 10 ms.
///
/// All arrays are contiguous, of shape [1, mel features, frames].
namespace vantor::NemotronMelCache {

/// Returns the encoder's whole input. It has a fixed length: missing frames are zero, and excess ones are cut
/// off.
platform::MLMultiArray prepend(const std::optional<platform::MLMultiArray>& melCache,
                               const platform::MLMultiArray& chunkMel, const NemotronStreamingConfig& config);
/// Returns the last features of this chunk, which the next one needs.
platform::MLMultiArray extract(const platform::MLMultiArray& chunkMel, const NemotronStreamingConfig& config);

} // namespace vantor::NemotronMelCache
