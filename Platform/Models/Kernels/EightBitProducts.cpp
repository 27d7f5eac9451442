#include "Platform/Models/Kernels/EightBitProducts.h"

#include "Platform/Models/Kernels/IntegerSums.h"
#include "Platform/Models/Kernels/Parallel.h"
#include "Platform/Models/Kernels/RealFunctions.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>
#include <limits>
#include <vector>

namespace platform::network {
namespace {

// The size of a tile, which is computed at once: 6 rows of the weights and 64 columns of x.
constexpr std::int64_t tileRows = IntegerFunctions::tileRows, tileColumns = IntegerFunctions::tileColumns;

/// Some rows of 64 adjacent columns of x, the matrix that is multiplied by the weights. The rows belong to
/// one part of the weights. They are held in 8 bits: x = scale · number + offset.
struct alignas(64) PackedPart {
    float scales[tileColumns], offsets[tileColumns];
    float sums[tileColumns]; ///< sum of each column, without the outliers

    /// Outliers are rows with much larger numbers than the rest. They are kept in single precision.
    static constexpr std::int64_t maxOutliers = EightBitMatrix::maxPartLength / 16;
    std::int64_t outliers = 0;
    std::int64_t outlierRows[maxOutliers];
    alignas(64) float outlierElements[maxOutliers][tileColumns];

    /// The numbers are stored directly after this struct. Each step holds four rows, with the four numbers of
    /// a column in 32 bits.
    std::uint32_t* numbers(std::int64_t step) {
        return reinterpret_cast<std::uint32_t*>(this + 1) + step * tileColumns;
    }
    const std::int32_t* numbers() const { return reinterpret_cast<const std::int32_t*>(this + 1); }
};

/// All parts of up to 64 columns, consecutive in memory.
class PackedColumns {
public:
    PackedColumns(const EightBitMatrix& weights, void* memory)
        : memory_(static_cast<std::byte*>(memory)), partBytes_(bytesOfPart(weights)) {}

    static std::int64_t floatsFor(const EightBitMatrix& weights) {
        return weights.parts() * bytesOfPart(weights) / 4;
    }

    PackedPart& part(std::int64_t index) const {
        return *reinterpret_cast<PackedPart*>(memory_ + index * partBytes_);
    }

private:
    static std::int64_t bytesOfPart(const EightBitMatrix& weights) {
        return static_cast<std::int64_t>(sizeof(PackedPart)) + weights.partLength() * tileColumns;
    }
    std::byte* memory_;
    std::int64_t partBytes_;
};

/// The elements in some rows of 64 columns.
struct Range {
    float lowest[tileColumns], highest[tileColumns]; ///< of each column; the range includes 0
    float sums[tileColumns];
    float averageMagnitude; ///< of all elements
};

/// Finds the range of some rows, which are `step` elements apart.
LAVENA_VECTORIZED void findRange(const float* x, std::int64_t step, std::int64_t rows, Range& range) {
    float lowest[tileColumns] = {}, highest[tileColumns] = {}, sums[tileColumns] = {},
          magnitudes[tileColumns] = {};
    for (std::int64_t row = 0; row < rows; ++row) {
        const float* const elements = x + row * step;
        // Prefetches the row that is read 24 rows later. Rows are far apart, so the processor can't predict
        // where they start.
        constexpr std::int64_t ahead = 24;
        for (std::int64_t i = 0; i < tileColumns; i += 16) __builtin_prefetch(elements + ahead * step + i);
        for (std::int64_t i = 0; i < tileColumns; ++i) {
            lowest[i] = lowest[i] < elements[i] ? lowest[i] : elements[i];
            highest[i] = highest[i] > elements[i] ? highest[i] : elements[i];
            sums[i] += elements[i];
            magnitudes[i] += std::fabs(elements[i]);
        }
    }
    float sum = 0;
    for (std::int64_t i = 0; i < tileColumns; ++i) {
        range.lowest[i] = lowest[i];
        range.highest[i] = highest[i];
        range.sums[i] = sums[i];
        sum += magnitudes[i];
    }
    range.averageMagnitude = sum / static_cast<float>(rows * tileColumns);
}

constexpr float greatestByte = 255;

// Converts four rows to 8-bit numbers, and stores the four numbers of each column in 32 bits.
LAVENA_VECTORIZED void packRows(const float* const* rows, const float* factors, const float* zeros,
                                std::uint32_t* to) {
#pragma GCC ivdep
    for (std::int64_t i = 0; i < tileColumns; ++i) {
        std::uint32_t packed = 0;
        for (int row = 0; row < 4; ++row) {
            const float number = rows[row][i] * factors[i] + zeros[i];
            const auto byte = static_cast<std::int32_t>(bounded(number, 0, greatestByte));
            packed |= static_cast<std::uint32_t>(byte) << 8 * row;
        }
        to[i] = packed;
    }
}

/// Returns up to 64 columns of x as rows of exactly 64 elements, filled up with 0. If there are `factors`,
/// each row is multiplied by its own. Copies elements only if necessary.
Matrix paddedColumns(const Matrix& x, std::int64_t rows, std::int64_t columns, const float* factors,
                     ThreadMemory& memory) {
    if (columns == tileColumns && !x.isTransposed && !factors) return x;
    float* const copy = memory.floats(rows * tileColumns);
    for (std::int64_t row = 0; row < rows; ++row) {
        float* const to = copy + row * tileColumns;
        x.copyRow(row, columns, to);
        if (factors) {
            const float factor = factors[row];
            for (std::int64_t i = 0; i < columns; ++i) to[i] *= factor;
        }
        std::fill(to + columns, to + tileColumns, 0.0f);
    }
    return {.elements = copy, .rowStep = tileColumns};
}

/// Fills a `PackedPart` with up to 64 columns.
class Packer {
public:
    /// `x` starts at the first row of the part, and `count` is the number of columns.
    Packer(const EightBitMatrix& weights, std::int64_t partIndex, const Matrix& x, std::int64_t count,
           const PackedColumns& to)
        : weights_(weights),
          part_(to.part(partIndex)),
          firstRow_(partIndex * weights.partLength()),
          rows_(std::min(weights.partLength(), weights.rowLength() - firstRow_)) {
        thread_local ThreadMemory memory;
        const std::vector<float>& factors = weights.columnFactors();
        const Matrix rows =
            paddedColumns(x, rows_, count, factors.empty() ? nullptr : factors.data() + firstRow_, memory);
        elements_ = rows.elements;
        step_ = rows.rowStep;
    }

