#pragma once

#include "Platform/Models/MLMultiArray.h"

#include <cstdint>
#include <span>
#include <variant>
#include <vector>

namespace tensyl {

/// A number of any element type. `filled` relies on the order of the types.
using MLScalar = std::variant<platform::Float16, float, double, std::int8_t, std::int32_t>;

/// Creates and changes the arrays that models exchange. All functions throw MLModelError `invalidInput`
/// rather than write outside an array.
namespace MultiArrays {

/// Returns a new array, filled with the value if that has the same element type, otherwise with zeros: an
/// integer 1 doesn't fill an array of floats.
platform::MLMultiArray filled(platform::MLMultiArray::Shape shape, platform::MLMultiArrayDataType dataType,
                              MLScalar initialValue);
/// Returns an array of 32-bit integers with `dims` dimensions, all but the last of size 1.
platform::MLMultiArray from(const std::vector<std::int32_t>& numbers, std::size_t dims = 1);

/// Returns the offset of an element, in elements. Ignores dimensions without a stride or an index.
std::int64_t linearOffset(std::span<const std::int64_t> index, std::span<const std::int64_t> strides);

/// Sets the elements at these indexes, converting the value to the array's type. Skips indexes outside.
void fill(const platform::MLMultiArray& array, const std::vector<std::vector<std::int64_t>>& indexes,
          double value);
/// Sets the elements from `begin` up to, but not including, `end` in an array of the shape [1, 1, N].
void fillLastDimension(const platform::MLMultiArray& array, std::int64_t begin, std::int64_t end,
                       double value);

} // namespace MultiArrays

} // namespace tensyl
