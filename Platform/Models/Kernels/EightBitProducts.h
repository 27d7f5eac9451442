#pragma once

#include "Platform/Models/Kernels/EightBitMatrix.h"
#include "Platform/Models/Kernels/Gemm.h"

#include <cstdint>

namespace platform::network {

/// Products of weights in 8 bits. On a processor with an `IntegerUnit` the other side becomes whole numbers
/// as it arrives: 16 bits for a vector, 8 bits otherwise, with a scale for every part of every column.
/// Columns of the weights that meet much larger numbers than the rest are worked out apart, in single
/// precision, and so are all products with sparse weights.

/// Whether the functions below know what to do on this processor. Otherwise the weights are to be widened.
bool canMultiplyEightBits(const EightBitMatrix& weights, std::int64_t columns);

/// Where the product's elements go: row-major or column-major.
struct ProductPlace {
    float* elements = nullptr;
    std::int64_t rowStep = 0, columnStep = 0;
};

/// result = finish(rows of the weights · x); x is weights.depth() × columns. Shared out among the pool's
/// threads. `finish` speaks of rows of the weights and columns of x, but its addend lies like the result.
void multiplyEightBits(const EightBitMatrix& weights, std::int64_t firstRow, std::int64_t rows,
                       std::int64_t columns, const Matrix& x, const ProductPlace& result,
                       const Finish& finish);

/// The same on the calling thread, without a finish.
void multiplyEightBitsHere(const EightBitMatrix& weights, std::int64_t firstRow, std::int64_t rows,
                           std::int64_t columns, const Matrix& x, const ProductPlace& result);

/// result = finish(second · between(first · x)), all of both weights, for many columns on a processor with an
/// `IntegerUnit`. What lies between is never written as a whole.
void multiplyEightBitsTwice(const EightBitMatrix& first, const Finish& between, const EightBitMatrix& second,
                            std::int64_t columns, const Matrix& x, const ProductPlace& result,
                            const Finish& finish);

} // namespace platform::network
