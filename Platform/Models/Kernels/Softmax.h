#pragma once

#include <cstdint>

namespace platform::network {

/// Rows of `count` neighbouring elements; both may be the same memory.
void softmaxRows(const float* x, float* to, std::int64_t rows, std::int64_t count);

/// `width` columns side by side, whose elements lie `stride` apart.
void softmaxColumns(const float* x, float* to, std::int64_t count, std::int64_t stride, std::int64_t width);

} // namespace platform::network
