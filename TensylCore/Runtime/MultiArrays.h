#pragma once

#include "Platform/Models/MLMultiArray.h"

#include <cstdint>
#include <span>
#include <variant>
#include <vector>

namespace tensyl {

/// A number of any type that an array can contain. `filled` relies on the order of the types.
using MLScalar = std::variant<platform::Float16, float, double, std::int8_t, std::int32_t>;

/// Creates and fills the arrays that models exchange. Functions never write outside an array, and throw
/// MLModelError `invalidInput` for unusable arguments.
namespace MultiArrays {

/// Returns a new array whose elements have this value. If the value's type isn't that of the array's
/// elements, they are 0 instead.
platform::MLMultiArray filled(platform::MLMultiArray::Shape shape, platform::MLMultiArrayDataType dataType,
                              MLScalar initialValue);
/// Returns an array of 32-bit integers. All of its dimensions but the last have the size 1.
platform::MLMultiArray from(const std::vector<std::int32_t>& numbers, std::size_t dimensionCount = 1);

/// Returns the position of an element in the array's memory, counted in elements. If one of the lists is
/// longer, its additional numbers are ignored.
std::int64_t linearOffset(std::span<const std::int64_t> index, std::span<const std::int64_t> strides);

/// Sets the elements at these indexes. Converts the value to the array's type, and skips invalid indexes.
void fill(const platform::MLMultiArray& array, const std::vector<std::vector<std::int64_t>>& indexes,
          double value);
/// Sets the elements from `begin` up to, but not including, `end` in an array of the shape [1, 1, N].
void fillLastDimension(const platform::MLMultiArray& array, std::int64_t begin, std::int64_t end,
                       double value);

} // namespace MultiArrays

} // namespace tensyl
