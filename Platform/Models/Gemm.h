#pragma once

#include <cstdint>

namespace platform::network {

/// A row-major matrix in memory, read as it lies or transposed.
struct Matrix {
    const float* elements = nullptr;
    std::int64_t rowStep = 0; ///< from one row in memory to the next
    bool isTransposed = false;
};

/// result = a · b, or result += a · b; a is rows × depth, b is depth × columns, both after transposing. Uses
/// all threads, or the calling one within a parallel loop.
void multiply(std::int64_t rows, std::int64_t columns, std::int64_t depth, const Matrix& a, const Matrix& b,
              float* result, std::int64_t resultStep, bool adds = false);

} // namespace platform::network
