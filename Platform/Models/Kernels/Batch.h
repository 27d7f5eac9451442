#pragma once

#include "Platform/Models/Kernels/Kernels.h"

#include <cstdint>
#include <vector>

namespace platform::network {

/// The dimensions that two shapes stretch to, as NumPy would have it; refuses the call when they don't fit.
Shape stretched(const Call& call, const Shape& a, const Shape& b);

/// A tensor of the shape `held`, of blocks of `size` elements, is stretched to the shape `whole`: where the
/// block of each index begins, in order.
std::vector<std::int64_t> blockOffsets(const Shape& whole, const Shape& held, std::int64_t size);

} // namespace platform::network
