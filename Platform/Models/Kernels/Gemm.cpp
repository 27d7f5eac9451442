#include "Platform/Models/Kernels/Gemm.h"

#include "Platform/Models/Kernels/EightBitMatrix.h"
#include "Platform/Models/Kernels/EightBitProducts.h"
#include "Platform/Models/Kernels/Parallel.h"
#include "Platform/Models/Kernels/RealFunctions.h"

#include <algorithm>
#include <dnnl.h>
#include <immintrin.h>
#include <new>
#include <utility>

namespace platform::network {
namespace {

using Activation = BiasAndActivation::Activation;

/// Applies an activation to a number. In `gelu`, 0.70710678 is √½.
template<Activation activation>
float activated(float x) {
    if constexpr (activation == Activation::relu) return x < 0 ? 0 : x;
    if constexpr (activation == Activation::gelu) return 0.5f * x * (1 + errorFunction(x * 0.70710678f));
    if constexpr (activation == Activation::silu) return x * logistic(x);
    return x;
}

template<Activation activation>
LAVENA_VECTORIZED void finishRow(float* row, std::int64_t count, float bias, const float* columnBias,
                                 const float* addend) {
    if (columnBias)
        for (std::int64_t i = 0; i < count; ++i) row[i] += columnBias[i];
    if (bias != 0 || activation != Activation::none)
        for (std::int64_t i = 0; i < count; ++i) row[i] = activated<activation>(row[i] + bias);
    if (addend)
#pragma GCC ivdep
        for (std::int64_t i = 0; i < count; ++i) row[i] += addend[i];
}

/// Does the same as `finishProduct` for the part of the result that starts at (firstRow, firstColumn).
void finishPart(const BiasAndActivation& finish, float* result, std::int64_t step, std::int64_t firstRow,
                std::int64_t rows, std::int64_t firstColumn, std::int64_t columns) {
    if (finish.activation == Activation::none && !finish.rowBias && !finish.columnBias && !finish.addend)
        return;
    const auto finishElements = finish.activation == Activation::relu   ? finishRow<Activation::relu>
                                : finish.activation == Activation::gelu ? finishRow<Activation::gelu>
                                : finish.activation == Activation::silu ? finishRow<Activation::silu>
                                                                        : finishRow<Activation::none>;
    for (std::int64_t row = firstRow; row < firstRow + rows; ++row) {
        const std::int64_t start = row * step + firstColumn;
        finishElements(result + start, columns, finish.rowBias ? finish.rowBias[row] : 0,
                       finish.columnBias ? finish.columnBias + firstColumn : nullptr,
                       finish.addend ? finish.addend + start : nullptr);
    }
}

// Multiplies the rows of a matrix by a vector x. Four rows are processed at a time: they share what is read
// from x, and their additions don't wait for each other.
LAVENA_VECTORIZED void dotRows(const float* matrix, std::int64_t rowStep, const float* x, std::int64_t depth,
                               std::int64_t rows, float* result, std::int64_t resultStep) {
    std::int64_t row = 0;
    for (; row + 4 <= rows; row += 4) {
        const float *a = matrix + row * rowStep, *b = a + rowStep, *c = b + rowStep, *d = c + rowStep;
        float sumA = 0, sumB = 0, sumC = 0, sumD = 0;
#pragma omp simd reduction(+ : sumA, sumB, sumC, sumD)
        for (std::int64_t i = 0; i < depth; ++i) {
            sumA += a[i] * x[i];
            sumB += b[i] * x[i];
            sumC += c[i] * x[i];
            sumD += d[i] * x[i];
        }
        result[row * resultStep] = sumA;
        result[(row + 1) * resultStep] = sumB;
        result[(row + 2) * resultStep] = sumC;
        result[(row + 3) * resultStep] = sumD;
    }
    for (; row < rows; ++row) {
        const float* a = matrix + row * rowStep;
        float sum = 0;
#pragma omp simd reduction(+ : sum)
        for (std::int64_t i = 0; i < depth; ++i) sum += a[i] * x[i];
        result[row * resultStep] = sum;
    }
}

// Multiplies four half-precision rows by a single-precision vector. Returns how many elements of each row
// were processed, a multiple of 8. Written by hand because the compiler doesn't vectorise this conversion.
// Registers of 32 bytes are wide enough, because reading the memory takes most of the time.
__attribute__((target("avx2,fma,f16c"))) std::int64_t
dotFourFloat16Rows(const Float16* const* rows, const float* x, std::int64_t depth, float* sums) {
    __m256 all[4] = {_mm256_setzero_ps(), _mm256_setzero_ps(), _mm256_setzero_ps(), _mm256_setzero_ps()};
    std::int64_t i = 0;
    for (; i + 8 <= depth; i += 8) {
        const __m256 factor = _mm256_loadu_ps(x + i);
        for (int row = 0; row < 4; ++row) {
            __builtin_prefetch(rows[row] + i + 4 * (rows[1] - rows[0])); // the next four rows
            const __m128i halves = _mm_loadu_si128(reinterpret_cast<const __m128i*>(rows[row] + i));
            all[row] = _mm256_fmadd_ps(_mm256_cvtph_ps(halves), factor, all[row]);
        }
    }
    for (int row = 0; row < 4; ++row) {
        alignas(32) float parts[8];
        _mm256_store_ps(parts, all[row]);
        sums[row] =
            ((parts[0] + parts[1]) + (parts[2] + parts[3])) + ((parts[4] + parts[5]) + (parts[6] + parts[7]));
    }
    return i;
}

bool canConvertFloat16() {
    static const bool can =
        __builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma") && __builtin_cpu_supports("f16c");
    return can;
}

/// Multiplies half-precision rows by a vector, four rows at a time. If fewer are left, the last one is
/// repeated.
void dotFloat16Rows(const Float16* matrix, std::int64_t rowStep, const float* x, std::int64_t depth,
                    std::int64_t rows, float* result, std::int64_t resultStep) {
    for (std::int64_t row = 0; row < rows; row += 4) {
        const std::int64_t count = std::min<std::int64_t>(4, rows - row);
        const Float16* four[4];
        for (std::int64_t i = 0; i < 4; ++i) four[i] = matrix + std::min(row + i, rows - 1) * rowStep;
        float sums[4] = {};
        const std::int64_t done = canConvertFloat16() ? dotFourFloat16Rows(four, x, depth, sums) : 0;
        for (std::int64_t i = 0; i < count; ++i) {
            for (std::int64_t j = done; j < depth; ++j) sums[i] += static_cast<float>(four[i][j]) * x[j];
            result[(row + i) * resultStep] = sums[i];
        }
    }
}

// Adds up half-precision rows, each multiplied by its number in x. `result` must hold zeros. Returns how many
// columns were processed, a multiple of 8.
__attribute__((target("avx2,fma,f16c"))) std::int64_t
combineEightColumns(const Float16* matrix, std::int64_t rowStep, const float* x, std::int64_t rows,
                    std::int64_t columns, float* result) {
    constexpr std::int64_t rowsAtOnce = 8;
    for (std::int64_t first = 0; first < rows; first += rowsAtOnce) {
        const std::int64_t groupRows = std::min(rowsAtOnce, rows - first);
        const Float16* const start = matrix + first * rowStep;
        for (std::int64_t i = 0; i + 8 <= columns; i += 8) {
            __m256 sum = _mm256_loadu_ps(result + i);
            for (std::int64_t row = 0; row < groupRows; ++row) {
                const Float16* const halves = start + row * rowStep + i;
                __builtin_prefetch(halves + rowsAtOnce * rowStep);
                sum = _mm256_fmadd_ps(
                    _mm256_cvtph_ps(_mm_loadu_si128(reinterpret_cast<const __m128i*>(halves))),
                    _mm256_set1_ps(x[first + row]), sum);
            }
            _mm256_storeu_ps(result + i, sum);
        }
    }
    return columns / 8 * 8;
}

/// Adds up half-precision rows, each multiplied by its number in x. Requires `canConvertFloat16()`.
void combineFloat16Rows(const Float16* matrix, std::int64_t rowStep, const float* x, std::int64_t rows,
                        std::int64_t columns, float* result) {
    std::fill_n(result, columns, 0.0f);
    const std::int64_t done = combineEightColumns(matrix, rowStep, x, rows, columns, result);
    for (std::int64_t column = done; column < columns; ++column)
        for (std::int64_t row = 0; row < rows; ++row)
            result[column] += static_cast<float>(matrix[row * rowStep + column]) * x[row];
}

/// Returns a copy of the matrix in single precision.
Matrix inSinglePrecision(const Matrix& matrix, std::int64_t rows, std::int64_t columns,
                         ThreadMemory& memory) {
    if (matrix.isTransposed) std::swap(rows, columns);
    float* const elements = memory.floats(rows * columns);
    for (std::int64_t row = 0; row < rows; ++row)
        if (matrix.eightBits)
            matrix.eightBits->read(matrix.eightBitsStart + row * matrix.rowStep, columns,
                                   elements + row * columns);
        else
            convert(matrix.halfPrecision + row * matrix.rowStep, elements + row * columns,
                    static_cast<std::size_t>(columns));
    return {.elements = elements, .rowStep = columns, .isTransposed = matrix.isTransposed};
}

// Adds up the rows of a matrix, each multiplied by its number in x.
LAVENA_VECTORIZED void combineRows(const float* matrix, std::int64_t rowStep, const float* x,
                                   std::int64_t rows, std::int64_t columns, float* result) {
    std::fill_n(result, columns, 0.0f);
    std::int64_t row = 0;
    for (; row + 4 <= rows; row += 4) {
        const float *a = matrix + row * rowStep, *b = a + rowStep, *c = b + rowStep, *d = c + rowStep;
        const float xa = x[row], xb = x[row + 1], xc = x[row + 2], xd = x[row + 3];
#pragma GCC ivdep
        for (std::int64_t i = 0; i < columns; ++i) result[i] += a[i] * xa + b[i] * xb + c[i] * xc + d[i] * xd;
    }
    for (; row < rows; ++row)
#pragma GCC ivdep
        for (std::int64_t i = 0; i < columns; ++i) result[i] += matrix[row * rowStep + i] * x[row];
}

/// The product a · b if one of the matrices holds 8-bit weights. If that is b, the whole product is
/// transposed: `multiplyEightBits` computes bᵀ · aᵀ, because the weights must come first.
struct EightBitProduct {
    const EightBitMatrix* weights = nullptr;
    std::int64_t firstRow = 0, rows = 0, columns = 0;
    Matrix x; ///< the other side
    OutputMatrix result;
    bool isTransposed = false;

