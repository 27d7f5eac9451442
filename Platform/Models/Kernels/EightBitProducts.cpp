#include "Platform/Models/Kernels/EightBitProducts.h"

#include "Platform/Models/Kernels/IntegerSums.h"
#include "Platform/Models/Kernels/Parallel.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>
#include <limits>
#include <vector>

namespace platform::network {
namespace {

constexpr std::int64_t tileRows = IntegerFunctions::tileRows, width = IntegerFunctions::tileColumns;

/// Some rows of 64 adjacent columns of x, the matrix that is multiplied by the weights. The rows belong to
/// one part of the weights. They are held in 8 bits: x = scale · number + offset.
struct alignas(64) PackedPart {
    float scales[width], offsets[width];
    float sums[width]; ///< sum of each column, without the outliers

    /// Outliers are rows with much larger numbers than the rest. They are kept in single precision.
    static constexpr std::int64_t maxOutliers = EightBitMatrix::longestPart / 16;
    std::int64_t outliers = 0;
    std::int64_t outlierRows[maxOutliers];
    alignas(64) float outlierElements[maxOutliers][width];

    /// The numbers are stored directly after this struct. Each step holds four rows, with the four numbers of
    /// a column in 32 bits.
    std::uint32_t* numbers(std::int64_t step) {
        return reinterpret_cast<std::uint32_t*>(this + 1) + step * width;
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

    PackedPart& part(std::int64_t number) const {
        return *reinterpret_cast<PackedPart*>(memory_ + number * partBytes_);
    }

private:
    static std::int64_t bytesOfPart(const EightBitMatrix& weights) {
        return static_cast<std::int64_t>(sizeof(PackedPart)) + weights.partDepth() * width;
    }
    std::byte* memory_;
    std::int64_t partBytes_;
};

struct Range {
    float lowest[width], highest[width]; ///< of each column; the range includes 0
    float sums[width];
    float size; ///< average absolute value of an element
};

// Finds the range and the sum of each column. `range.size` is an average over all columns. It only tells
// whether there may be outliers.
LAVENA_VECTORIZED void findRange(const float* x, std::int64_t step, std::int64_t rows, Range& range) {
    float lowest[width] = {}, highest[width] = {}, sums[width] = {}, sizes[width] = {};
    for (std::int64_t row = 0; row < rows; ++row) {
        const float* const elements = x + row * step;
        // Prefetches the row that is read 24 rows later. Rows are far apart, so the processor can't predict
        // where they start.
        constexpr std::int64_t ahead = 24;
        for (std::int64_t i = 0; i < width; i += 16) __builtin_prefetch(elements + ahead * step + i);
        for (std::int64_t i = 0; i < width; ++i) {
            lowest[i] = lowest[i] < elements[i] ? lowest[i] : elements[i];
            highest[i] = highest[i] > elements[i] ? highest[i] : elements[i];
            sums[i] += elements[i];
            sizes[i] += std::fabs(elements[i]);
        }
    }
    float sum = 0;
    for (std::int64_t i = 0; i < width; ++i) {
        range.lowest[i] = lowest[i];
        range.highest[i] = highest[i];
        range.sums[i] = sums[i];
        sum += sizes[i];
    }
    range.size = sum / static_cast<float>(rows * width);
}

constexpr float greatestByte = 255;

// Converts four rows to 8-bit numbers, and stores the four numbers of each column in 32 bits.
LAVENA_VECTORIZED void packRows(const float* const* rows, const float* factors, const float* zeros,
                                std::uint32_t* to) {
#pragma GCC ivdep
    for (std::int64_t i = 0; i < width; ++i) {
        std::uint32_t packed = 0;
        for (int row = 0; row < 4; ++row) {
            const float number = rows[row][i] * factors[i] + zeros[i];
            const float bounded = number > 0 ? number < greatestByte ? number : greatestByte : 0;
            packed |= static_cast<std::uint32_t>(static_cast<std::int32_t>(bounded)) << 8 * row;
        }
        to[i] = packed;
    }
}

/// Returns up to 64 columns of x as rows of exactly 64 elements, filled up with 0. Each row is multiplied by
/// its factor, if there are any. The elements are copied only if necessary.
Matrix paddedColumns(const Matrix& x, std::int64_t rows, std::int64_t columns,
                     const std::vector<float>& factors, std::int64_t firstFactor, ThreadMemory& memory) {
    if (columns == width && !x.isTransposed && factors.empty()) return x;
    float* const copy = memory.floats(rows * width);
    for (std::int64_t row = 0; row < rows; ++row) {
        float* const to = copy + row * width;
        x.copyRow(row, columns, to);
        if (!factors.empty()) {
            const float factor = factors[static_cast<std::size_t>(firstFactor + row)];
            for (std::int64_t i = 0; i < columns; ++i) to[i] *= factor;
        }
        std::fill(to + columns, to + width, 0.0f);
    }
    return {copy, width, false};
}

/// Fills a `PackedPart` with up to 64 columns.
class Packer {
public:
    /// `number` is the index of the part, `x` starts at its first row, and `count` is the number of columns.
    Packer(const EightBitMatrix& weights, std::int64_t number, const Matrix& x, std::int64_t count,
           const PackedColumns& to)
        : weights_(weights),
          part_(to.part(number)),
          firstRow_(number * weights.partDepth()),
          rows_(std::min(weights.partDepth(), weights.depth() - firstRow_)) {
        thread_local ThreadMemory memory;
        const Matrix rows = paddedColumns(x, rows_, count, weights.factors(), firstRow_, memory);
        elements_ = rows.elements;
        step_ = rows.rowStep;
    }

