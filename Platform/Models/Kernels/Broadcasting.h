#pragma once

#include "Platform/Models/Kernels/Kernels.h"

#include <cstdint>
#include <vector>

namespace platform::network {

/// Returns the common shape of two tensors after broadcasting by NumPy's rules, which repeat dimensions of
/// size 1. For example, [4, 1] and [3] give [4, 3]. Refuses the call if the shapes don't fit.
Shape broadcastShape(const Call& call, const Shape& a, const Shape& b);

/// Broadcasts a tensor of blocks, such as matrices, from the shape `original` to `whole`. Each block has
/// `size` elements. Returns the offset of the block for each index of `whole`, in row-major order. For
/// example, two matrices of 10 elements that are broadcast from [2, 1] to [2, 2] give 0, 0, 10, 10.
std::vector<std::int64_t> blockOffsets(const Shape& whole, const Shape& original, std::int64_t size);

} // namespace platform::network