    void pack() {
        part_.outliers = 0;
        Range range;
        findRange(elements_, step_, rows_, range);
        if (isUneven(range) && separateOutliers()) narrow(range);
        std::copy_n(range.sums, tileColumns, part_.sums);

        float factors[tileColumns], zeros[tileColumns];
        for (std::int64_t i = 0; i < tileColumns; ++i) {
            const float scale = (range.highest[i] - range.lowest[i]) / greatestByte;
            factors[i] = scale > 1e-36f ? 1 / scale : 0;
            const float zero = std::nearbyint(-range.lowest[i] * factors[i]);
            zeros[i] = zero + 0.5f; // so that the later truncation rounds
            part_.scales[i] = scale;
            part_.offsets[i] = -zero * scale;
        }
        // Outliers and the rows after the last one are replaced by a row of zeros.
        static constexpr float zeroRow[tileColumns] = {};
        for (std::int64_t row = 0; row < weights_.partLength(); row += 4) {
            const float* fourRows[4];
            for (std::int64_t i = 0; i < 4; ++i) {
                const bool isPacked = row + i < rows_ && !isOutlier_[static_cast<std::size_t>(row + i)];
                fourRows[i] = isPacked ? elements_ + (row + i) * step_ : zeroRow;
            }
            packRows(fourRows, factors, zeros, part_.numbers(row / 4));
        }
    }

private:
    /// Whether some numbers are so large that the others would be rounded too coarsely.
    static bool isUneven(const Range& range) {
        float widest = 0;
        for (std::int64_t i = 0; i < tileColumns; ++i)
            widest = std::max(widest, range.highest[i] - range.lowest[i]);
        constexpr float usualRatio = 24; // evenly distributed numbers stay below it
        return widest > usualRatio * range.averageMagnitude;
    }

