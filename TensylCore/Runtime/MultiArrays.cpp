#include "TensylCore/Runtime/MultiArrays.h"

#include "Platform/Models/MLModelError.h"

#include <algorithm>
#include <cmath>
#include <concepts>
#include <limits>

namespace tensyl::MultiArrays {

using platform::MLModelError;
using platform::MLMultiArray;
using platform::MLMultiArrayDataType;

namespace {

/// Converts a number, clamped to the range of an integer type.
template<class Element>
Element converted(double value) {
    if constexpr (std::integral<Element>) {
        if (std::isnan(value)) return 0;
        using Limits = std::numeric_limits<Element>;
        return static_cast<Element>(std::clamp<double>(value, Limits::min(), Limits::max()));
    } else {
        return static_cast<Element>(value);
    }
}

template<class Element, class Write>
void writeAs(const MLMultiArray& array, double value, Write write) {
    write(array.data<Element>(), converted<Element>(value));
}

/// Calls `write` with a pointer to the array's first element, and with the value converted to the same type.
template<class Write>
void withElements(const MLMultiArray& array, double value, Write write) {
    switch (array.dataType()) {
    case MLMultiArrayDataType::float16:
        return writeAs<platform::Float16>(array, value, write);
    case MLMultiArrayDataType::float32:
        return writeAs<float>(array, value, write);
    case MLMultiArrayDataType::float64:
        return writeAs<double>(array, value, write);
    case MLMultiArrayDataType::int8:
        return writeAs<std::int8_t>(array, value, write);
    case MLMultiArrayDataType::int32:
        return writeAs<std::int32_t>(array, value, write);
    }
}

bool isInside(const std::vector<std::int64_t>& index, const MLMultiArray::Shape& shape) {
    return std::equal(
        index.begin(), index.end(), shape.begin(), shape.end(),
        [](std::int64_t position, std::int64_t size) { return position >= 0 && position < size; });
}

} // namespace

MLMultiArray filled(MLMultiArray::Shape shape, MLMultiArrayDataType dataType, MLScalar initialValue) {
    // These are in the same order as the types in MLScalar.
    constexpr MLMultiArrayDataType types[] = {MLMultiArrayDataType::float16, MLMultiArrayDataType::float32,
                                              MLMultiArrayDataType::float64, MLMultiArrayDataType::int8,
                                              MLMultiArrayDataType::int32};
    MLMultiArray array(std::move(shape), dataType);
    // A value of another type is ignored, and the array keeps its zeros.
    if (dataType == types[initialValue.index()])
        std::visit([&](auto value) { array.fill(static_cast<double>(value)); }, initialValue);
    return array;
}

MLMultiArray from(const std::vector<std::int32_t>& numbers, std::size_t dimensionCount) {
    if (dimensionCount < 1)
        throw MLModelError(MLModelError::Reason::invalidInput, "An array needs at least one dimension.");
    MLMultiArray::Shape shape(dimensionCount, 1); // all sizes are 1, except the last
    shape.back() = static_cast<std::int64_t>(numbers.size());
    return MLMultiArray::ofInts(shape, numbers);
}

std::int64_t linearOffset(std::span<const std::int64_t> index, std::span<const std::int64_t> strides) {
    std::int64_t offset = 0;
    for (std::size_t i = 0; i < std::min(index.size(), strides.size()); ++i) offset += index[i] * strides[i];
    return offset;
}

void fill(const MLMultiArray& array, const std::vector<std::vector<std::int64_t>>& indexes, double value) {
    withElements(array, value, [&](auto* elements, auto newValue) {
        for (const auto& index : indexes)
            if (isInside(index, array.shape())) elements[linearOffset(index, array.strides())] = newValue;
    });
}

void fillLastDimension(const MLMultiArray& array, std::int64_t begin, std::int64_t end, double value) {
    const auto& shape = array.shape();
    if (shape.size() != 3 || shape[0] != 1 || shape[1] != 1)
        throw MLModelError(MLModelError::Reason::invalidInput, "The array must have the shape [1, 1, N].");
    if (begin < 0 || begin > end || end > shape[2])
        throw MLModelError(MLModelError::Reason::invalidInput, "The range is outside the array.");
    withElements(array, value, [&](auto* elements, auto newValue) {
        for (std::int64_t i = begin; i < end; ++i) elements[i * array.strides()[2]] = newValue;
    });
}

} // namespace tensyl::MultiArrays