    void pack() {
        part_.outliers = 0;
        Range range;
        findRange(elements_, step_, rows_, range);
        if (isUneven(range) && separateOutliers()) narrow(range);
        std::copy_n(range.sums, width, part_.sums);

        float factors[width], zeros[width];
        for (std::int64_t i = 0; i < width; ++i) {
            const float scale = (range.highest[i] - range.lowest[i]) / greatestByte;
            factors[i] = scale > 1e-36f ? 1 / scale : 0;
            const float zero = std::nearbyint(-range.lowest[i] * factors[i]);
            zeros[i] = zero + 0.5f; // so that the later truncation rounds
            part_.scales[i] = scale;
            part_.offsets[i] = -zero * scale;
        }
        static constexpr float nothing[width] = {};
        for (std::int64_t row = 0; row < weights_.partDepth(); row += 4) {
            const float* four[4];
            for (std::int64_t i = 0; i < 4; ++i)
                four[i] = row + i < rows_ && !isOutlier_[static_cast<std::size_t>(row + i)]
                              ? elements_ + (row + i) * step_
                              : nothing;
            packRows(four, factors, zeros, part_.numbers(row / 4));
        }
    }

private:
    /// Whether some numbers are so large that the others would be rounded too coarsely.
    static bool isUneven(const Range& range) {
        float widest = 0;
        for (std::int64_t i = 0; i < width; ++i)
            widest = std::max(widest, range.highest[i] - range.lowest[i]);
        constexpr float usual = 24; // evenly distributed numbers stay below it
        return widest > usual * range.size;
    }

