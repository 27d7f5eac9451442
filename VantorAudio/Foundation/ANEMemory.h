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

/// Creates arrays with the layout of the models' inputs: memory aligned to 64 bytes, and rows padded to a
/// multiple of 16 elements. platform::MLMultiArray::copyFrom copies between different layouts. All functions
/// throw ANEMemoryError.
namespace ANEMemoryUtils {

using platform::MLMultiArray;
using platform::MLMultiArrayDataType;

constexpr std::int64_t aneAlignment = 64; ///< bytes
constexpr std::int64_t aneTileSize = 16;  ///< elements

MLMultiArray::Shape calculateOptimalStrides(const MLMultiArray::Shape& shape);
MLMultiArray createAlignedArray(const MLMultiArray::Shape& shape, MLMultiArrayDataType dataType,
                                bool zeroClear = true);
/// Returns an array that shares the source's memory from the element `offset` on and keeps it alive. Without
/// `strides`, it has the padded layout.
MLMultiArray createZeroCopyView(const MLMultiArray& source, std::int64_t offset,
                                const MLMultiArray::Shape& shape,
                                const std::optional<MLMultiArray::Shape>& strides = {});
/// Returns a half-precision copy of an array of 32-bit floats.
MLMultiArray convertToFloat16(const MLMultiArray& array);
/// Writes as many values as fit into an array of 32-bit floats, in row-major order from the element `offset`
/// on. `pad` sets the rest to zero. Does nothing for arrays of another type.
void optimizedCopy(std::span<const float> source, const MLMultiArray& destination, std::int64_t offset = 0,
                   bool pad = false);

} // namespace ANEMemoryUtils

/// A pool of reusable arrays, by name. Thread-safe, but callers that use the same name share the array.
class ANEMemoryOptimizer {
public:
    /// Returns the array with this name, which still has its last contents. If it is missing or has another
    /// shape or type, returns a new one, filled with zeros.
    platform::MLMultiArray getPooledBuffer(const std::string& key, const platform::MLMultiArray::Shape& shape,
                                           platform::MLMultiArrayDataType dataType);
    /// Always replaces the array by a new one.
    void initializePooledBuffer(const std::string& key, const platform::MLMultiArray::Shape& shape,
                                platform::MLMultiArrayDataType dataType);
    void clearBufferPool();

private:
    std::mutex mutex_;
    std::map<std::string, platform::MLMultiArray> pool_;
};

/// Passes arrays from one model to the next without copying them.
class ZeroCopyFeatureProvider : public platform::MLDictionaryFeatureProvider {
public:
    using Features = std::map<std::string, platform::MLFeatureValue>;
    using MLDictionaryFeatureProvider::MLDictionaryFeatureProvider;

    /// Makes an output of one model an input of the next, together with additional ones. Returns null if
    /// there is no such output.
    static std::shared_ptr<const ZeroCopyFeatureProvider> chain(const platform::MLFeatureProvider& source,
                                                                const std::string& outputName,
                                                                const std::string& inputName,
                                                                Features additionalFeatures = {});
    /// Returns one provider per pair, with the features "waveform" and "mask".
    static std::vector<std::shared_ptr<const platform::MLFeatureProvider>>
    batchProvider(std::span<const platform::MLMultiArray> waveforms,
                  std::span<const platform::MLMultiArray> masks);
};

} // namespace vantor
