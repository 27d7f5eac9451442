#pragma once

#include "Platform/Models/Kernels/EightBitMatrix.h"
#include "Platform/Models/Kernels/Gemm.h"

#include <cstdint>

namespace platform::network {

/// Products of 8-bit weights and a matrix x in single precision.
///
/// On a processor with an `IntegerFunctions`, x is converted to integers first: to 16 bits if it has only a
/// few columns, otherwise to 8 bits. Every part of every column has its own scale. Rows of x with much larger
/// numbers than the rest stay in single precision. If the weights are sparse, x isn't converted at all.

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
/// used, from `firstRow` on. x has weights.depth() rows and `columns` columns. In `finish`, the row biases
/// begin with the first row that is used, and the addend has the layout of the result.
void multiplyEightBits(const EightBitMatrix& weights, std::int64_t firstRow, std::int64_t rows,
                       std::int64_t columns, const Matrix& x, const OutputMatrix& result,
                       const Finish& finish);

/// Computes the same product without a finish. Call it in parallel work, where it uses only this thread.
void multiplyEightBitsSingleThreaded(const EightBitMatrix& weights, std::int64_t firstRow, std::int64_t rows,
                                     std::int64_t columns, const Matrix& x, const OutputMatrix& result);

/// Computes two products, one after the other: result = finish(second · between(first · x)). `between` may
/// only have a row bias and an activation. Meant for many columns; needs an `IntegerFunctions`. The
/// intermediate result is converted to integers part by part, so it takes little memory.
void multiplyEightBitsTwice(const EightBitMatrix& first, const Finish& between, const EightBitMatrix& second,
                            std::int64_t columns, const Matrix& x, const OutputMatrix& result,
                            const Finish& finish);

} // namespace platform::network
