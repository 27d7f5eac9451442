#pragma once

#include <cstdint>

namespace platform::network {

/// Computes the softmax of each row of a matrix: exponentials, divided by their sum. `x` and `to` may be the
/// same memory.
void softmaxRows(const float* x, float* to, std::int64_t rows, std::int64_t columns);

/// Computes the softmax of each column. The rows are `rowStep` elements apart. `x` and `to` may be the same
/// memory.
void softmaxColumns(const float* x, float* to, std::int64_t rows, std::int64_t rowStep, std::int64_t columns);

} // namespace platform::network
