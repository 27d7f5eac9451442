#include "VantorAudio/Recognition/NemotronMelCache.h"

#include <algorithm>

namespace vantor {

using platform::MLMultiArray;

namespace {

/// Copies `count` frames from one array to another. Each row of an array contains one mel feature of all
/// frames.
void copyFrames(const MLMultiArray& from, std::int64_t firstFrom, const MLMultiArray& to,
                std::int64_t firstTo, std::int64_t count) {
    const std::int64_t fromFrames = from.shape()[2], toFrames = to.shape()[2];
    for (std::int64_t band = 0; band < from.shape()[1]; ++band)
        std::copy_n(from.data<float>() + band * fromFrames + firstFrom, count,
                    to.data<float>() + band * toFrames + firstTo);
}

} // namespace

MLMultiArray NemotronMelCache::prepend(const std::optional<MLMultiArray>& melCache,
                                       const MLMultiArray& chunkMel, const NemotronStreamingConfig& config) {
    MLMultiArray input({1, config.melFeatures, config.totalMelFrames},
                       platform::MLMultiArrayDataType::float32);
    if (melCache) copyFrames(*melCache, 0, input, 0, melCache->shape()[2]);
    copyFrames(chunkMel, 0, input, config.preEncodeCache,
               std::min(config.totalMelFrames - config.preEncodeCache, chunkMel.shape()[2]));
    return input;
}

MLMultiArray NemotronMelCache::extract(const MLMultiArray& chunkMel, const NemotronStreamingConfig& config) {
    const std::int64_t frames = chunkMel.shape()[2], kept = std::min(frames, config.preEncodeCache);
    MLMultiArray cache({1, config.melFeatures, kept}, platform::MLMultiArrayDataType::float32);
    copyFrames(chunkMel, frames - kept, cache, 0, kept);
    return cache;
}

} // namespace vantor