    EightBitProduct(std::int64_t resultRows, std::int64_t resultColumns, std::int64_t depth, const Matrix& a,
                    const Matrix& b, float* resultElements, std::int64_t resultStep) {
        // The weights are read row by row, so they must be transposed if they are b, but not if they are a.
        const bool weightsAreLeft = a.eightBits && !a.isTransposed && b.elements;
        const bool weightsAreRight = b.eightBits && b.isTransposed && a.elements;
        if (!weightsAreLeft && !weightsAreRight) return;
        isTransposed = !weightsAreLeft;
        rows = isTransposed ? resultColumns : resultRows;
        columns = isTransposed ? resultRows : resultColumns;
        const Matrix& matrix = isTransposed ? b : a;
        if (!canMultiplyEightBits(*matrix.eightBits, columns) || matrix.eightBits->rowLength() != depth ||
            matrix.eightBitsStart % depth != 0) // the matrix must start with a row
            return;
        weights = matrix.eightBits;
        firstRow = matrix.eightBitsStart / depth;
        x = isTransposed ? a.transposed() : b;
        result = {.elements = resultElements,
                  .rowStep = isTransposed ? 1 : resultStep,
                  .columnStep = isTransposed ? resultStep : 1};
    }
    /// Whether one of the matrices can be multiplied in 8 bits. If not, don't use the other members.
    bool isPossible() const { return weights != nullptr; }
};

} // namespace

void multiplySingleThreaded(std::int64_t rows, std::int64_t columns, std::int64_t depth, const Matrix& a,
                            const Matrix& b, float* result, std::int64_t resultStep) {
    if (depth == 0) {
        for (std::int64_t row = 0; row < rows; ++row) std::fill_n(result + row * resultStep, columns, 0.0f);
        return;
    }
    if (const EightBitProduct product(rows, columns, depth, a, b, result, resultStep); product.isPossible())
        return multiplyEightBitsSingleThreaded(*product.weights, product.firstRow, product.rows,
                                               product.columns, product.x, product.result);
    // Products with a vector have their own functions, which take as long as reading the matrix once. The
    // general function would copy the matrix first. Only a vector with adjacent elements counts, such as a
    // row of a matrix that isn't transposed.
    const bool aIsVector = rows == 1 && (!a.isTransposed || a.rowStep == 1 || depth == 1);
    const bool bIsVector = columns == 1 && (b.isTransposed || b.rowStep == 1 || depth == 1);
    if (!a.elements || !b.elements) { // one of them isn't in single precision
        if (bIsVector && !a.isTransposed && a.halfPrecision && b.elements)
            return dotFloat16Rows(a.halfPrecision, a.rowStep, b.elements, depth, rows, result, resultStep);
        if (aIsVector && b.isTransposed && b.halfPrecision && a.elements)
            return dotFloat16Rows(b.halfPrecision, b.rowStep, a.elements, depth, columns, result, 1);
        if (aIsVector && !b.isTransposed && b.halfPrecision && a.elements && canConvertFloat16())
            return combineFloat16Rows(b.halfPrecision, b.rowStep, a.elements, depth, columns, result);
        thread_local ThreadMemory memoryA, memoryB;
        return multiplySingleThreaded(
            rows, columns, depth, a.elements ? a : inSinglePrecision(a, rows, depth, memoryA),
            b.elements ? b : inSinglePrecision(b, depth, columns, memoryB), result, resultStep);
    }
    if (bIsVector && !a.isTransposed)
        return dotRows(a.elements, a.rowStep, b.elements, depth, rows, result, resultStep);
    if (aIsVector && b.isTransposed)
        return dotRows(b.elements, b.rowStep, a.elements, depth, columns, result, 1);
    if (aIsVector) return combineRows(b.elements, b.rowStep, a.elements, depth, columns, result);
    // oneDNN computes everything else. If b is transposed, 16 rows take it three times as long as 15 rows. So
    // groups of at most 15 rows are faster, unless there are many rows or columns.
    constexpr std::int64_t quickRows = 15, manyRows = 64, manyColumns = 192;
    if (!a.isTransposed && b.isTransposed && rows > quickRows && rows < manyRows && columns < manyColumns) {
        const std::int64_t parts = (rows + quickRows - 1) / quickRows;
        for (std::int64_t part = 0; part < parts; ++part) {
            const std::int64_t row = rows * part / parts;
            multiplySingleThreaded(rows * (part + 1) / parts - row, columns, depth, a.from(row, 0), b,
                                   result + row * resultStep, resultStep);
        }
        return;
    }
    const dnnl_status_t status =
        dnnl_sgemm(a.isTransposed ? 'T' : 'N', b.isTransposed ? 'T' : 'N', rows, columns, depth, 1.0f,
                   a.elements, a.rowStep, b.elements, b.rowStep, 0.0f, result, resultStep);
    if (status != dnnl_success) throw std::bad_alloc(); // its only possible failure
}

void finishProduct(const BiasAndActivation& finish, float* result, std::int64_t rows, std::int64_t columns,
                   std::int64_t resultStep) {
    finishPart(finish, result, resultStep, 0, rows, 0, columns);
}

void multiply(std::int64_t rows, std::int64_t columns, std::int64_t depth, const Matrix& a, const Matrix& b,
              float* result, std::int64_t resultStep, const BiasAndActivation& finish) {
    if (rows == 0 || columns == 0) return;
    if (const EightBitProduct product(rows, columns, depth, a, b, result, resultStep); product.isPossible()) {
        BiasAndActivation productFinish = finish;
        if (product.isTransposed) std::swap(productFinish.rowBias, productFinish.columnBias);
        return multiplyEightBits(*product.weights, product.firstRow, product.rows, product.columns, product.x,
                                 product.result, productFinish);
    }
    // Parts are large enough to be worth the overhead, and numerous enough that no thread waits long for the
    // last one. With a vector, reading the matrix takes longer than the multiplications, so smaller parts are
    // worth it.
    const Cost minPartCost = rows == 1 || columns == 1 ? 1 << 15 : 1 << 18;
    const std::int64_t wanted = std::min<std::int64_t>(
        rows * columns * std::max<std::int64_t>(depth, 1) / minPartCost, 4 * coresInUse());
    std::int64_t rowParts = 1, columnParts = 1;
    // Halves the longer side until there are enough parts, or until they have fewer than 32 rows and columns.
    while (rowParts * columnParts < wanted) {
        const std::int64_t partRows = rows / rowParts, partColumns = columns / columnParts;
        if (partColumns >= partRows && partColumns >= 32)
            columnParts *= 2;
        else if (partRows >= 32)
            rowParts *= 2;
        else
            break;
    }
    // Parts end at multiples of 16, the block size of oneDNN.
    const auto edge = [](std::int64_t size, std::int64_t part, std::int64_t parts) {
        return part == parts ? size : size * part / parts / 16 * 16;
    };
    runParts(rowParts * columnParts, CallableRef([&](std::int64_t part) {
                 const std::int64_t rowPart = part % rowParts, columnPart = part / rowParts;
                 const std::int64_t row = edge(rows, rowPart, rowParts),
                                    column = edge(columns, columnPart, columnParts);
                 const std::int64_t partRows = edge(rows, rowPart + 1, rowParts) - row,
                                    partColumns = edge(columns, columnPart + 1, columnParts) - column;
                 if (partRows == 0 || partColumns == 0) return;
                 multiplySingleThreaded(partRows, partColumns, depth, a.from(row, 0), b.from(0, column),
                                        result + row * resultStep + column, resultStep);
                 finishPart(finish, result, resultStep, row, partRows, column, partColumns);
             }));
}

} // namespace platform::network
