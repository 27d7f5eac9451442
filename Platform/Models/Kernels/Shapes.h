#pragma once

#include "Platform/Models/Kernels/Kernels.h"

#include <cstddef>
#include <cstdint>
#include <set>
#include <string_view>

namespace platform::network {

/// The product of the sizes from `first` up to, but not including, `last`.
std::int64_t product(const Shape& shape, std::size_t first, std::size_t last);
inline std::int64_t product(const Shape& shape, std::size_t first = 0) {
    return product(shape, first, shape.size());
}
/// The product of all sizes. Throws an `MLModelError` if it is impossibly large, or if a size is negative.
std::int64_t checkedProduct(const Shape& shape);

/// The row-major strides of a shape, in elements.
Shape rowMajorSteps(const Shape& shape);

/// Whether no dimension is `ValueType::unknown`.
bool hasKnownSizes(const Shape& shape);

/// Returns the dimensions that an argument lists, as non-negative indices. Throws an `MLModelError` if one is
/// listed twice or doesn't exist.
std::set<std::size_t> axes(Call& call, std::size_t rank, std::string_view argument = "axes");
/// Returns the dimensions that "axes" lists, or all if the argument is missing.
std::set<std::size_t> axesOrAll(Call& call, std::size_t rank);

} // namespace platform::network
