#pragma once

#include "Platform/Models/Kernels/EightBitMatrix.h"
#include "Platform/Models/Kernels/Gemm.h"

#include <cstdint>

namespace platform::network {

/// Products of 8-bit weights and a matrix x in single precision.
///
/// If there are `IntegerFunctions` for the processor, x is converted to integers first: to 16 bits if it has
/// only a few columns, otherwise to 8 bits. Each column of x is divided into parts, like each row of the
/// weights, and each part has a scale. Rows of x with much larger numbers than the rest stay in single
/// precision. If the weights are sparse, x isn't converted at all.

/// Whether `multiplyEightBits` supports these weights and this number of columns on this processor. If not,
/// convert the weights to single precision.
bool canMultiplyEightBits(const EightBitMatrix& weights, std::int64_t columns);

/// Where the elements of a product are written. If `columnStep` is 1, they are in row-major order. If
/// `rowStep` is 1, they are in column-major order.
struct OutputMatrix {
    float* elements = nullptr;
    std::int64_t rowStep = 0, columnStep = 0; ///< distances between rows and between columns
};

/// Computes result = finish(weights · x) on all threads of the pool. Only `rows` rows of the weights are
/// used, from `firstRow` on, and `finish.rowBias` begins with the first of them. x has weights.rowLength()
/// rows and `columns` columns.
void multiplyEightBits(const EightBitMatrix& weights, std::int64_t firstRow, std::int64_t rows,
                       std::int64_t columns, const Matrix& x, const OutputMatrix& result,
                       const BiasAndActivation& finish);

/// Computes result = weights · x on the calling thread, for use within parallel work.
void multiplyEightBitsSingleThreaded(const EightBitMatrix& weights, std::int64_t firstRow, std::int64_t rows,
                                     std::int64_t columns, const Matrix& x, const OutputMatrix& result);

/// Computes two products, one after the other: result = finish(second · between(first · x)). `between` may
/// only have a row bias and an activation. Meant for many columns. Call this only if `integerFunctions()`
/// isn't null. The intermediate result is converted to integers part by part, so it takes little memory.
void multiplyEightBitsTwice(const EightBitMatrix& first, const BiasAndActivation& between,
                            const EightBitMatrix& second, std::int64_t columns, const Matrix& x,
                            const OutputMatrix& result, const BiasAndActivation& finish);

} // namespace platform::network
