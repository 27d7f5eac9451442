#pragma once

#include "Platform/Models/MLFeatureProvider.h"
#include "Platform/System/Error.h"

#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace vantor {

class ANEMemoryError : public platform::Error {
public:
    enum class Case { allocationFailed, invalidShape, unsupportedDataType, invalidArrayBounds };
    explicit ANEMemoryError(Case kind);
    Case kind;
};

/// Arrays as the models' inputs are laid out: in memory aligned to 64 bytes, each row padded to a multiple of
/// 16 elements. platform::MLMultiArray::copyFrom copies between arrays of different layouts. All of it throws
/// ANEMemoryError.
namespace ANEMemoryUtils {

using platform::MLMultiArray;
using platform::MLMultiArrayDataType;

constexpr std::int64_t aneAlignment = 64; ///< bytes
constexpr std::int64_t aneTileSize = 16;  ///< elements

MLMultiArray::Shape calculateOptimalStrides(const MLMultiArray::Shape& shape);
MLMultiArray createAlignedArray(const MLMultiArray::Shape& shape, MLMultiArrayDataType dataType,
                                bool zeroClear = true);
/// An array over the source's memory from the element `offset` on, which keeps that memory alive. Without
/// strides it has the padded layout.
MLMultiArray createZeroCopyView(const MLMultiArray& source, std::int64_t offset,
                                const MLMultiArray::Shape& shape,
                                const std::optional<MLMultiArray::Shape>& strides = {});
/// A half-precision copy of an array of 32-bit floats.
MLMultiArray convertToFloat16(const MLMultiArray& array);
/// Writes the values into an array of 32-bit floats from the element `offset` on, in row-major order, as many
/// as fit; `pad` sets all behind them to zero. Leaves arrays of another type alone.
void optimizedCopy(std::span<const float> source, const MLMultiArray& destination, std::int64_t offset = 0,
                   bool pad = false);

} // namespace ANEMemoryUtils

/// Arrays that are made once and used again, by name. Any thread; but whoever asks for one name gets the same
/// memory.
class ANEMemoryOptimizer {
public:
    /// The array of that name, with what its last user wrote; a new one, all zero, when it is missing or of
    /// another shape or type.
    platform::MLMultiArray getPooledBuffer(const std::string& key, const platform::MLMultiArray::Shape& shape,
                                           platform::MLMultiArrayDataType dataType);
    /// Puts a new array there in any case.
    void initializePooledBuffer(const std::string& key, const platform::MLMultiArray::Shape& shape,
                                platform::MLMultiArrayDataType dataType);
    void clearBufferPool();

private:
    std::mutex mutex_;
    std::map<std::string, platform::MLMultiArray> pool_;
};

/// Hands arrays from one model to the next without copying them.
class ZeroCopyFeatureProvider : public platform::MLDictionaryFeatureProvider {
public:
    using Features = std::map<std::string, platform::MLFeatureValue>;
    using MLDictionaryFeatureProvider::MLDictionaryFeatureProvider;

    /// The output of one model as an input of another, beside further ones; null when there is no such
    /// output.
    static std::shared_ptr<const ZeroCopyFeatureProvider> chain(const platform::MLFeatureProvider& source,
                                                                const std::string& outputName,
                                                                const std::string& inputName,
                                                                Features additionalFeatures = {});
    /// One provider a pair, with the features "waveform" and "mask".
    static std::vector<std::shared_ptr<const platform::MLFeatureProvider>>
    batchProvider(std::span<const platform::MLMultiArray> waveforms,
                  std::span<const platform::MLMultiArray> masks);
};

} // namespace vantor
