#pragma once

#include "Platform/Models/Kernels/Kernels.h"

#include <cstddef>
#include <cstdint>
#include <set>
#include <string_view>

namespace platform::network {

/// The sizes from `first` to `last` multiplied.
std::int64_t product(const Shape& shape, std::size_t first, std::size_t last);
inline std::int64_t product(const Shape& shape, std::size_t first = 0) {
    return product(shape, first, shape.size());
}

/// Steps between the elements of each dimension in row-major order.
Shape rowMajorSteps(const Shape& shape);

/// Whether no dimension is `ValueType::unknown`.
bool isKnown(const Shape& shape);

/// The dimensions that an argument lists, counted from the front, each once.
std::set<std::size_t> axes(Call& call, std::size_t rank, std::string_view argument = "axes");

} // namespace platform::network