    /// Separates the outliers. Returns false if there are none, or if too many rows are large. An outlier is
    /// a row whose largest number is more than six times as large as usual. At most one row in 16 may be an
    /// outlier.
    bool separateOutliers() {
        std::array<float, EightBitMatrix::maxPartLength> magnitudes;
        for (std::int64_t row = 0; row < rows_; ++row)
            magnitudes[static_cast<std::size_t>(row)] =
                greatestMagnitude(elements_ + row * step_, tileColumns);
        const auto end = magnitudes.begin() + rows_;
        // The average of the rows' largest numbers. The outliers shouldn't affect it, so it is computed four
        // times, and no number counts for more than twice the average of the round before.
        float usual = std::numeric_limits<float>::max();
        for (int round = 0; round < 4; ++round) {
            float sum = 0;
            for (auto each = magnitudes.begin(); each != end; ++each) sum += std::min(*each, 2 * usual);
            usual = sum / static_cast<float>(rows_);
        }
        const float limit = 6 * usual;
        const std::int64_t count =
            std::count_if(magnitudes.begin(), end, [&](float magnitude) { return magnitude > limit; });
        if (count == 0 || count > rows_ / 16) return false;
        for (std::int64_t row = 0; row < rows_; ++row) {
            if (!(magnitudes[static_cast<std::size_t>(row)] > limit)) continue;
            isOutlier_[static_cast<std::size_t>(row)] = true;
            part_.outlierRows[part_.outliers] = firstRow_ + row;
            std::copy_n(elements_ + row * step_, tileColumns, part_.outlierElements[part_.outliers]);
            ++part_.outliers;
        }
        return true;
    }

    /// Recomputes the range without the outliers.
    void narrow(Range& range) const {
        std::fill_n(range.lowest, tileColumns, 0.0f);
        std::fill_n(range.highest, tileColumns, 0.0f);
        std::fill_n(range.sums, tileColumns, 0.0f);
        for (std::int64_t row = 0; row < rows_; ++row) {
            if (isOutlier_[static_cast<std::size_t>(row)]) continue;
            Range rowRange;
            findRange(elements_ + row * step_, step_, /*rows*/ 1, rowRange);
            for (std::int64_t i = 0; i < tileColumns; ++i) {
                range.lowest[i] = std::min(range.lowest[i], rowRange.lowest[i]);
                range.highest[i] = std::max(range.highest[i], rowRange.highest[i]);
                range.sums[i] += rowRange.sums[i];
            }
        }
    }

    const EightBitMatrix& weights_;
    PackedPart& part_;
    const std::int64_t firstRow_, rows_;
    const float* elements_ = nullptr;
    std::int64_t step_ = 0;
    std::array<bool, EightBitMatrix::maxPartLength> isOutlier_{};
};

LAVENA_VECTORIZED void addRow(const float* elements, float factor, float* to) {
#pragma GCC ivdep
    for (std::int64_t i = 0; i < tileColumns; ++i) to[i] += elements[i] * factor;
}

/// Where a part of the result is written, and what is done to the elements before. All arrays in `finish`
/// start at this part.
struct Destination {
    OutputMatrix result;
    BiasAndActivation finish;

    Destination from(std::int64_t row, std::int64_t column) const {
        Destination part = *this;
        const std::int64_t start = row * result.rowStep + column * result.columnStep;
        part.result.elements += start;
        if (finish.addend) part.finish.addend += start;
        if (finish.rowBias) part.finish.rowBias += row;
        if (finish.columnBias) part.finish.columnBias += column;
        return part;
    }

    /// Prefetches the memory of a row that will soon be written.
    void prefetchRow(std::int64_t row, std::int64_t columns) const {
        if (result.columnStep != 1) return;
        for (std::int64_t i = 0; i < columns; i += 16)
            __builtin_prefetch(result.elements + row * result.rowStep + i, 1);
    }

