#pragma once

#include "VantorAudio/Recognition/NemotronStreamingConfig.h"

#include <optional>

/// Builds the streaming encoders' input for a chunk: the last features of the previous chunk, then its own.
/// All arrays are contiguous, [1, mel features, frames].
namespace vantor::NemotronMelCache {

/// Returns the encoder's whole input. Missing frames are zero; excess ones are cut off.
platform::MLMultiArray prepend(const std::optional<platform::MLMultiArray>& melCache,
                               const platform::MLMultiArray& chunkMel, const NemotronStreamingConfig& config);
/// Returns what the next chunk needs of this one.
platform::MLMultiArray extract(const platform::MLMultiArray& chunkMel, const NemotronStreamingConfig& config);

} // namespace vantor::NemotronMelCache
