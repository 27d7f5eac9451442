#pragma once

#include <cstdint>

namespace platform::network {

/// Computes the softmax of rows of `count` adjacent elements. `x` and `to` may be the same memory.
void softmaxRows(const float* x, float* to, std::int64_t rows, std::int64_t count);

/// The same for `width` adjacent columns, whose elements are `stride` apart.
void softmaxColumns(const float* x, float* to, std::int64_t count, std::int64_t stride, std::int64_t width);

} // namespace platform::network