    /// Adds the biases to `elements`, does the rest of `finish` and writes them to the result. The elements
    /// are in row-major order, with `step` from row to row.
    void write(float* elements, std::int64_t rows, std::int64_t columns, std::int64_t step) const {
        finishProduct(
            {.rowBias = finish.rowBias, .columnBias = finish.columnBias, .activation = finish.activation},
            elements, rows, columns, step);
        // Writes the rows or the columns of the result, whichever are contiguous.
        if (result.columnStep == 1)
            for (std::int64_t row = 0; row < rows; ++row)
                writeLine(elements + row * step, 1, columns, row * result.rowStep);
        else
            for (std::int64_t column = 0; column < columns; ++column)
                writeLine(elements + column, step, rows, column * result.columnStep);
    }
    /// Does the same for a single column, whose elements are adjacent.
    void writeColumn(float* elements, std::int64_t rows) const {
        write(elements, rows, /*columns*/ 1, /*step*/ 1);
    }

private:
    void writeLine(const float* from, std::int64_t step, std::int64_t count, std::int64_t start) const {
        store(from, step, count, finish.addend ? finish.addend + start : nullptr, result.elements + start);
    }
    LAVENA_VECTORIZED static void store(const float* from, std::int64_t step, std::int64_t count,
                                        const float* addend, float* to) {
        if (addend)
#pragma GCC ivdep
            for (std::int64_t i = 0; i < count; ++i) to[i] = from[i * step] + addend[i];
        else
#pragma GCC ivdep
            for (std::int64_t i = 0; i < count; ++i) to[i] = from[i * step];
    }
};

/// Returns the products of some rows of the weights with up to 64 packed columns. They form rows of 64
/// elements, in the thread's own memory. `prefetched` tells where the caller will write them, or is null.
float* multiplyPacked(const EightBitMatrix& weights, std::int64_t firstRow, std::int64_t rows,
                      const PackedColumns& columns, std::int64_t count,
                      const Destination* prefetched = nullptr) {
    const IntegerFunctions& functions = *integerFunctions();
    thread_local ThreadMemory memory;
    float* const products = memory.floats((rows + tileRows) * tileColumns);
    std::fill_n(products, rows * tileColumns, 0.0f);
    alignas(64) std::int8_t buffer[tileRows][EightBitMatrix::maxPartLength];
    // One part of the columns stays in the cache while all rows are processed.
    for (std::int64_t part = 0; part < weights.parts(); ++part)
        for (std::int64_t row = 0; row < rows; row += tileRows) {
            const std::int32_t* numbers[tileRows];
            for (std::int64_t i = 0; i < tileRows; ++i)
                numbers[i] = reinterpret_cast<const std::int32_t*>(
                    weights.numbers(part, firstRow + row + i, buffer[i]));
            const bool isLastPart = part == weights.parts() - 1;
            if (isLastPart && prefetched)
                for (std::int64_t i = row; i < std::min(row + tileRows, rows); ++i)
                    prefetched->prefetchRow(i, count);
            const PackedPart& packed = columns.part(part);
            const IntegerFunctions::Scales scales{.rowScales = weights.scales(part) + firstRow + row,
                                                  .rowSums = weights.sums(part) + firstRow + row,
                                                  .columnScales = packed.scales,
                                                  .offsets = packed.offsets};
            functions.addByteProducts(numbers, packed.numbers(), weights.partLength() / 4, scales,
                                      products + row * tileColumns);
        }
    // Adds the corrections of the rows, each multiplied by the sums of the columns.
    float sums[tileColumns] = {};
    for (std::int64_t part = 0; part < weights.parts(); ++part) addRow(columns.part(part).sums, 1, sums);
    for (std::int64_t row = 0; row < rows; ++row)
        addRow(sums, weights.corrections()[firstRow + row], products + row * tileColumns);
    // Adds the products with the outliers, which the packed numbers lack.
    for (std::int64_t part = 0; part < weights.parts(); ++part) {
        const PackedPart& packed = columns.part(part);
        for (std::int64_t i = 0; i < packed.outliers; ++i)
            for (std::int64_t row = 0; row < rows; ++row)
                addRow(packed.outlierElements[i], weights.element(firstRow + row, packed.outlierRows[i]),
                       products + row * tileColumns);
    }
    return products;
}

/// Multiplies some rows of the weights by up to 64 packed columns.
void multiplyBlock(const EightBitMatrix& weights, std::int64_t firstRow, std::int64_t rows,
                   const PackedColumns& columns, std::int64_t count, const Destination& destination) {
    float* const products = multiplyPacked(weights, firstRow, rows, columns, count, &destination);
    destination.write(products, rows, count, tileColumns);
}

/// A single column of x, prepared for products. If the processor has `IntegerFunctions`, it is stored as
/// unsigned 16-bit numbers: x = scale · (number - 32768). The high and the low bytes of the numbers are
/// stored separately. Otherwise, the column stays in single precision.
class PackedVector {
public:
    static std::int64_t floatsFor(const EightBitMatrix& weights) {
        return weights.parts() * (1 + weights.partLength()) + 1;
    }
    PackedVector(const EightBitMatrix& weights, float* memory)
        : weights_(weights),
          elements_(memory),
          scales_(memory + weights.parts() * weights.partLength()),
          sum_(scales_ + weights.parts()),
          high_(reinterpret_cast<std::uint8_t*>(elements_)),
          low_(high_ + weights.parts() * weights.partLength()) {}

