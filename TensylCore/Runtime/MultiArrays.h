#pragma once

#include "Platform/Models/MLMultiArray.h"

#include <cstdint>
#include <span>
#include <variant>
#include <vector>

namespace tensyl {

/// A number with its element type, in the order of the types' names.
using MLScalar = std::variant<platform::Float16, float, double, std::int8_t, std::int32_t>;

/// Building and changing the arrays that models exchange. Everything throws MLModelError with `invalidInput`
/// before it would write outside an array.
namespace MultiArrays {

/// A new array. Filled only if the value has exactly its element type, else zero: 1 fills no array of floats.
platform::MLMultiArray filled(platform::MLMultiArray::Shape shape, platform::MLMultiArrayDataType dataType,
                              MLScalar initialValue);
/// A row of 32-bit integers with `dims` dimensions, all but the last of size 1.
platform::MLMultiArray from(const std::vector<std::int32_t>& numbers, std::size_t dims = 1);

/// Where an element stands, counted in elements. Dimensions without a stride, or without an index, count
/// nothing.
std::int64_t linearOffset(std::span<const std::int64_t> index, std::span<const std::int64_t> strides);

/// Sets the elements at these indexes, converted to the array's type; skips indexes outside.
void fill(const platform::MLMultiArray& array, const std::vector<std::vector<std::int64_t>>& indexes,
          double value);
/// Sets the elements `begin` up to `end` of an array of the shape [1, 1, N].
void fillLastDimension(const platform::MLMultiArray& array, std::int64_t begin, std::int64_t end,
                       double value);

} // namespace MultiArrays

} // namespace tensyl
