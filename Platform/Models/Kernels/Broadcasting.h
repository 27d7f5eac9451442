#pragma once

#include "Platform/Models/Kernels/Kernels.h"

#include <cstdint>
#include <vector>

namespace platform::network {

/// Broadcasts two shapes to a common one by NumPy's rules; refuses the call if they don't fit.
Shape broadcastShape(const Call& call, const Shape& a, const Shape& b);

/// For a tensor of the shape `held`, made of blocks of `size` elements and broadcast to the shape `whole`:
/// the offset of the block for each index, in order.
std::vector<std::int64_t> blockOffsets(const Shape& whole, const Shape& held, std::int64_t size);

} // namespace platform::network