    void pack(const float* x, std::int64_t step) const {
        const std::vector<float>& factors = weights_.columnFactors();
        thread_local ThreadMemory memory;
        const std::int64_t depth = weights_.rowLength(),
                           paddedDepth = weights_.parts() * weights_.partLength();
        float* const elements = integerFunctions() ? memory.floats(paddedDepth) : elements_;
        for (std::int64_t i = 0; i < depth; ++i)
            elements[i] = x[i * step] * (factors.empty() ? 1 : factors[static_cast<std::size_t>(i)]);
        std::fill(elements + depth, elements + paddedDepth, 0.0f);
        *sum_ = sumOf(elements, depth);
        if (integerFunctions())
            for (std::int64_t part = 0, first = 0; part < weights_.parts();
                 ++part, first += weights_.partLength())
                scales_[part] = split(elements + first, weights_.partLength(), high_ + first, low_ + first);
    }

    /// Computes the products of some rows of the weights with the vector.
    void multiply(std::int64_t firstRow, std::int64_t rows, float* result) const {
        std::fill_n(result, rows, 0.0f);
        addScaled(weights_.corrections() + firstRow, *sum_, result, rows);
        if (const IntegerFunctions* const functions = integerFunctions())
            multiplyIntegers(*functions, firstRow, rows, result);
        else
            multiplyReals(firstRow, rows, result);
    }

private:
    static constexpr std::int64_t rowsAtOnce = 4;

    void multiplyIntegers(const IntegerFunctions& functions, std::int64_t firstRow, std::int64_t rows,
                          float* result) const {
        for (std::int64_t part = 0; part < weights_.parts(); ++part)
            // The stored numbers are 32768 too large. This subtracts their share of the product.
            addScaled(weights_.sums(part) + firstRow, -32768 * scales_[part], result, rows);
        const IntegerFunctions::Vector vector{high_, low_, weights_.partLength(), scales_};
        for (std::int64_t row = 0; row < rows; row += rowsAtOnce) {
            float products[rowsAtOnce];
            functions.multiplyVector(weights_.rowsFrom(firstRow + row), vector, products);
            for (std::int64_t i = 0; i < std::min(rowsAtOnce, rows - row); ++i)
                result[row + i] += products[i];
        }
    }

    void multiplyReals(std::int64_t firstRow, std::int64_t rows, float* result) const {
        std::int8_t buffer[rowsAtOnce][EightBitMatrix::maxPartLength];
        for (std::int64_t part = 0; part < weights_.parts(); ++part)
            for (std::int64_t row = 0; row < rows; row += rowsAtOnce) {
                const std::int8_t* numbers[rowsAtOnce];
                for (std::int64_t i = 0; i < rowsAtOnce; ++i)
                    numbers[i] = weights_.numbers(part, firstRow + row + i, buffer[i]);
                float products[rowsAtOnce];
                multiplyFour(numbers, elements_ + part * weights_.partLength(), weights_.partLength(),
                             weights_.scales(part) + firstRow + row, products);
                for (std::int64_t i = 0; i < std::min(rowsAtOnce, rows - row); ++i)
                    result[row + i] += products[i];
            }
    }

    LAVENA_VECTORIZED static void addScaled(const float* from, float factor, float* to, std::int64_t count) {
#pragma GCC ivdep
        for (std::int64_t i = 0; i < count; ++i) to[i] += from[i] * factor;
    }

    LAVENA_VECTORIZED static void multiplyFour(const std::int8_t* const* numbers, const float* x,
                                               std::int64_t count, const float* scales, float* products) {
        const std::int8_t *const a = numbers[0], *const b = numbers[1], *const c = numbers[2],
                                 *const d = numbers[3];
        float sumA = 0, sumB = 0, sumC = 0, sumD = 0;
#pragma omp simd reduction(+ : sumA, sumB, sumC, sumD)
        for (std::int64_t i = 0; i < count; ++i) {
            sumA += static_cast<float>(a[i]) * x[i];
            sumB += static_cast<float>(b[i]) * x[i];
            sumC += static_cast<float>(c[i]) * x[i];
            sumD += static_cast<float>(d[i]) * x[i];
        }
        products[0] = sumA * scales[0];
        products[1] = sumB * scales[1];
        products[2] = sumC * scales[2];
        products[3] = sumD * scales[3];
    }