    /// Separates the outliers. Returns false if there are none, or if too many rows are large. An outlier is
    /// a row whose largest number is more than six times as large as usual. At most one row in 16 may be an
    /// outlier.
    bool separateOutliers() {
        std::array<float, EightBitMatrix::longestPart> sizes;
        for (std::int64_t row = 0; row < rows_; ++row)
            sizes[static_cast<std::size_t>(row)] = greatestMagnitude(elements_ + row * step_, width);
        const auto end = sizes.begin() + rows_;
        // The average of the rows' largest numbers. The outliers shouldn't affect it, so numbers above twice
        // the last average are reduced to that. Four rounds are enough.
        float usual = std::numeric_limits<float>::max();
        for (int round = 0; round < 4; ++round) {
            float sum = 0;
            for (auto size = sizes.begin(); size != end; ++size) sum += std::min(*size, 2 * usual);
            usual = sum / static_cast<float>(rows_);
        }
        const float limit = 6 * usual;
        const std::int64_t count =
            std::count_if(sizes.begin(), end, [&](float size) { return size > limit; });
        if (count == 0 || count > rows_ / 16) return false;
        for (std::int64_t row = 0; row < rows_; ++row) {
            if (!(sizes[static_cast<std::size_t>(row)] > limit)) continue;
            isOutlier_[static_cast<std::size_t>(row)] = true;
            part_.outlierRows[part_.outliers] = firstRow_ + row;
            std::copy_n(elements_ + row * step_, width, part_.outlierElements[part_.outliers]);
            ++part_.outliers;
        }
        return true;
    }

    /// Recomputes the range without the outliers.
    void narrow(Range& range) const {
        std::fill_n(range.lowest, width, 0.0f);
        std::fill_n(range.highest, width, 0.0f);
        std::fill_n(range.sums, width, 0.0f);
        for (std::int64_t row = 0; row < rows_; ++row) {
            if (isOutlier_[static_cast<std::size_t>(row)]) continue;
            Range one;
            findRange(elements_ + row * step_, step_, 1, one);
            for (std::int64_t i = 0; i < width; ++i) {
                range.lowest[i] = std::min(range.lowest[i], one.lowest[i]);
                range.highest[i] = std::max(range.highest[i], one.highest[i]);
                range.sums[i] += one.sums[i];
            }
        }
    }

    const EightBitMatrix& weights_;
    PackedPart& part_;
    const std::int64_t firstRow_, rows_;
    const float* elements_ = nullptr;
    std::int64_t step_ = 0;
    std::array<bool, EightBitMatrix::longestPart> isOutlier_{};
};

LAVENA_VECTORIZED void addRow(const float* elements, float factor, float* to) {
#pragma GCC ivdep
    for (std::int64_t i = 0; i < width; ++i) to[i] += elements[i] * factor;
}

/// Where a part of the result is written, and what is done to the elements before. All arrays in `finish`
/// start at this part.
struct Destination {
    OutputMatrix place;
    Finish finish;

    Destination from(std::int64_t row, std::int64_t column) const {
        Destination part = *this;
        const std::int64_t start = row * place.rowStep + column * place.columnStep;
        part.place.elements += start;
        if (finish.addend) part.finish.addend += start;
        if (finish.rowBias) part.finish.rowBias += row;
        if (finish.columnBias) part.finish.columnBias += column;
        return part;
    }

    /// Prefetches the memory of a row that will soon be written.
    void prepare(std::int64_t row, std::int64_t columns) const {
        if (place.columnStep != 1) return;
        for (std::int64_t i = 0; i < columns; i += 16)
            __builtin_prefetch(place.elements + row * place.rowStep + i, 1);
    }

