#pragma once

#include "Platform/Models/Float16.h"

#include <algorithm>
#include <cstdint>

namespace platform::network {

class EightBitMatrix;

/// A row-major matrix in memory, read as it lies or transposed.
struct Matrix {
    const float* elements = nullptr;
    std::int64_t rowStep = 0; ///< from one row in memory to the next
    bool isTransposed = false;
    const Float16* halves = nullptr;           ///< instead of `elements`
    const EightBitMatrix* eightBits = nullptr; ///< instead of both, as wide as `rowStep`; from `first` on
    std::int64_t first = 0;

    /// The matrix that begins so many elements later in memory.
    Matrix shifted(std::int64_t offset) const {
        return {elements ? elements + offset : nullptr, rowStep,   isTransposed,
                halves ? halves + offset : nullptr,     eightBits, first + offset};
    }
    /// The matrix without its first rows and columns.
    Matrix from(std::int64_t row, std::int64_t column) const {
        return shifted(isTransposed ? column * rowStep + row : row * rowStep + column);
    }
    /// So many of a row's first `elements`, side by side.
    void copyRow(std::int64_t row, std::int64_t count, float* to) const {
        if (isTransposed)
            for (std::int64_t i = 0; i < count; ++i) to[i] = elements[i * rowStep + row];
        else
            std::copy_n(elements + row * rowStep, count, to);
    }
};

/// What is done to a product's elements while they are still at hand.
struct Finish {
    enum class Activation { none, relu, gelu, silu };
    const float* rowBias = nullptr;    ///< one number a row
    const float* columnBias = nullptr; ///< one number a column
    Activation activation = Activation::none;
    const float* addend = nullptr; ///< as large as the result and lying like it; added last
};

/// result = finish(a · b); a is rows × depth, b is depth × columns, both after transposing. Shared out among
/// the pool's threads.
void multiply(std::int64_t rows, std::int64_t columns, std::int64_t depth, const Matrix& a, const Matrix& b,
              float* result, std::int64_t resultStep, const Finish& finish = {});

/// Does to a finished product what is left to do.
void complete(const Finish& finish, float* result, std::int64_t rows, std::int64_t columns,
              std::int64_t resultStep);

/// The same product on the calling thread, without a finish.
void multiplyHere(std::int64_t rows, std::int64_t columns, std::int64_t depth, const Matrix& a,
                  const Matrix& b, float* result, std::int64_t resultStep);

} // namespace platform::network