    /// Converts numbers to 16 bits and returns their scale. 32768.5 is the offset of 32768 plus 0.5 for
    /// rounding.
    LAVENA_VECTORIZED static float split(const float* x, std::int64_t count, std::uint8_t* high,
                                         std::uint8_t* low) {
        const float scale = greatestMagnitude(x, count) / 32767, factor = scale > 1e-36f ? 1 / scale : 0;
#pragma GCC ivdep
        for (std::int64_t i = 0; i < count; ++i) {
            const float number = x[i] * factor + 32768.5f;
            const auto whole =
                static_cast<std::uint32_t>(static_cast<std::int32_t>(bounded(number, 0, 65535)));
            high[i] = static_cast<std::uint8_t>(whole >> 8);
            low[i] = static_cast<std::uint8_t>(whole & 255);
        }
        return scale;
    }

    const EightBitMatrix& weights_;
    float *const elements_, *const scales_, *const sum_; ///< there is one scale per part
    std::uint8_t *const high_, *const low_;              ///< in the same memory as `elements_`
};

/// With fewer columns than this, each is processed as a vector, because a tile of 64 columns would be mostly
/// empty.
constexpr std::int64_t minColumnsForTiles = 8;

/// Some rows of sparse weights, with their elements converted to single precision.
struct SparseRows {
    const std::uint32_t* starts;  ///< index in `columns` of each row's first element
    const std::uint16_t* columns; ///< column of each element in the whole matrix
    const float* values;          ///< value of each element, from the first of these rows on

    SparseRows(const EightBitMatrix& weights, std::int64_t first, std::int64_t rows, ThreadMemory& memory)
        : starts(weights.nonZeros().starts.data() + first), columns(weights.nonZeros().columns.data()) {
        const std::uint32_t count = starts[rows] - starts[0];
        float* const elements = memory.floats(count);
        convert(weights.nonZeros().values.data() + starts[0], elements, count);
        values = elements;
    }

    /// The product of a row with x, a vector.
    float timesVector(std::int64_t row, const float* x) const {
        float sum = 0;
        for (std::uint32_t i = starts[row]; i < starts[row + 1]; ++i)
            sum += values[i - starts[0]] * x[columns[i]];
        return sum;
    }
    /// The products of a row with 64 columns of x.
    LAVENA_VECTORIZED void timesMatrix(std::int64_t row, const float* x, std::int64_t step,
                                       float* result) const {
        using Vector = float __attribute__((vector_size(64), aligned(4), may_alias));
        Vector sums[4] = {};
        static_assert(sizeof sums == tileColumns * sizeof(float));
        for (std::uint32_t i = starts[row]; i < starts[row + 1]; ++i) {
            const auto* const elements = reinterpret_cast<const Vector*>(x + columns[i] * step);
            const float value = values[i - starts[0]];
#pragma GCC unroll 4
            for (int part = 0; part < 4; ++part) sums[part] += elements[part] * value;
        }
        std::copy_n(sums, 4, reinterpret_cast<Vector*>(result));
    }
};

void multiplySparse(const EightBitMatrix& weights, std::int64_t firstRow, std::int64_t rows,
                    std::int64_t columns, const Matrix& x, const Destination& destination) {
    const std::int64_t depth = weights.rowLength();
    if (columns < minColumnsForTiles) {
        // A few columns are processed one by one, each as a vector with adjacent elements.
        thread_local ThreadMemory vectorMemory;
        float* const copy = vectorMemory.floats(depth);
        for (std::int64_t column = 0; column < columns; ++column) {
            x.from(0, column).transposed().copyRow(0, depth, copy);
            // An estimate: at most one element in 16 is stored, and each takes about four operations.
            const Cost rowCost = depth / 4;
            parallelFor(rows, rowCost, [&](std::int64_t first, std::int64_t last) {
                thread_local ThreadMemory valueMemory, sumMemory;
                const SparseRows sparseRows(weights, firstRow + first, last - first, valueMemory);
                float* const sums = sumMemory.floats(last - first);
                for (std::int64_t row = 0; row < last - first; ++row)
                    sums[row] = sparseRows.timesVector(row, copy);
                destination.from(first, column).writeColumn(sums, last - first);
            });
        }
        return;
    }
    // If there are more columns, they are processed in blocks of 64.
    runParts(
        (columns + tileColumns - 1) / tileColumns, CallableRef([&](std::int64_t block) {
            thread_local ThreadMemory xMemory, valueMemory, sumMemory;
            const std::int64_t column = block * tileColumns, count = std::min(tileColumns, columns - column);
            const Matrix padded =
                paddedColumns(x.from(0, column), depth, count, /*factors*/ nullptr, xMemory);
            constexpr std::int64_t rowsAtOnce = 64;
            float* const sums = sumMemory.floats(rowsAtOnce * tileColumns);
            for (std::int64_t first = 0; first < rows; first += rowsAtOnce) {
                const std::int64_t groupRows = std::min(rowsAtOnce, rows - first);
                const SparseRows sparseRows(weights, firstRow + first, groupRows, valueMemory);
                for (std::int64_t row = 0; row < groupRows; ++row)
                    sparseRows.timesMatrix(row, padded.elements, padded.rowStep, sums + row * tileColumns);
                destination.from(first, column).write(sums, groupRows, count, tileColumns);
            }
        }));
}

/// Multiplies some rows of the weights by a few columns, which `packVectors` has packed. The destination
/// begins with the product of the first of these rows.
void multiplyVectors(const EightBitMatrix& weights, std::int64_t firstRow, std::int64_t rows,
                     std::int64_t columns, float* packed, const Destination& destination) {
    thread_local ThreadMemory memory;
    float* const elements = memory.floats(rows);
    for (std::int64_t column = 0; column < columns; ++column) {
        PackedVector(weights, packed + column * PackedVector::floatsFor(weights))
            .multiply(firstRow, rows, elements);
        destination.from(0, column).writeColumn(elements, rows);
    }
}

float* packVectors(const EightBitMatrix& weights, std::int64_t columns, const Matrix& x,
                   ThreadMemory& memory) {
    const std::int64_t floats = PackedVector::floatsFor(weights);
    float* const packed = memory.floats(columns * floats);
    for (std::int64_t column = 0; column < columns; ++column)
        PackedVector(weights, packed + column * floats)
            .pack(x.from(0, column).elements, x.isTransposed ? 1 : x.rowStep);
    return packed;
}

/// A matrix x that is packed for products with certain weights, in blocks of up to 64 columns.
class PackedBlocks {
public:
    PackedBlocks(const EightBitMatrix& weights, std::int64_t columns, ThreadMemory& memory)
        : weights_(weights),
          columns_(columns),
          blockFloats_(PackedColumns::floatsFor(weights)),
          memory_(memory.floats(count() * blockFloats_)) {}

