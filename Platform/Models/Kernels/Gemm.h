#pragma once

#include "Platform/Models/Float16.h"

#include <algorithm>
#include <cstdint>

namespace platform::network {

class EightBitMatrix;

/// A row-major matrix in memory, which is read as its transpose if `isTransposed` is set. Its elements are in
/// single precision, half precision or 8 bits, and only the pointer for that form is set.
struct Matrix {
    const float* elements = nullptr; ///< the elements in single precision
    std::int64_t rowStep = 0;        ///< elements from one row in memory to the next
    bool isTransposed = false;
    const Float16* halfPrecision = nullptr;    ///< the elements in half precision
    const EightBitMatrix* eightBits = nullptr; ///< the elements in 8 bits; has `rowStep` columns
    std::int64_t eightBitsStart = 0;           ///< index of this matrix's first element in `eightBits`

    /// Returns the matrix that starts `offset` elements later in memory.
    Matrix shifted(std::int64_t offset) const {
        Matrix matrix = *this;
        if (elements) matrix.elements += offset;
        if (halfPrecision) matrix.halfPrecision += offset;
        matrix.eightBitsStart += offset;
        return matrix;
    }
    Matrix transposed() const {
        Matrix matrix = *this;
        matrix.isTransposed = !isTransposed;
        return matrix;
    }
    /// Returns the part of the matrix that begins at this row and column.
    Matrix from(std::int64_t row, std::int64_t column) const {
        return shifted(isTransposed ? column * rowStep + row : row * rowStep + column);
    }
    /// Copies the first `count` elements of a row to consecutive memory. They must be in single precision.
    void copyRow(std::int64_t row, std::int64_t count, float* to) const {
        if (isTransposed)
            for (std::int64_t i = 0; i < count; ++i) to[i] = elements[i * rowStep + row];
        else
            std::copy_n(elements + row * rowStep, count, to);
    }
};

/// What is done to each element of a product while it is still in the cache. The biases are added first, then
/// the activation is applied, and the addend is added last. Null pointers are skipped.
struct BiasAndActivation {
    enum class Activation { none, relu, gelu, silu };
    const float* rowBias = nullptr;    ///< one per row
    const float* columnBias = nullptr; ///< one per column
    Activation activation = Activation::none;
    const float* addend = nullptr; ///< a matrix with the shape and layout of the result
};

/// Computes result = finish(a · b) on all threads of the pool. a is rows × depth and b is depth × columns,
/// both after transposing. The rows of the result are `resultStep` apart.
void multiply(std::int64_t rows, std::int64_t columns, std::int64_t depth, const Matrix& a, const Matrix& b,
              float* result, std::int64_t resultStep, const BiasAndActivation& finish = {});

/// Adds the biases to a product that has already been computed, and does the rest of `finish`.
void finishProduct(const BiasAndActivation& finish, float* result, std::int64_t rows, std::int64_t columns,
                   std::int64_t resultStep);

/// Computes result = a · b on the calling thread, for use within parallel work. Unless that thread belongs to
/// the pool, a `SingleThreaded` must exist, so that oneDNN doesn't start threads of its own.
void multiplySingleThreaded(std::int64_t rows, std::int64_t columns, std::int64_t depth, const Matrix& a,
                            const Matrix& b, float* result, std::int64_t resultStep);

} // namespace platform::network