    /// Finishes and writes `elements`, which are in row-major order.
    void write(float* elements, std::int64_t rows, std::int64_t columns, std::int64_t step) const {
        complete(
            {.rowBias = finish.rowBias, .columnBias = finish.columnBias, .activation = finish.activation},
            elements, rows, columns, step);
        const bool isTransposed = place.columnStep != 1;
        for (std::int64_t i = 0; i < (isTransposed ? columns : rows); ++i) {
            const std::int64_t start = i * (isTransposed ? place.columnStep : place.rowStep);
            store(elements + i * (isTransposed ? 1 : step), isTransposed ? step : 1,
                  isTransposed ? rows : columns, finish.addend ? finish.addend + start : nullptr,
                  place.elements + start);
        }
    }

private:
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

/// Returns the products of some rows of the weights with up to 64 packed columns. The result has rows of 64
/// elements and is in the thread's own memory. `destination` is where the caller will copy it, or null.
float* multiplyPacked(const EightBitMatrix& weights, std::int64_t firstRow, std::int64_t rows,
                      const PackedColumns& columns, std::int64_t count, const Destination* destination) {
    const IntegerFunctions& unit = *integerFunctions();
    thread_local ThreadMemory memory;
    float* const elements = memory.floats((rows + tileRows) * width);
    std::fill_n(elements, rows * width, 0.0f);
    const std::int64_t depth = weights.partDepth();
    alignas(64) std::int8_t buffer[tileRows][EightBitMatrix::longestPart];
    // One part of the columns stays in the cache while all rows are processed.
    for (std::int64_t part = 0; part < weights.parts(); ++part)
        for (std::int64_t row = 0; row < rows; row += tileRows) {
            const std::int32_t* numbers[tileRows];
            for (std::int64_t i = 0; i < tileRows; ++i)
                numbers[i] = reinterpret_cast<const std::int32_t*>(
                    weights.numbers(part, firstRow + row + i, buffer[i]));
            if (part == weights.parts() - 1 && destination) // soon to be written
                for (std::int64_t i = row; i < std::min(row + tileRows, rows); ++i)
                    destination->prepare(i, count);
            const PackedPart& packed = columns.part(part);
            unit.addByteProducts(numbers, packed.numbers(), depth / 4,
                                 {weights.scales(part) + firstRow + row, weights.sums(part) + firstRow + row,
                                  packed.scales, packed.offsets},
                                 elements + row * width);
        }
    float sums[width] = {};
    for (std::int64_t part = 0; part < weights.parts(); ++part) addRow(columns.part(part).sums, 1, sums);
    for (std::int64_t row = 0; row < rows; ++row)
        addRow(sums, weights.shifts()[firstRow + row], elements + row * width);
    for (std::int64_t number = 0; number < weights.parts(); ++number) {
        const PackedPart& part = columns.part(number);
        for (std::int64_t i = 0; i < part.outliers; ++i)
            for (std::int64_t row = 0; row < rows; ++row)
                addRow(part.outlierElements[i], weights.element(firstRow + row, part.outlierRows[i]),
                       elements + row * width);
    }
    return elements;
}

/// A single column of x, prepared for products. With an integer unit, it is stored as unsigned 16-bit
/// numbers: x = scale · (number - 32768). The high and the low bytes of the numbers are stored separately.
/// Without one, the column stays in single precision.
class PackedVector {
public:
    static std::int64_t floatsFor(const EightBitMatrix& weights) {
        return weights.parts() * (1 + weights.partDepth()) + 1;
    }
    PackedVector(const EightBitMatrix& weights, float* memory)
        : weights_(weights),
          elements_(memory),
          scales_(memory + weights.parts() * weights.partDepth()),
          sum_(scales_ + weights.parts()),
          high_(reinterpret_cast<std::uint8_t*>(elements_)),
          low_(high_ + weights.parts() * weights.partDepth()) {}

    void pack(const float* x, std::int64_t step) const {
        const std::vector<float>& factors = weights_.factors();
        thread_local ThreadMemory memory;
        const std::int64_t depth = weights_.depth(), whole = weights_.parts() * weights_.partDepth();
        float* const elements = integerFunctions() ? memory.floats(whole) : elements_;
        for (std::int64_t i = 0; i < depth; ++i)
            elements[i] = x[i * step] * (factors.empty() ? 1 : factors[static_cast<std::size_t>(i)]);
        std::fill(elements + depth, elements + whole, 0.0f);
        *sum_ = sumOf(elements, depth);
        if (integerFunctions())
            for (std::int64_t part = 0, first = 0; part < weights_.parts();
                 ++part, first += weights_.partDepth())
                scales_[part] = split(elements + first, weights_.partDepth(), high_ + first, low_ + first);
    }