    std::int64_t count() const { return (columns_ + tileColumns - 1) / tileColumns; } ///< number of blocks
    std::int64_t columnsOf(std::int64_t block) const {
        return std::min(tileColumns, columns_ - block * tileColumns);
    }
    PackedColumns blockAt(std::int64_t block) const { return {weights_, memory_ + block * blockFloats_}; }

    void pack(const Matrix& x) const {
        runParts(count(), CallableRef([&](std::int64_t block) { packBlock(x, block); }));
    }
    void packBlock(const Matrix& x, std::int64_t block) const {
        for (std::int64_t part = 0; part < weights_.parts(); ++part)
            Packer(weights_, part, x.from(part * weights_.partLength(), block * tileColumns),
                   columnsOf(block), blockAt(block))
                .pack();
    }

    /// The products of some rows of the weights with all columns.
    void multiply(std::int64_t firstRow, std::int64_t rows, const Destination& destination) const {
        // The weights are processed in bands of rows. A band of 320 KiB stays in the cache of one core while
        // it is multiplied by one block of columns after the other.
        constexpr std::int64_t cached = 320 * 1024;
        const std::int64_t wantedBands =
            std::max<std::int64_t>((rows * weights_.rowLength() + cached - 1) / cached, 1);
        std::int64_t bandRows = (rows + wantedBands - 1) / wantedBands;
        bandRows = (bandRows + tileRows - 1) / tileRows * tileRows;
        const std::int64_t bands = (rows + bandRows - 1) / bandRows, blocks = count();
        runParts(bands * blocks, CallableRef([&](std::int64_t part) {
                     const std::int64_t band = part / blocks, block = part % blocks;
                     const std::int64_t row = band * bandRows;
                     multiplyBlock(weights_, firstRow + row, std::min(bandRows, rows - row), blockAt(block),
                                   columnsOf(block), destination.from(row, block * tileColumns));
                 }));
    }

private:
    const EightBitMatrix& weights_;
    std::int64_t columns_, blockFloats_;
    float* memory_;
};

} // namespace

bool canMultiplyEightBits(const EightBitMatrix& weights, std::int64_t columns) {
    const bool canMultiplyTiles = integerFunctions() != nullptr; // these exist only for some processors
    const bool needsTiles = columns >= minColumnsForTiles && !weights.isSparse();
    return canMultiplyTiles || !needsTiles;
}

void multiplyEightBitsSingleThreaded(const EightBitMatrix& weights, std::int64_t firstRow, std::int64_t rows,
                                     std::int64_t columns, const Matrix& x, const OutputMatrix& result) {
    const Destination destination{.result = result};
    if (weights.isSparse()) return multiplySparse(weights, firstRow, rows, columns, x, destination);
    thread_local ThreadMemory memory;
    if (columns < minColumnsForTiles)
        return multiplyVectors(weights, firstRow, rows, columns, packVectors(weights, columns, x, memory),
                               destination);
    for (std::int64_t column = 0; column < columns; column += tileColumns) {
        const std::int64_t count = std::min(tileColumns, columns - column);
        const PackedBlocks packed(weights, count, memory);
        packed.packBlock(x.from(0, column), 0);
        multiplyBlock(weights, firstRow, rows, packed.blockAt(0), count, destination.from(0, column));
    }
}

void multiplyEightBits(const EightBitMatrix& weights, std::int64_t firstRow, std::int64_t rows,
                       std::int64_t columns, const Matrix& x, const OutputMatrix& result,
                       const BiasAndActivation& finish) {
    const Destination destination{.result = result, .finish = finish};
    if (weights.isSparse()) return multiplySparse(weights, firstRow, rows, columns, x, destination);
    thread_local ThreadMemory memory;
    if (columns < minColumnsForTiles) {
        float* const packed = packVectors(weights, columns, x, memory);
        // With so few columns, reading the weights takes longer than multiplying them. So even a small part,
        // of 32 KiB, is worth a thread. Two parts per core are enough to keep all cores busy. Parts begin at
        // multiples of four rows, which are processed together.
        constexpr Cost minPartCost = 1 << 15;
        const std::int64_t parts =
            std::clamp<std::int64_t>(rows * weights.rowLength() / minPartCost, 1, 2 * coresInUse());
        const auto startOf = [&](std::int64_t part) {
            return part == parts ? rows : rows * part / parts / 4 * 4;
        };
        runParts(parts, CallableRef([&](std::int64_t part) {
                     const std::int64_t row = startOf(part), partRows = startOf(part + 1) - row;
                     multiplyVectors(weights, firstRow + row, partRows, columns, packed,
                                     destination.from(row, 0));
                 }));
        return;
    }
    const PackedBlocks packed(weights, columns, memory);
    packed.pack(x);
    packed.multiply(firstRow, rows, destination);
}

void multiplyEightBitsTwice(const EightBitMatrix& first, const BiasAndActivation& between,
                            const EightBitMatrix& second, std::int64_t columns, const Matrix& x,
                            const OutputMatrix& result, const BiasAndActivation& finish) {
    thread_local ThreadMemory memory, betweenMemory;
    const PackedBlocks packed(first, columns, memory), packedBetween(second, columns, betweenMemory);
    packed.pack(x);
    // Computes the first product, and packs it for the second one, in which column i of `second` is
    // multiplied by row i of the first product. The columns are divided into parts. The rows for one part are
    // computed and packed together, so they are still in the cache.
    const std::int64_t rowsPerPart = second.partLength(), blocks = packed.count();
    const auto computePart = [&](std::int64_t part, std::int64_t block) {
        const std::int64_t row = part * rowsPerPart, rows = std::min(rowsPerPart, first.rows() - row),
                           count = packed.columnsOf(block);
        float* const products = multiplyPacked(first, row, rows, packed.blockAt(block), count);
        finishProduct(
            {.rowBias = between.rowBias ? between.rowBias + row : nullptr, .activation = between.activation},
            products, rows, count, tileColumns);
        const Matrix secondX{.elements = products, .rowStep = tileColumns};
        Packer(second, part, secondX, count, packedBetween.blockAt(block)).pack();
    };
    runParts(second.parts() * blocks,
             CallableRef([&](std::int64_t i) { computePart(i / blocks, i % blocks); }));
    packedBetween.multiply(0, second.rows(), {.result = result, .finish = finish});
}

} // namespace platform::network
