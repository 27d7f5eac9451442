#pragma once

#include <cstdint>

namespace platform::network {

/// Computes the softmax of each row: exponentials, divided by their sum. A row has `count` adjacent elements.
/// `x` and `to` may be the same memory.
void softmaxRows(const float* x, float* to, std::int64_t rows, std::int64_t count);

/// Computes the softmax of each of `width` adjacent columns. A column has `count` elements, which are
/// `stride` apart.
void softmaxColumns(const float* x, float* to, std::int64_t count, std::int64_t stride, std::int64_t width);

} // namespace platform::network
