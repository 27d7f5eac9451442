#pragma once

#include "Platform/Models/MLFeatureProvider.h"

#include <optional>
#include <string>

/// The arrays that an encoder hands on from one chunk of sound to the next.
namespace vantor::EncoderCacheManager {

using platform::MLMultiArray;

struct CacheConfig {
    MLMultiArray::Shape channelShape; ///< of what the attention remembers
    MLMultiArray::Shape timeShape;    ///< of what the convolutions remember
    MLMultiArray::Shape lenShape;
};

/// All zero. Throws platform::MLModelError when there is too little memory.
inline MLMultiArray createZeroArray(const MLMultiArray::Shape& shape,
                                    platform::MLMultiArrayDataType dataType) {
    return {shape, dataType};
}

struct Caches {
    MLMultiArray channel, time; ///< 32-bit floats
    MLMultiArray len;           ///< 32-bit integers
};
/// What an encoder starts from.
inline Caches createInitialCaches(const CacheConfig& config) {
    using enum platform::MLMultiArrayDataType;
    return {createZeroArray(config.channelShape, float32), createZeroArray(config.timeShape, float32),
            createZeroArray(config.lenShape, int32)};
}

struct ExtractedCaches {
    std::optional<MLMultiArray> channel, time, len;
};
/// Each is missing when the output lacks it or it isn't an array.
inline ExtractedCaches extractCachesFromOutput(const platform::MLFeatureProvider& output,
                                               const std::string& channelKey, const std::string& timeKey,
                                               const std::string& lenKey) {
    return {output.multiArray(channelKey), output.multiArray(timeKey), output.multiArray(lenKey)};
}

} // namespace vantor::EncoderCacheManager
