#pragma once

#include "VantorAudio/Recognition/NemotronStreamingConfig.h"

#include <optional>

/// What the streaming encoders hear of a chunk: the last features of the chunk before, then its own. All are
/// arrays [1, mel features, frames] without gaps.
namespace vantor::NemotronMelCache {

/// The encoder's whole input. Frames that nobody fills are zero; those behind its end are left out.
platform::MLMultiArray prepend(const std::optional<platform::MLMultiArray>& melCache,
                               const platform::MLMultiArray& chunkMel, const NemotronStreamingConfig& config);
/// What the next chunk needs of this one.
platform::MLMultiArray extract(const platform::MLMultiArray& chunkMel, const NemotronStreamingConfig& config);

} // namespace vantor::NemotronMelCache
