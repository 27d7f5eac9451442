#pragma once

#include "Platform/Models/Float16.h"

#include <algorithm>
#include <cstdint>

namespace platform::network {

class EightBitMatrix;

/// A row-major matrix in memory, which may be read transposed.
struct Matrix {
    const float* elements = nullptr;
    std::int64_t rowStep = 0; ///< from one row in memory to the next
    bool isTransposed = false;
    const Float16* halves = nullptr;           ///< instead of `elements`
    const EightBitMatrix* eightBits = nullptr; ///< instead of both, from `first` on; its depth is `rowStep`
    std::int64_t first = 0;

    /// The matrix that starts `offset` elements later in memory.
    Matrix shifted(std::int64_t offset) const {
        return {elements ? elements + offset : nullptr, rowStep,   isTransposed,
                halves ? halves + offset : nullptr,     eightBits, first + offset};
    }
    /// The matrix without its first rows and columns.
    Matrix from(std::int64_t row, std::int64_t column) const {
        return shifted(isTransposed ? column * rowStep + row : row * rowStep + column);
    }
    /// Copies the first `count` of a row's `elements` to consecutive memory.
    void copyRow(std::int64_t row, std::int64_t count, float* to) const {
        if (isTransposed)
            for (std::int64_t i = 0; i < count; ++i) to[i] = elements[i * rowStep + row];
        else
            std::copy_n(elements + row * rowStep, count, to);
    }
};

/// What is done to the elements of a product while they are still in the cache.
struct Finish {
    enum class Activation { none, relu, gelu, silu };
    const float* rowBias = nullptr;    ///< one per row
    const float* columnBias = nullptr; ///< one per column
    Activation activation = Activation::none;
    const float* addend = nullptr; ///< with the shape and layout of the result; added last
};

/// result = finish(a · b), where a is rows × depth and b is depth × columns, both after transposing. Uses the
/// threads of the pool.
void multiply(std::int64_t rows, std::int64_t columns, std::int64_t depth, const Matrix& a, const Matrix& b,
              float* result, std::int64_t resultStep, const Finish& finish = {});

/// Applies `finish` to a product that has already been computed.
void complete(const Finish& finish, float* result, std::int64_t rows, std::int64_t columns,
              std::int64_t resultStep);

/// The same product on the calling thread, without a finish.
void multiplySingleThreaded(std::int64_t rows, std::int64_t columns, std::int64_t depth, const Matrix& a,
                            const Matrix& b, float* result, std::int64_t resultStep);

} // namespace platform::network
