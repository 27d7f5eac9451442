#pragma once

#include "Platform/Models/Kernels/Kernels.h"

#include <cstdint>
#include <vector>

namespace platform::network {

/// Returns the common shape of two tensors after broadcasting by NumPy's rules, which repeat dimensions of
/// size 1. For example, [4, 1] and [3] give [4, 3]. Throws an `MLModelError` for `call` if the shapes don't
/// fit.
Shape broadcastShape(const Call& call, const Shape& a, const Shape& b);

/// Broadcasts a tensor of blocks, such as matrices, from the shape `original` to the shape `larger`. Each
/// block has `blockSize` elements. Returns the offset of the block for each index of `larger`, in row-major
/// order. For example, two matrices of 10 elements, broadcast from [2, 1] to [2, 2], give 0, 0, 10, 10.
std::vector<std::int64_t> blockOffsets(const Shape& larger, const Shape& original, std::int64_t blockSize);

} // namespace platform::network
