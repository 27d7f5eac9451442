#pragma once

#include "Platform/Models/Kernels/EightBitMatrix.h"
#include "Platform/Models/Kernels/Gemm.h"

#include <cstdint>

namespace platform::network {

/// Products with 8-bit weights. On a processor with an `IntegerUnit`, the other side is converted to integers
/// on the fly: to 16 bits for a vector, otherwise to 8 bits, with a scale for every part of every column.
/// Columns of the weights that meet much larger numbers than the rest are computed separately, in single
/// precision, and so are all products with sparse weights.

/// Whether the functions below support this product on this processor. If not, convert the weights to single
/// precision.
bool canMultiplyEightBits(const EightBitMatrix& weights, std::int64_t columns);

/// Where the elements of the product are written: row-major or column-major.
struct OutputMatrix {
    float* elements = nullptr;
    std::int64_t rowStep = 0, columnStep = 0;
};

/// result = finish(rows of the weights · x), where x is weights.depth() × columns. Uses the threads of the
/// pool. `finish` refers to rows of the weights and columns of x, but its addend has the layout of the
/// result.
void multiplyEightBits(const EightBitMatrix& weights, std::int64_t firstRow, std::int64_t rows,
                       std::int64_t columns, const Matrix& x, const OutputMatrix& result,
                       const Finish& finish);

/// The same on the calling thread, without a finish.
void multiplyEightBitsSingleThreaded(const EightBitMatrix& weights, std::int64_t firstRow, std::int64_t rows,
                                     std::int64_t columns, const Matrix& x, const OutputMatrix& result);

/// result = finish(second · between(first · x)), with all rows of both weights. For many columns, on a
/// processor with an `IntegerUnit`. The intermediate result is never stored as a whole.
void multiplyEightBitsTwice(const EightBitMatrix& first, const Finish& between, const EightBitMatrix& second,
                            std::int64_t columns, const Matrix& x, const OutputMatrix& result,
                            const Finish& finish);

} // namespace platform::network
