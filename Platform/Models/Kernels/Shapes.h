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

/// The row-major strides of a shape, in elements.
Shape rowMajorSteps(const Shape& shape);

/// Whether no dimension is `ValueType::unknown`.
bool hasKnownSizes(const Shape& shape);

/// Returns the dimensions that an argument lists, as non-negative indices. Refuses the call if one is listed
/// twice or doesn't exist.
std::set<std::size_t> axes(Call& call, std::size_t rank, std::string_view argument = "axes");

} // namespace platform::network
