#pragma once

#include "Platform/Models/MLFeatureProvider.h"

#include <optional>
#include <string>

/// The arrays that carry an encoder's state from one chunk of sound to the next: its caches. As in the
/// models, the attention's cache is called "channel", and the convolutions' cache "time".
namespace vantor::EncoderCacheManager {

using platform::MLMultiArray;

struct CacheConfig {
    MLMultiArray::Shape channelShape; ///< shape of the attention's cache ("channel")
    MLMultiArray::Shape timeShape;    ///< shape of the convolutions' cache ("time")
    MLMultiArray::Shape lenShape;     ///< shape of the number that tells how much of the caches is filled
};

/// Returns an array of zeros. Throws platform::MLModelError if there is too little memory.
inline MLMultiArray createZeroArray(const MLMultiArray::Shape& shape,
                                    platform::MLMultiArrayDataType dataType) {
    return {shape, dataType};
}

struct Caches {
    MLMultiArray channel; ///< the attention's cache, as 32-bit floats
    MLMultiArray time;    ///< the convolutions' cache, as 32-bit floats
    MLMultiArray len;     ///< how much of the caches is filled, as 32-bit integers
};
/// Returns the caches for the start of a stream.
inline Caches createInitialCaches(const CacheConfig& config) {
    using enum platform::MLMultiArrayDataType;
    return {createZeroArray(config.channelShape, float32), createZeroArray(config.timeShape, float32),
            createZeroArray(config.lenShape, int32)};
}

struct ExtractedCaches {
    std::optional<MLMultiArray> channel, time, len;
};
/// Takes the caches from an encoder's output, by the names of its arrays. A cache is unset if there is no
/// such array.
inline ExtractedCaches extractCachesFromOutput(const platform::MLFeatureProvider& output,
                                               const std::string& channelKey, const std::string& timeKey,
                                               const std::string& lenKey) {
    return {output.multiArray(channelKey), output.multiArray(timeKey), output.multiArray(lenKey)};
}

} // namespace vantor::EncoderCacheManager