    /// The products of some rows with the vector.
    void multiply(std::int64_t firstRow, std::int64_t rows, float* result) const {
        std::fill_n(result, rows, 0.0f);
        addScaled(weights_.shifts() + firstRow, *sum_, result, rows);
        if (const IntegerFunctions* const unit = integerFunctions())
            multiplyIntegers(*unit, firstRow, rows, result);
        else
            multiplyReals(firstRow, rows, result);
    }

private:
    static constexpr std::int64_t rowsAtOnce = 4;

    void multiplyIntegers(const IntegerFunctions& unit, std::int64_t firstRow, std::int64_t rows,
                          float* result) const {
        for (std::int64_t part = 0; part < weights_.parts(); ++part)
            // The stored numbers are 32768 too large. This subtracts their share of the product.
            addScaled(weights_.sums(part) + firstRow, -32768 * scales_[part], result, rows);
        const IntegerFunctions::Vector vector{high_, low_, weights_.partDepth(), scales_};
        for (std::int64_t row = 0; row < rows; row += rowsAtOnce) {
            float products[rowsAtOnce];
            unit.multiplyVector(weights_.fourRows(firstRow + row), vector, products);
            for (std::int64_t i = 0; i < std::min(rowsAtOnce, rows - row); ++i)
                result[row + i] += products[i];
        }
    }

    void multiplyReals(std::int64_t firstRow, std::int64_t rows, float* result) const {
        std::int8_t buffer[rowsAtOnce][EightBitMatrix::longestPart];
        for (std::int64_t part = 0; part < weights_.parts(); ++part)
            for (std::int64_t row = 0; row < rows; row += rowsAtOnce) {
                const std::int8_t* numbers[rowsAtOnce];
                for (std::int64_t i = 0; i < rowsAtOnce; ++i)
                    numbers[i] = weights_.numbers(part, firstRow + row + i, buffer[i]);
                float products[rowsAtOnce];
                multiplyFour(numbers, elements_ + part * weights_.partDepth(), weights_.partDepth(),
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
            const float bounded = number > 0 ? number < 65535 ? number : 65535 : 0;
            const auto whole = static_cast<std::uint32_t>(static_cast<std::int32_t>(bounded));
            high[i] = static_cast<std::uint8_t>(whole >> 8);
            low[i] = static_cast<std::uint8_t>(whole & 255);
        }
        return scale;
    }

    const EightBitMatrix& weights_;
    float *const elements_, *const scales_, *const sum_;
    std::uint8_t *const high_, *const low_;
};

/// With fewer columns than this, each is processed as a vector, because a tile of 64 columns would be mostly
/// empty.
constexpr std::int64_t fewestColumns = 8;

/// Some rows of sparse weights, with their elements converted to single precision.
struct SparseRows {
    const std::uint32_t* starts; ///< indices into `columns`
    const std::uint16_t* columns;
    const float* values; ///< starting with the first row

