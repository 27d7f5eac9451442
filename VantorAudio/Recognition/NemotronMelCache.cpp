#include "VantorAudio/Recognition/NemotronMelCache.h"

#include <algorithm>

namespace vantor {

using platform::MLMultiArray;

namespace {

/// Copies `count` frames from one array to another. Each row of an array contains the values of all frames
/// for one frequency band.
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
    if (melCache) copyFrames(*melCache, /*firstFrom=*/0, input, /*firstTo=*/0, melCache->shape()[2]);
    const std::int64_t cachedFrames = config.preEncodeCache, newFrames = config.totalMelFrames - cachedFrames;
    copyFrames(chunkMel, /*firstFrom=*/0, input, cachedFrames, std::min(newFrames, chunkMel.shape()[2]));
    return input;
}

MLMultiArray NemotronMelCache::extract(const MLMultiArray& chunkMel, const NemotronStreamingConfig& config) {
    const std::int64_t frames = chunkMel.shape()[2], cachedFrames = config.preEncodeCache,
                       kept = std::min(frames, cachedFrames);
    MLMultiArray cache({1, config.melFeatures, kept}, platform::MLMultiArrayDataType::float32);
    copyFrames(chunkMel, frames - kept, cache, /*firstTo=*/0, kept);
    return cache;
}

} // namespace vantor
