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

/// Creates arrays in the layout that models for the neural engine (ANE) expect: the memory is aligned to 64
/// bytes, and rows are padded to a multiple of 16 elements. To copy between different layouts, use
/// platform::MLMultiArray::copyFrom. All functions throw ANEMemoryError.
namespace ANEMemoryUtils {

using platform::MLMultiArray;
using platform::MLMultiArrayDataType;

constexpr std::int64_t aneAlignment = 64; ///< bytes
constexpr std::int64_t aneTileSize = 16;  ///< elements

/// Returns the strides of an array with padded rows: the distance between neighbouring elements in each
/// dimension. For the shape {2, 3}, they are {16, 1}, because rows are padded to a multiple of 16 elements.
MLMultiArray::Shape calculateOptimalStrides(const MLMultiArray::Shape& shape);
/// Creates an array with padded rows. Without `zeroClear`, its contents are undefined.
MLMultiArray createAlignedArray(const MLMultiArray::Shape& shape, MLMultiArrayDataType dataType,
                                bool zeroClear = true);
/// Returns an array that shares the memory of `source` and keeps it alive. It begins `offset` elements after
/// the start of that memory; the padding of earlier rows counts, too. Without `strides`, the new rows are
/// padded like those of `createAlignedArray`.
MLMultiArray createZeroCopyView(const MLMultiArray& source, std::int64_t offset,
                                const MLMultiArray::Shape& shape,
                                const std::optional<MLMultiArray::Shape>& strides = {});
/// Returns a half-precision copy of an array of 32-bit floats.
MLMultiArray convertToFloat16(const MLMultiArray& array);
/// Copies values into an array of 32-bit floats, row by row, from the element `offset` on. Values that don't
/// fit are left out. With `pad`, sets the elements after the last value to zero. Does nothing for arrays of
/// another type.
void optimizedCopy(std::span<const float> source, const MLMultiArray& destination, std::int64_t offset = 0,
                   bool pad = false);

} // namespace ANEMemoryUtils

/// Avoids creating the same arrays again and again: a pool of arrays, by name. Thread-safe, but callers that
/// use the same name share the array.
class ANEMemoryOptimizer {
public:
    /// Returns the array with this name, which still has its last contents. If there is none of this shape
    /// and type, returns a new one, filled with zeros.
    platform::MLMultiArray getPooledBuffer(const std::string& key, const platform::MLMultiArray::Shape& shape,
                                           platform::MLMultiArrayDataType dataType);
    /// Creates a new array with this name, filled with zeros, even if there is one already.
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

    /// Returns the inputs for the next model: the output `outputName` of the previous one, renamed to
    /// `inputName`, and `additionalFeatures`. Returns null if `source` has no such output.
    static std::shared_ptr<const ZeroCopyFeatureProvider> chain(const platform::MLFeatureProvider& source,
                                                                const std::string& outputName,
                                                                const std::string& inputName,
                                                                Features additionalFeatures = {});
    /// Returns a provider for each waveform. It contains the waveform and the mask with the same index, named
    /// "waveform" and "mask".
    static std::vector<std::shared_ptr<const platform::MLFeatureProvider>>
    batchProvider(std::span<const platform::MLMultiArray> waveforms,
                  std::span<const platform::MLMultiArray> masks);
};

} // namespace vantor