    SparseRows(const EightBitMatrix& weights, std::int64_t first, std::int64_t rows, ThreadMemory& memory)
        : starts(weights.elements().starts.data() + first), columns(weights.elements().columns.data()) {
        const std::uint32_t count = starts[rows] - starts[0];
        float* const elements = memory.floats(count);
        convert(weights.elements().values.data() + starts[0], elements, count);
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
        static_assert(sizeof sums == width * sizeof(float));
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
    const std::int64_t depth = weights.depth();
    if (columns < fewestColumns) {
        // A few columns are processed one by one, each as a vector with adjacent elements.
        thread_local ThreadMemory xMemory;
        float* const copy = xMemory.floats(depth);
        for (std::int64_t column = 0; column < columns; ++column) {
            const Matrix one = x.from(0, column);
            for (std::int64_t i = 0; i < depth; ++i)
                copy[i] = one.elements[one.isTransposed ? i : i * one.rowStep];
            parallelFor(rows, depth / 4, [&](std::int64_t first, std::int64_t last) {
                thread_local ThreadMemory memory, sumMemory;
                const SparseRows sparseRows(weights, firstRow + first, last - first, memory);
                float* const sums = sumMemory.floats(last - first);
                for (std::int64_t row = 0; row < last - first; ++row)
                    sums[row] = sparseRows.timesVector(row, copy);
                destination.from(first, column).write(sums, last - first, 1, 1);
            });
        }
        return;
    }
    // Many columns are processed in blocks of 64.
    runParts((columns + width - 1) / width, CallableRef([&](std::int64_t block) {
                 thread_local ThreadMemory xMemory, memory, sumMemory;
                 const std::int64_t column = block * width, count = std::min(width, columns - column);
                 const Matrix padded = paddedColumns(x.from(0, column), depth, count, {}, 0, xMemory);
                 constexpr std::int64_t rowsAtOnce = 64;
                 float* const sums = sumMemory.floats(rowsAtOnce * width);
                 for (std::int64_t first = 0; first < rows; first += rowsAtOnce) {
                     const std::int64_t groupRows = std::min(rowsAtOnce, rows - first);
                     const SparseRows sparseRows(weights, firstRow + first, groupRows, memory);
                     for (std::int64_t row = 0; row < groupRows; ++row)
                         sparseRows.timesMatrix(row, padded.elements, padded.rowStep, sums + row * width);
                     destination.from(first, column).write(sums, groupRows, count, width);
                 }
             }));
}

/// Multiplies some rows of the weights by a few columns, which `packVectors` has packed.
void multiplyVectors(const EightBitMatrix& weights, std::int64_t firstRow, std::int64_t rows,
                     std::int64_t columns, float* packed, const Destination& destination) {
    thread_local ThreadMemory memory;
    float* const elements = memory.floats(rows);
    for (std::int64_t column = 0; column < columns; ++column) {
        PackedVector(weights, packed + column * PackedVector::floatsFor(weights))
            .multiply(firstRow, rows, elements);
        destination.from(0, column).write(elements, rows, 1, 1);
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

    std::int64_t count() const { return (columns_ + width - 1) / width; }
    std::int64_t columnsOf(std::int64_t block) const { return std::min(width, columns_ - block * width); }
    PackedColumns operator[](std::int64_t block) const { return {weights_, memory_ + block * blockFloats_}; }

    void pack(const Matrix& x) const {
        runParts(count(), CallableRef([&](std::int64_t block) { packBlock(x, block); }));
    }
    void packBlock(const Matrix& x, std::int64_t block) const {
        for (std::int64_t part = 0; part < weights_.parts(); ++part)
            Packer(weights_, part, x.from(part * weights_.partDepth(), block * width), columnsOf(block),
                   (*this)[block])
                .pack();
    }

    /// The products of some rows of the weights with all columns.
    void multiply(std::int64_t firstRow, std::int64_t rows, const Destination& destination) const {
        // The weights are processed in bands of rows. A band of 320 KiB stays in the cache of one core while
        // it is multiplied by one block of columns after the other.
        constexpr std::int64_t cached = 320 * 1024;
        const std::int64_t bands = std::max<std::int64_t>((rows * weights_.depth() + cached - 1) / cached, 1);
        const std::int64_t bandRows = ((rows + bands - 1) / bands + tileRows - 1) / tileRows * tileRows;
        runParts((rows + bandRows - 1) / bandRows * count(), CallableRef([&](std::int64_t part) {
                     const std::int64_t row = part / count() * bandRows, block = part % count();
                     const std::int64_t groupRows = std::min(bandRows, rows - row);
                     const Destination place = destination.from(row, block * width);
                     place.write(multiplyPacked(weights_, firstRow + row, groupRows, (*this)[block],
                                                columnsOf(block), &place),
                                 groupRows, columnsOf(block), width);
                 }));
    }

private:
    const EightBitMatrix& weights_;
    std::int64_t columns_, blockFloats_;
    float* memory_;
};

} // namespace

bool canMultiplyEightBits(const EightBitMatrix& weights, std::int64_t columns) {
    return integerFunctions() || columns < fewestColumns || weights.isSparse();
}

void multiplyEightBitsSingleThreaded(const EightBitMatrix& weights, std::int64_t firstRow, std::int64_t rows,
                                     std::int64_t columns, const Matrix& x, const OutputMatrix& result) {
    const Destination destination{result, {}};
    if (weights.isSparse()) return multiplySparse(weights, firstRow, rows, columns, x, destination);
    thread_local ThreadMemory memory;
    if (columns < fewestColumns)
        return multiplyVectors(weights, firstRow, rows, columns, packVectors(weights, columns, x, memory),
                               destination);
    for (std::int64_t column = 0; column < columns; column += width) {
        const std::int64_t count = std::min(width, columns - column);
        const PackedBlocks packed(weights, count, memory);
        packed.packBlock(x.from(0, column), 0);
        const Destination place = destination.from(0, column);
        place.write(multiplyPacked(weights, firstRow, rows, packed[0], count, &place), rows, count, width);
    }
}

void multiplyEightBits(const EightBitMatrix& weights, std::int64_t firstRow, std::int64_t rows,
                       std::int64_t columns, const Matrix& x, const OutputMatrix& result,
                       const Finish& finish) {
    const Destination destination{result, finish};
    if (weights.isSparse()) return multiplySparse(weights, firstRow, rows, columns, x, destination);
    thread_local ThreadMemory memory;
    if (columns < fewestColumns) {
        float* const packed = packVectors(weights, columns, x, memory);
        // With so few columns, reading the weights takes longer than multiplying them. So even a small part,
        // of 32 KiB, is worth a thread. Parts begin at multiples of four rows, which are processed together.
        constexpr std::int64_t minPartCost = 1 << 15;
        const std::int64_t parts =
            std::clamp<std::int64_t>(rows * weights.depth() / minPartCost, 1, 2 * coresInUse());
        runParts(parts, CallableRef([&](std::int64_t part) {
                     const std::int64_t row = rows * part / parts / 4 * 4,
                                        end = part + 1 == parts ? rows : rows * (part + 1) / parts / 4 * 4;
                     multiplyVectors(weights, firstRow + row, end - row, columns, packed,
                                     destination.from(row, 0));
                 }));
        return;
    }
    const PackedBlocks packed(weights, columns, memory);
    packed.pack(x);
    packed.multiply(firstRow, rows, destination);
}

void multiplyEightBitsTwice(const EightBitMatrix& first, const Finish& between, const EightBitMatrix& second,
                            std::int64_t columns, const Matrix& x, const OutputMatrix& result,
                            const Finish& finish) {
    thread_local ThreadMemory memory, betweenMemory;
    const PackedBlocks packed(first, columns, memory), packedBetween(second, columns, betweenMemory);
    packed.pack(x);
    const std::int64_t depth = second.partDepth();
    // Computes as many rows of the first product as a part of the second one needs, and packs them while they
    // are in the cache.
    runParts(second.parts() * packed.count(), CallableRef([&](std::int64_t number) {
                 const std::int64_t part = number / packed.count(), block = number % packed.count(),
                                    row = part * depth, rows = std::min(depth, first.rows() - row),
                                    count = packed.columnsOf(block);
                 float* const elements = multiplyPacked(first, row, rows, packed[block], count, nullptr);
                 complete({.rowBias = between.rowBias ? between.rowBias + row : nullptr,
                           .activation = between.activation},
                          elements, rows, count, width);
                 Packer(second, part, {elements, width, false}, count, packedBetween[block]).pack();
             }));
    packedBetween.multiply(0, second.rows(), {result, finish});
}

} // namespace platform::network
