#include "Platform/Models/Kernels/EightBitMatrix.h"

#include "Platform/Models/Kernels/Parallel.h"
#include "Platform/Models/Kernels/RealFunctions.h"
#include "Platform/Models/Memory.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <limits>
#include <optional>
#include <utility>

namespace platform::network {
namespace {

/// A matrix is sparse if at most one element in 16 isn't 0. Only these elements are then stored, in four
/// bytes each.
constexpr std::int64_t minSparsity = 16;

/// Multiplies x by the factor, converts it to 8-bit numbers and returns their sum.
LAVENA_VECTORIZED std::int32_t quantize(const float* x, float factor, std::int8_t* to, std::int64_t count) {
    std::int32_t sum = 0;
#pragma omp simd reduction(+ : sum)
    for (std::int64_t i = 0; i < count; ++i) {
        const float exact = x[i] * factor;
        const std::int32_t number = nearest(exact > -127 ? exact < 127 ? exact : 127 : -127);
        to[i] = static_cast<std::int8_t>(number);
        sum += number;
    }
    return sum;
}

LAVENA_VECTORIZED void dequantize(const std::int8_t* numbers, float scale, float shift, float* to,
                                  std::int64_t count) {
#pragma GCC ivdep
    for (std::int64_t i = 0; i < count; ++i) to[i] = static_cast<float>(numbers[i]) * scale + shift;
}

/// The distinct values of a row in ascending order, filled up with infinity.
using Values = std::array<float, 16>;

LAVENA_VECTORIZED bool areAmong(const Values& values, const float* x, std::int64_t count) {
    int areAll = 1;
#pragma omp simd reduction(& : areAll)
    for (std::int64_t i = 0; i < count; ++i) {
        int isOne = 0;
        for (const float value : values) isOne |= x[i] == value;
        areAll &= isOne;
    }
    return areAll != 0;
}

/// Returns the distinct values of a row. Empty if there are more than 16, or one is NaN or -infinity.
std::optional<Values> valuesOf(const float* x, std::int64_t count, bool needsZero) {
    Values values;
    values.fill(std::numeric_limits<float>::infinity());
    if (needsZero) values[0] = 0;
    constexpr std::int64_t atOnce = 64;
    for (std::int64_t first = 0; first < count; first += atOnce) {
        const std::int64_t runLength = std::min(atOnce, count - first);
        if (areAmong(values, x + first, runLength)) continue;
        for (std::int64_t i = first; i < first + runLength; ++i) {
            if (std::find(values.begin(), values.end(), x[i]) != values.end()) continue;
            if (!std::isfinite(x[i]) || std::isfinite(values.back())) return std::nullopt;
            values.back() = x[i];
            std::sort(values.begin(), values.end());
        }
    }
    return values;
}

/// Finds the index of each element among the sorted values: the number of smaller ones.
LAVENA_VECTORIZED void findIndices(const Values& values, const float* x, std::int64_t count,
                                   std::uint8_t* to) {
#pragma GCC ivdep
    for (std::int64_t i = 0; i < count; ++i) {
        int place = 0;
        for (const float value : values) place += x[i] > value;
        to[i] = static_cast<std::uint8_t>(place);
    }
}

/// Converts the values of a row to integers and returns their scale. Returns nothing if no scale fits well,
/// for example because a few values are much larger than the rest. `indices` tells how often each value
/// occurs.
std::optional<float> makeTable(const Values& values, const std::vector<std::uint8_t>& indices,
                               std::int8_t* table) {
    std::array<float, 16> counts{};
    for (const std::uint8_t place : indices) ++counts[place];
    float maximum = 0, size = 0, best = 0, least = std::numeric_limits<float>::max();
    std::size_t count = 0;
    for (; count < values.size() && std::isfinite(values[count]); ++count) {
        maximum = std::max(maximum, std::fabs(values[count]));
        size += counts[count] * values[count] * values[count];
    }
    if (maximum < 1e-15f) return 0; // only zeros, or too small to be squared
    // Tries all scales that turn the largest value into an integer from 64 to 127.
    for (int greatest = 127; greatest > 63; --greatest) {
        const float scale = maximum / static_cast<float>(greatest);
        float error = 0;
        for (std::size_t i = 0; i < count; ++i) {
            const float rest = values[i] - scale * static_cast<float>(nearest(values[i] / scale));
            error += counts[i] * rest * rest;
        }
        if (error < least) least = error, best = scale;
    }
    constexpr float tolerable = 0.01f; // the average error, compared with the average value
    if (!(least <= tolerable * tolerable * size)) return std::nullopt;
    for (std::size_t i = 0; i < count; ++i) table[i] = static_cast<std::int8_t>(nearest(values[i] / best));
    return best;
}

// 16 bytes hold the table indices of 32 numbers, in 4 bits each. The low bits belong to the first 16 numbers,
// the high bits to the others.
using Bytes = std::uint8_t __attribute__((vector_size(16), aligned(1), may_alias));
constexpr std::int64_t indicesAtOnce = 32;

LAVENA_VECTORIZED void lookUpNumbers(const std::int8_t* indices, const std::int8_t* table, std::int64_t count,
                                     std::int8_t* to) {
    const Bytes numbers = *reinterpret_cast<const Bytes*>(table);
    for (std::int64_t i = 0; i < count; i += indicesAtOnce) {
        const Bytes pairs = *reinterpret_cast<const Bytes*>(indices + i / 2);
        *reinterpret_cast<Bytes*>(to + i) = __builtin_shuffle(numbers, pairs & 15);
        *reinterpret_cast<Bytes*>(to + i + indicesAtOnce / 2) = __builtin_shuffle(numbers, pairs >> 4);
    }
}

} // namespace

EightBitMatrix::EightBitMatrix(std::int64_t rows, std::int64_t depth, const ReadRow& readRow)
    : rows_(rows), depth_(depth) {
    constexpr std::int64_t alignment = 64;
    // Narrow matrices have up to four parts, although fewer would do. They are rounded more finely then. This
    // matters because their products have few terms, whose errors hardly cancel out.
    parts_ = std::max((depth + longestPart - 1) / longestPart, std::min<std::int64_t>(4, depth / alignment));
    parts_ = std::max<std::int64_t>(parts_, 1);
    partDepth_ = ((depth + parts_ - 1) / parts_ + alignment - 1) / alignment * alignment;
    parts_ = (depth + partDepth_ - 1) / partDepth_;
    paddedRows_ = rows + paddingRows;

    // Up to 64 rows are examined to find out how to store the matrix.
    constexpr std::int64_t maximum = 64;
    const std::int64_t samples = std::min(rows_, maximum);
    std::vector<float> row(static_cast<std::size_t>(depth_)), sizes(row.size(), 0);
    std::int64_t zeros = 0;
    bool haveFewValues = true;
    for (std::int64_t i = 0; i < samples; ++i) {
        readRow(i * rows_ / samples, row.data());
        for (std::size_t column = 0; column < row.size(); ++column) sizes[column] += std::fabs(row[column]);
        zeros += std::count(row.begin(), row.end(), 0.0f);
        haveFewValues = haveFewValues && valuesOf(row.data(), depth_, false);
    }
    if (zeros >= samples * depth_ - samples * depth_ / minSparsity && storeSparse(readRow)) return;
    findFactors(sizes);
    if (haveFewValues && factors_.empty() && storeIntegers(readRow, true)) return;
    storeIntegers(readRow, false);
}

/// Columns get a factor if they are more than four times as large or as small as the median. `sizes` are the
/// sums of each column's absolute values.
void EightBitMatrix::findFactors(const std::vector<float>& sizes) {
    std::vector<float> sorted = sizes;
    std::ranges::replace_if(
        sorted, [](float size) { return std::isnan(size); }, 0.0f); // NaN can't be sorted
    const auto middle = sorted.begin() + static_cast<std::ptrdiff_t>(sorted.size() / 2);
    std::nth_element(sorted.begin(), middle, sorted.end());
    factors_ = sizes;
    constexpr float maxRatio = 4;
    for (float& size : factors_) {
        size /= *middle;
        if (!(size < 1 / maxRatio || size > maxRatio) || size == 0 || !std::isfinite(size)) size = 1;
    }
    if (std::ranges::count(factors_, 1.0f) == depth_) factors_.clear();
}

/// Stores only the elements that aren't 0. Returns false if there are too many of them after all, if one
/// doesn't fit half precision, or if the rows are too long for 16-bit column numbers.
bool EightBitMatrix::storeSparse(const ReadRow& readRow) {
    if (depth_ > std::numeric_limits<std::uint16_t>::max()) return false;
    const auto forEach = [&](const auto& visit) {
        parallelFor(rows_, 8 * depth_, [&](std::int64_t first, std::int64_t last) {
            thread_local ThreadMemory memory;
            float* const row = memory.floats(depth_);
            for (std::int64_t i = first; i < last; ++i) {
                readRow(i, row);
                visit(static_cast<std::size_t>(i), row);
            }
        });
    };
    std::vector<std::uint32_t> starts(static_cast<std::size_t>(rows_) + 1, 0);
    std::atomic<bool> fit = true;
    forEach([&](std::size_t i, const float* row) {
        constexpr float greatestHalf = 65504;
        if (!(greatestMagnitude(row, depth_) <= greatestHalf)) fit = false;
        starts[i + 1] = static_cast<std::uint32_t>(depth_ - std::count(row, row + depth_, 0.0f));
    });
    std::int64_t count = 0;
    // Turns the numbers of elements in the rows into the index of each row's first element.
    for (std::uint32_t& start : starts) start = static_cast<std::uint32_t>(count += start);
    if (!fit || count > rows_ * depth_ / minSparsity) return false;
    elements_.columns.resize(static_cast<std::size_t>(count));
    elements_.values.resize(static_cast<std::size_t>(count));
    forEach([&](std::size_t i, const float* row) {
        std::size_t next = starts[i];
        for (std::int64_t column = 0; column < depth_; ++column) {
            if (row[column] == 0) continue;
            elements_.columns[next] = static_cast<std::uint16_t>(column);
            elements_.values[next++] = static_cast<Float16>(row[column]);
        }
    });
    elements_.starts = std::move(starts);
    return true;
}

/// Stores the elements as integers or, if `haveTables` is set, as indices of a table for each row. Returns
/// false if a row doesn't fit a table.
bool EightBitMatrix::storeIntegers(const ReadRow& readRow, bool haveTables) {
    const auto parts = static_cast<std::size_t>(paddedRows_ * parts_);
    partBytes_ = haveTables ? partDepth_ / 2 : partDepth_;
    numbers_ = std::static_pointer_cast<std::int8_t>(allocate(parts * static_cast<std::size_t>(partBytes_)));
    for (std::int64_t part = 0; part < parts_; ++part)
        std::fill_n(numbers_.get() + (part * paddedRows_ + rows_) * partBytes_, paddingRows * partBytes_,
                    std::int8_t{0});
    scales_.assign(parts, 0);
    sums_.assign(parts, 0);
    shifts_.assign(static_cast<std::size_t>(paddedRows_), 0);
    tables_.assign(haveTables ? static_cast<std::size_t>(paddedRows_ * tableSize) : 0, 0);
    std::atomic<bool> fit = true;
    parallelFor(rows_, 8 * depth_, [&](std::int64_t first, std::int64_t last) {
        thread_local ThreadMemory memory;
        float* const elements = memory.floats(depth_);
        for (std::int64_t row = first; row < last && fit; ++row) {
            readRow(row, elements);
            for (std::size_t i = 0; i < factors_.size(); ++i) elements[i] /= factors_[i];
            if (!haveTables)
                quantizeRow(row, elements);
            else if (!tabulateRow(row, elements))
                fit = false;
            findShift(row, elements);
        }
    });
    return fit;
}

/// Stores a row as indices of a table with its values. Returns false if the values don't fit a table.
bool EightBitMatrix::tabulateRow(std::int64_t row, const float* elements) {
    const auto values = valuesOf(elements, depth_, depth_ < parts_ * partDepth_);
    if (!values) return false;
    thread_local std::vector<std::uint8_t> indices;
    // All indices refer to the value 0 at first, which fills the padding after the last element.
    indices.assign(static_cast<std::size_t>(parts_ * partDepth_),
                   static_cast<std::uint8_t>(std::ranges::lower_bound(*values, 0.0f) - values->begin()));
    findIndices(*values, elements, depth_, indices.data());
    std::int8_t* const table = tables_.data() + row * tableSize;
    const auto scale = makeTable(*values, indices, table);
    if (!scale) return false;
    for (std::int64_t part = 0; part < parts_; ++part) {
        const std::int64_t place = part * paddedRows_ + row;
        std::int8_t* to = numbers_.get() + place * partBytes_;
        std::int32_t sum = 0;
        for (std::int64_t i = part * partDepth_; i < (part + 1) * partDepth_; i += indicesAtOnce)
            for (std::int64_t j = i; j < i + indicesAtOnce / 2; ++j) {
                const std::uint8_t low = indices[static_cast<std::size_t>(j)],
                                   high = indices[static_cast<std::size_t>(j + indicesAtOnce / 2)];
                *to++ = static_cast<std::int8_t>(low | high << 4);
                sum += table[low] + table[high];
            }
        scales_[static_cast<std::size_t>(place)] = *scale;
        sums_[static_cast<std::size_t>(place)] = static_cast<float>(sum) * *scale;
    }
    return true;
}

void EightBitMatrix::lookUp(const std::int8_t* indices, std::int64_t row, std::int8_t* to) const {
    const std::int8_t* const table = tables_.data() + row * tableSize;
    if (const IntegerFunctions* const unit = integerFunctions())
        unit->lookUp(indices, table, partDepth_, to);
    else
        lookUpNumbers(indices, table, partDepth_, to);
}

void EightBitMatrix::quantizeRow(std::int64_t row, const float* elements) {
    for (std::int64_t part = 0; part < parts_; ++part) {
        const std::int64_t first = part * partDepth_, count = std::min(partDepth_, depth_ - first);
        const std::int64_t place = part * paddedRows_ + row;
        std::int8_t* const numbers = numbers_.get() + place * partDepth_;
        const float scale = greatestMagnitude(elements + first, count) / 127;
        // Infinity and numbers so small that 1 / scale overflows can't be stored in 8 bits.
        const bool isInRange = scale > 1e-36f && std::isfinite(scale);
        std::int32_t sum = 0;
        if (isInRange) sum = quantize(elements + first, 1 / scale, numbers, count);
        std::fill(numbers + (isInRange ? count : 0), numbers + partDepth_, std::int8_t{0});
        scales_[static_cast<std::size_t>(place)] = isInRange ? scale : 0;
        sums_[static_cast<std::size_t>(place)] = isInRange ? static_cast<float>(sum) * scale : 0;
    }
}

/// Spreads the difference between the exact sum of the row and that of the rounded numbers over its elements.
void EightBitMatrix::findShift(std::int64_t row, const float* elements) {
    float rest = sumOf(elements, depth_);
    for (std::int64_t part = 0; part < parts_; ++part) rest -= sums(part)[row];
    shifts_[static_cast<std::size_t>(row)] = rest / static_cast<float>(depth_);
}

IntegerFunctions::Rows EightBitMatrix::fourRows(std::int64_t first) const {
    return {.numbers = numbers_.get() + first * partBytes_,
            .rowBytes = partBytes_,
            .partBytes = paddedRows_ * partBytes_,
            .tables = tables_.empty() ? nullptr : tables_.data() + first * tableSize,
            .scales = scales_.data() + first,
            .partScaleStep = paddedRows_,
            .parts = parts_};
}

float EightBitMatrix::element(std::int64_t row, std::int64_t column) const {
    const std::int64_t part = column / partDepth_, at = column % partDepth_, place = part * paddedRows_ + row;
    const std::int8_t* const numbers = numbers_.get() + place * partBytes_;
    int number = numbers[tables_.empty() ? at : 0];
    if (!tables_.empty()) {
        // Each byte holds two indices. They belong to elements that are 16 columns apart.
        const int pair = numbers[at / indicesAtOnce * (indicesAtOnce / 2) + at % (indicesAtOnce / 2)];
        number = tables_[static_cast<std::size_t>(
            row * tableSize + (at % indicesAtOnce < indicesAtOnce / 2 ? pair & 15 : pair >> 4 & 15))];
    }
    return static_cast<float>(number) * scales_[static_cast<std::size_t>(place)] +
           shifts_[static_cast<std::size_t>(row)];
}

void EightBitMatrix::read(std::int64_t first, std::int64_t count, float* to) const {
    while (count > 0) {
        const std::int64_t row = first / depth_, column = first % depth_, part = column / partDepth_;
        // Reads up to the end of the part or of the row.
        const std::int64_t runLength = std::min({count, (part + 1) * partDepth_ - column, depth_ - column});
        if (isSparse()) {
            std::fill_n(to, runLength, 0.0f);
            const auto* const start = elements_.starts.data() + row;
            for (std::size_t i = start[0]; i < start[1]; ++i) {
                const std::int64_t at = elements_.columns[i] - column;
                if (at >= 0 && at < runLength) to[at] = static_cast<float>(elements_.values[i]);
            }
        } else {
            std::int8_t buffer[longestPart];
            dequantize(numbers(part, row, buffer) + column % partDepth_, scales(part)[row],
                       shifts_[static_cast<std::size_t>(row)], to, runLength);
        }
        if (!factors_.empty())
            for (std::int64_t i = 0; i < runLength; ++i)
                to[i] *= factors_[static_cast<std::size_t>(column + i)];
        first += runLength;
        count -= runLength;
        to += runLength;
    }
}

} // namespace platform::network
