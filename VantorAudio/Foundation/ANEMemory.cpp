#include "VantorAudio/Foundation/ANEMemory.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace vantor {

using platform::MLMultiArray;
using platform::MLMultiArrayDataType;
using Case = ANEMemoryError::Case;
using Shape = MLMultiArray::Shape;

namespace {

const char* textOf(Case kind) {
    switch (kind) {
    case Case::allocationFailed:
        return "Failed to allocate ANE-aligned memory.";
    case Case::invalidShape:
        return "Invalid shape for ANE-aligned array.";
    case Case::unsupportedDataType:
        return "Unsupported MLMultiArray data type for ANE memory operation.";
    case Case::invalidArrayBounds:
        break;
    }
    return "Array bounds exceeded for zero-copy view.";
}

/// Multiplies two lengths. Throws `invalidShape` if one is negative or the result is too large.
std::int64_t product(std::int64_t a, std::int64_t b) {
    std::int64_t result;
    if (a < 0 || b < 0 || __builtin_mul_overflow(a, b, &result)) throw ANEMemoryError(Case::invalidShape);
    return result;
}

std::int64_t roundedUp(std::int64_t value, std::int64_t multiple) {
    if (value < 0 || value > INT64_MAX - multiple) throw ANEMemoryError(Case::invalidShape);
    return (value + multiple - 1) / multiple * multiple;
}

/// Returns the number of elements that an array takes up, including padding.
std::int64_t extent(const Shape& shape, const Shape& strides) {
    return shape.empty() ? 0 : product(strides[0], shape[0]);
}

/// Returns the position in memory of a row, in elements. `row` counts the rows of all outer dimensions.
std::int64_t rowOffset(std::int64_t row, const Shape& shape, const Shape& strides) {
    std::int64_t offset = 0;
    for (std::int64_t i = std::int64_t(shape.size()) - 2; i >= 0; --i) {
        const std::int64_t length = shape[std::size_t(i)], index = row % length;
        offset += index * strides[std::size_t(i)];
        row /= length;
    }
    return offset;
}

} // namespace

ANEMemoryError::ANEMemoryError(Case errorKind) : Error(textOf(errorKind)), kind(errorKind) {}

Shape ANEMemoryUtils::calculateOptimalStrides(const Shape& shape) {
    Shape strides(shape.size(), 1);
    if (shape.empty()) return strides;
    std::int64_t stride = roundedUp(shape.back(), aneTileSize);
    for (std::size_t i = shape.size() - 1; i-- > 0;) { // from the inner to the outer dimensions
        strides[i] = stride;
        stride = product(stride, shape[i]);
    }
    return strides;
}

MLMultiArray ANEMemoryUtils::createAlignedArray(const Shape& shape, MLMultiArrayDataType dataType,
                                                bool zeroClear) {
    const Shape strides = calculateOptimalStrides(shape);
    const std::int64_t needed =
        product(extent(shape, strides), std::int64_t(platform::elementSize(dataType)));
    const auto bytes = std::size_t(std::max(roundedUp(needed, aneAlignment), aneAlignment));
    const std::shared_ptr<void> memory(std::aligned_alloc(aneAlignment, bytes), std::free);
    if (!memory) throw ANEMemoryError(Case::allocationFailed);
    if (zeroClear) std::memset(memory.get(), 0, bytes);
    return {memory, shape, dataType, strides};
}

MLMultiArray ANEMemoryUtils::createZeroCopyView(const MLMultiArray& source, std::int64_t offset,
                                                const Shape& shape, const std::optional<Shape>& strides) {
    const Shape layout = strides ? *strides : calculateOptimalStrides(shape);
    const std::int64_t capacity = extent(source.shape(), source.strides());
    if (layout.size() != shape.size() || offset < 0 || offset > capacity ||
        extent(shape, layout) > capacity - offset)
        throw ANEMemoryError(Case::invalidArrayBounds);
    auto* first = static_cast<std::byte*>(source.dataPointer()) +
                  std::size_t(offset) * platform::elementSize(source.dataType());
    return {std::shared_ptr<void>(source.memory(), first), shape, source.dataType(), layout};
}

MLMultiArray ANEMemoryUtils::convertToFloat16(const MLMultiArray& array) {
    if (array.dataType() != MLMultiArrayDataType::float32) throw ANEMemoryError(Case::unsupportedDataType);
    MLMultiArray converted = createAlignedArray(array.shape(), MLMultiArrayDataType::float16);
    converted.copyFrom(array);
    return converted;
}

void ANEMemoryUtils::optimizedCopy(std::span<const float> source, const MLMultiArray& destination,
                                   std::int64_t offset, bool pad) {
    if (destination.dataType() != MLMultiArrayDataType::float32) return;
    const std::int64_t count = destination.count();
    if (offset < 0 || offset > count) throw ANEMemoryError(Case::invalidArrayBounds);
    const std::int64_t copied = std::min(count - offset, std::int64_t(source.size()));
    const std::int64_t end = pad ? count : offset + copied;

    // Each pass of the outer loop copies one row. `position` counts elements without the padding of rows.
    const Shape &shape = destination.shape(), &strides = destination.strides();
    const std::int64_t rowLength = shape.empty() ? 1 : shape.back(),
                       step = shape.empty() ? 1 : strides.back();
    for (std::int64_t position = offset; position < end;) {
        const std::int64_t row = position / rowLength, column = position % rowLength;
        float* to = destination.data<float>() + rowOffset(row, shape, strides) + column * step;
        const std::int64_t rowEnd = std::min(end, (row + 1) * rowLength);
        for (; position < rowEnd; ++position, to += step)
            *to = position - offset < copied ? source[std::size_t(position - offset)] : 0;
    }
}

MLMultiArray ANEMemoryOptimizer::getPooledBuffer(const std::string& key, const Shape& shape,
                                                 MLMultiArrayDataType dataType) {
    std::lock_guard lock(mutex_);
    const auto found = pool_.find(key);
    if (found != pool_.end() && found->second.shape() == shape && found->second.dataType() == dataType)
        return found->second;
    return pool_.insert_or_assign(key, ANEMemoryUtils::createAlignedArray(shape, dataType)).first->second;
}

void ANEMemoryOptimizer::initializePooledBuffer(const std::string& key, const Shape& shape,
                                                MLMultiArrayDataType dataType) {
    std::lock_guard lock(mutex_);
    pool_.insert_or_assign(key, ANEMemoryUtils::createAlignedArray(shape, dataType));
}

void ANEMemoryOptimizer::clearBufferPool() {
    std::lock_guard lock(mutex_);
    pool_.clear();
}

std::shared_ptr<const ZeroCopyFeatureProvider>
ZeroCopyFeatureProvider::chain(const platform::MLFeatureProvider& source, const std::string& outputName,
                               const std::string& inputName, Features features) {
    const auto value = source.featureValue(outputName);
    if (!value) return nullptr;
    features.insert_or_assign(inputName, *value);
    return std::make_shared<const ZeroCopyFeatureProvider>(std::move(features));
}

std::vector<std::shared_ptr<const platform::MLFeatureProvider>>
ZeroCopyFeatureProvider::batchProvider(std::span<const MLMultiArray> waveforms,
                                       std::span<const MLMultiArray> masks) {
    std::vector<std::shared_ptr<const platform::MLFeatureProvider>> providers;
    for (std::size_t i = 0; i < std::min(waveforms.size(), masks.size()); ++i)
        providers.push_back(std::make_shared<const ZeroCopyFeatureProvider>(
            Features{{"waveform", waveforms[i]}, {"mask", masks[i]}}));
    return providers;
}

} // namespace vantor
