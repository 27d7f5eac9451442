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

constexpr Cost elementCost = 8; // an estimate for reading and converting an element

/// Whether so few elements aren't 0 that it is worth storing only these, in four bytes each.
bool areSparse(std::int64_t nonZeros, std::int64_t elements) { return nonZeros <= elements / 16; }

/// Multiplies x by the factor, converts it to 8-bit numbers and returns their sum.
LAVENA_VECTORIZED std::int32_t quantize(const float* x, float factor, std::int8_t* to, std::int64_t count) {
    std::int32_t sum = 0;
#pragma omp simd reduction(+ : sum)
    for (std::int64_t i = 0; i < count; ++i) {
        const float exact = x[i] * factor;
        const std::int32_t number = nearest(bounded(exact, -127, 127));
        to[i] = static_cast<std::int8_t>(number);
        sum += number;
    }
    return sum;
}

LAVENA_VECTORIZED void dequantize(const std::int8_t* numbers, float scale, float correction, float* to,
                                  std::int64_t count) {
#pragma GCC ivdep
    for (std::int64_t i = 0; i < count; ++i) to[i] = static_cast<float>(numbers[i]) * scale + correction;
}

/// The distinct values of a row in ascending order, filled up with infinity.
using Values = std::array<float, 16>;

/// Returns whether every element of x is one of the values.
LAVENA_VECTORIZED bool areAmong(const Values& values, const float* x, std::int64_t count) {
    int areAllFound = 1;
#pragma omp simd reduction(& : areAllFound)
    for (std::int64_t i = 0; i < count; ++i) {
        int isFound = 0;
        for (const float value : values) isFound |= x[i] == value;
        areAllFound &= isFound;
    }
    return areAllFound != 0;
}

/// Returns the distinct values of a row and, if `needsZero` is set, 0. Returns nothing if there are more than
/// 16, or if one is NaN or -infinity.
std::optional<Values> distinctValues(const float* x, std::int64_t count, bool needsZero = false) {
    Values values;
    values.fill(std::numeric_limits<float>::infinity());
    if (needsZero) values[0] = 0;
    constexpr std::int64_t atOnce = 64;
    for (std::int64_t first = 0; first < count; first += atOnce) {
        const std::int64_t segmentLength = std::min(atOnce, count - first);
        if (areAmong(values, x + first, segmentLength)) continue;
        for (std::int64_t i = first; i < first + segmentLength; ++i) {
            if (std::find(values.begin(), values.end(), x[i]) != values.end()) continue;
            const bool isFull = std::isfinite(values.back());
            if (isFull || !std::isfinite(x[i])) return std::nullopt;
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

/// Converts the distinct values of a row to integers, writes these to `table` and returns their scale.
/// Returns nothing if no scale fits well, for example because a few values are much larger than the rest.
/// `indices` holds the index of each element's value, which tells how often a value occurs.
std::optional<float> quantizeValues(const Values& values, const std::vector<std::uint8_t>& indices,
                                    std::int8_t* table) {
    std::array<float, 16> occurrences{}; // of each value
    for (const std::uint8_t index : indices) ++occurrences[index];
    float maximum = 0, squares = 0; // the squares of all elements are added up
    std::size_t count = 0;          // of the distinct values; infinity fills the rest of the array
    for (; count < values.size() && std::isfinite(values[count]); ++count) {
        maximum = std::max(maximum, std::fabs(values[count]));
        squares += occurrences[count] * values[count] * values[count];
    }
    if (maximum < 1e-15f) return 0; // only zeros, or too small to be squared
    // Tries all scales that turn the largest value into an integer from 64 to 127.
    float best = 0, leastError = std::numeric_limits<float>::max();
    for (int greatest = 127; greatest > 63; --greatest) {
        const float scale = maximum / static_cast<float>(greatest);
        float error = 0;
        for (std::size_t i = 0; i < count; ++i) {
            const float rest = values[i] - scale * static_cast<float>(nearest(values[i] / scale));
            error += occurrences[i] * rest * rest;
        }
        if (error < leastError) {
            leastError = error;
            best = scale;
        }
    }
    constexpr float tolerable = 0.01f; // ratio of the errors' root mean square to that of the elements
    if (!(leastError <= tolerable * tolerable * squares)) return std::nullopt;
    for (std::size_t i = 0; i < count; ++i) table[i] = static_cast<std::int8_t>(nearest(values[i] / best));
    return best;
}

// 16 bytes hold the table indices of a group of 32 elements, in 4 bits each. The low bits belong to the first
// 16 elements, the high bits to the last 16.
using Bytes = std::uint8_t __attribute__((vector_size(16), aligned(1), may_alias));
constexpr std::int64_t groupSize = 32, halfGroup = groupSize / 2;

/// Returns a single one of the table indices.
int indexAt(const std::int8_t* indices, std::int64_t position) {
    const std::int64_t group = position / groupSize, place = position % groupSize;
    const int pair = indices[group * halfGroup + place % halfGroup];
    return place < halfGroup ? pair & 15 : pair >> 4 & 15;
}

LAVENA_VECTORIZED void lookUpNumbers(const std::int8_t* indices, const std::int8_t* table, std::int64_t count,
                                     std::int8_t* to) {
    const Bytes numbers = *reinterpret_cast<const Bytes*>(table);
    for (std::int64_t i = 0; i < count; i += groupSize) {
        const Bytes pairs = *reinterpret_cast<const Bytes*>(indices + i / 2);
        const Bytes low = pairs & 15, high = pairs >> 4;
        *reinterpret_cast<Bytes*>(to + i) = __builtin_shuffle(numbers, low);
        *reinterpret_cast<Bytes*>(to + i + halfGroup) = __builtin_shuffle(numbers, high);
    }
}

} // namespace

EightBitMatrix::EightBitMatrix(std::int64_t rows, std::int64_t rowLength, const ReadRow& readRow)
    : rows_(rows), rowLength_(rowLength), rowsWithPadding_(rows + paddingRows) {
    // Each part has its own scale, so shorter parts are rounded more finely. Rows of narrow matrices have up
    // to four, although fewer would do: their products have few terms, whose errors hardly cancel out.
    constexpr std::int64_t alignment = 64;
    const std::int64_t necessaryParts = (rowLength + maxPartLength - 1) / maxPartLength,
                       finerParts = std::min<std::int64_t>(4, rowLength / alignment),
                       wantedParts = std::max({necessaryParts, finerParts, std::int64_t{1}});
    partLength_ = (rowLength + wantedParts - 1) / wantedParts;
    partLength_ = (partLength_ + alignment - 1) / alignment * alignment;
    partsPerRow_ = (rowLength + partLength_ - 1) / partLength_; // rounding up may leave fewer parts

    // Up to 64 rows are examined to find out how to store the matrix.
    constexpr std::int64_t maxSamples = 64;
    const std::int64_t samples = std::min(rows_, maxSamples);
    std::vector<float> row(static_cast<std::size_t>(rowLength_));
    std::vector<float> columnMagnitudes(row.size(), 0); // sums of absolute values
    std::int64_t zeros = 0;
    bool haveFewValues = true;
    for (std::int64_t i = 0; i < samples; ++i) {
        readRow(i * rows_ / samples, row.data());
        for (std::size_t column = 0; column < row.size(); ++column)
            columnMagnitudes[column] += std::fabs(row[column]);
        zeros += std::count(row.begin(), row.end(), 0.0f);
        haveFewValues = haveFewValues && distinctValues(row.data(), rowLength_).has_value();
    }
    const std::int64_t examined = samples * rowLength_;
    if (areSparse(examined - zeros, examined) && storeSparse(readRow)) return;
    findColumnFactors(columnMagnitudes);
    // If columns are divided by different factors, rows have too many different values for a table.
    const bool canHaveTables = haveFewValues && columnFactors_.empty();
    if (canHaveTables && storeNumbers(readRow, Form::tables)) return;
    storeNumbers(readRow, Form::integers);
}

/// Finds the columns whose elements are more than four times as large or as small as usual, and the factors
/// by which these columns are divided. `columnMagnitudes` are the sums of each column's absolute values.
void EightBitMatrix::findColumnFactors(const std::vector<float>& columnMagnitudes) {
    std::vector<float> sorted = columnMagnitudes;
    std::ranges::replace_if(
        sorted, [](float magnitude) { return std::isnan(magnitude); }, 0.0f); // NaN can't be sorted
    const auto median = sorted.begin() + static_cast<std::ptrdiff_t>(sorted.size() / 2);
    std::nth_element(sorted.begin(), median, sorted.end());
    columnFactors_.clear();
    constexpr float maxRatio = 4;
    for (const float magnitude : columnMagnitudes) {
        const float ratio = magnitude / *median;
        const bool isUnusual = ratio < 1 / maxRatio || ratio > maxRatio;
        columnFactors_.push_back(isUnusual && ratio != 0 && std::isfinite(ratio) ? ratio : 1);
    }
    if (std::ranges::count(columnFactors_, 1.0f) == rowLength_) columnFactors_.clear();
}

/// Stores only the elements that aren't 0, in half precision. Returns false if the matrix has too many of
/// them, if one is too large, or if rows are too long for 16-bit column numbers.
bool EightBitMatrix::storeSparse(const ReadRow& readRow) {
    if (rowLength_ > std::numeric_limits<std::uint16_t>::max()) return false;
    const auto forEach = [&](const auto& visit) {
        parallelFor(rows_, elementCost * rowLength_, [&](std::int64_t first, std::int64_t last) {
            thread_local ThreadMemory memory;
            float* const row = memory.floats(rowLength_);
            for (std::int64_t i = first; i < last; ++i) {
                readRow(i, row);
                visit(static_cast<std::size_t>(i), row);
            }
        });
    };
    std::vector<std::uint32_t> starts(static_cast<std::size_t>(rows_) + 1, 0);
    std::atomic<bool> fitHalfPrecision = true;
    forEach([&](std::size_t i, const float* row) {
        constexpr float greatestHalf = 65504;
        const bool fits = greatestMagnitude(row, rowLength_) <= greatestHalf;
        if (!fits) fitHalfPrecision = false;
        starts[i + 1] = static_cast<std::uint32_t>(rowLength_ - std::count(row, row + rowLength_, 0.0f));
    });
    // Turns the numbers of elements in the rows into the index of each row's first element.
    std::int64_t count = 0;
    for (std::uint32_t& start : starts) {
        count += start;
        start = static_cast<std::uint32_t>(count);
    }
    if (!fitHalfPrecision || !areSparse(count, rows_ * rowLength_)) return false;
    nonZeros_.columns.resize(static_cast<std::size_t>(count));
    nonZeros_.values.resize(static_cast<std::size_t>(count));
    forEach([&](std::size_t i, const float* row) {
        std::size_t next = starts[i];
        for (std::int64_t column = 0; column < rowLength_; ++column) {
            if (row[column] == 0) continue;
            nonZeros_.columns[next] = static_cast<std::uint16_t>(column);
            nonZeros_.values[next++] = static_cast<Float16>(row[column]);
        }
    });
    nonZeros_.starts = std::move(starts);
    return true;
}

/// Stores the elements as integers, or as indices of a table for each row. Returns false if the values of a
/// row don't fit a table.
bool EightBitMatrix::storeNumbers(const ReadRow& readRow, Form form) {
    const bool haveTables = form == Form::tables;
    const auto parts = static_cast<std::size_t>(rowsWithPadding_ * partsPerRow_);
    partBytes_ = haveTables ? partLength_ / 2 : partLength_; // an index takes 4 bits
    numbers_ = std::static_pointer_cast<std::int8_t>(allocate(parts * static_cast<std::size_t>(partBytes_)));
    for (std::int64_t part = 0; part < partsPerRow_; ++part) {
        std::int8_t* const padding = addressOf(part, /*row*/ rows_);
        std::fill_n(padding, paddingRows * partBytes_, std::int8_t{0});
    }
    partScales_.assign(parts, 0);
    partSums_.assign(parts, 0);
    corrections_.assign(static_cast<std::size_t>(rowsWithPadding_), 0);
    tables_.assign(haveTables ? static_cast<std::size_t>(rowsWithPadding_ * tableSize) : 0, 0);
    std::atomic<bool> fit = true;
    parallelFor(rows_, elementCost * rowLength_, [&](std::int64_t first, std::int64_t last) {
        thread_local ThreadMemory memory;
        float* const elements = memory.floats(rowLength_);
        for (std::int64_t row = first; row < last && fit; ++row) {
            readRow(row, elements);
            for (std::size_t i = 0; i < columnFactors_.size(); ++i) elements[i] /= columnFactors_[i];
            if (!haveTables)
                quantizeRow(row, elements);
            else if (!tabulateRow(row, elements))
                fit = false;
            findCorrection(row, elements);
        }
    });
    return fit;
}

/// Stores a row as indices of a table with its values. Returns false if the values don't fit a table.
bool EightBitMatrix::tabulateRow(std::int64_t row, const float* elements) {
    const std::int64_t paddedLength = partsPerRow_ * partLength_;
    const bool needsZero = rowLength_ < paddedLength; // for the padding
    const auto values = distinctValues(elements, rowLength_, needsZero);
    if (!values) return false;
    thread_local std::vector<std::uint8_t> indices;
    // All indices refer to the value 0 at first, which fills the padding after the last element.
    indices.assign(static_cast<std::size_t>(paddedLength),
                   static_cast<std::uint8_t>(std::ranges::lower_bound(*values, 0.0f) - values->begin()));
    findIndices(*values, elements, rowLength_, indices.data());
    std::int8_t* const table = tables_.data() + row * tableSize;
    const auto scale = quantizeValues(*values, indices, table); // `indices` tells how often each value occurs
    if (!scale) return false;
    for (std::int64_t part = 0; part < partsPerRow_; ++part) {
        std::int8_t* to = addressOf(part, row);
        std::int32_t sum = 0;
        // Each byte holds the indices of two elements that are 16 columns apart, see `lookUpNumbers`.
        for (std::int64_t i = part * partLength_; i < (part + 1) * partLength_; i += groupSize)
            for (std::int64_t j = i; j < i + halfGroup; ++j) {
                const std::uint8_t low = indices[static_cast<std::size_t>(j)],
                                   high = indices[static_cast<std::size_t>(j + halfGroup)];
                *to++ = static_cast<std::int8_t>(low | high << 4);
                sum += table[low] + table[high];
            }
        partScales_[indexOf(part, row)] = *scale;
        partSums_[indexOf(part, row)] = static_cast<float>(sum) * *scale;
    }
    return true;
}

void EightBitMatrix::lookUp(const std::int8_t* indices, std::int64_t row, std::int8_t* to) const {
    const std::int8_t* const table = tables_.data() + row * tableSize;
    if (const IntegerFunctions* const functions = integerFunctions())
        functions->lookUp(indices, table, partLength_, to);
    else
        lookUpNumbers(indices, table, partLength_, to);
}

void EightBitMatrix::quantizeRow(std::int64_t row, const float* elements) {
    for (std::int64_t part = 0; part < partsPerRow_; ++part) {
        const std::int64_t first = part * partLength_, count = std::min(partLength_, rowLength_ - first);
        std::int8_t* const numbers = addressOf(part, row);
        std::fill_n(numbers, partLength_, std::int8_t{0});
        const float scale = greatestMagnitude(elements + first, count) / 127;
        // A part stays 0 if it contains infinity, or only numbers so small that 1 / scale overflows.
        const bool isInRange = scale > 1e-36f && std::isfinite(scale);
        if (!isInRange) continue;
        const std::int32_t sum = quantize(elements + first, 1 / scale, numbers, count);
        partScales_[indexOf(part, row)] = scale;
        partSums_[indexOf(part, row)] = static_cast<float>(sum) * scale;
    }
}

/// Finds the number that has to be added to each element, so that the sum of the row is exact again.
void EightBitMatrix::findCorrection(std::int64_t row, const float* elements) {
    float rest = sumOf(elements, rowLength_);
    for (std::int64_t part = 0; part < partsPerRow_; ++part) rest -= sums(part)[row];
    corrections_[static_cast<std::size_t>(row)] = rest / static_cast<float>(rowLength_);
}

IntegerFunctions::Rows EightBitMatrix::rowsFrom(std::int64_t first) const {
    return {.numbers = numbers_.get() + first * partBytes_,
            .rowStep = partBytes_,
            .partStep = rowsWithPadding_ * partBytes_,
            .tables = tables_.empty() ? nullptr : tables_.data() + first * tableSize,
            .scales = partScales_.data() + first,
            .scaleStep = rowsWithPadding_,
            .parts = partsPerRow_};
}

float EightBitMatrix::element(std::int64_t row, std::int64_t column) const {
    const std::int64_t part = column / partLength_, place = column % partLength_;
    const std::int8_t* const stored = addressOf(part, row);
    int number = 0;
    if (tables_.empty())
        number = stored[place];
    else
        number = tables_[static_cast<std::size_t>(row * tableSize + indexAt(stored, place))];
    // The correction restores the sum of the row, which rounding has changed.
    return static_cast<float>(number) * scales(part)[row] + corrections()[row];
}

void EightBitMatrix::read(std::int64_t first, std::int64_t count, float* to) const {
    while (count > 0) {
        const std::int64_t row = first / rowLength_, column = first % rowLength_, part = column / partLength_;
        // Reads up to the end of the part or of the row.
        const std::int64_t segmentLength =
            std::min({count, (part + 1) * partLength_ - column, rowLength_ - column});
        if (isSparse()) {
            std::fill_n(to, segmentLength, 0.0f);
            const auto* const start = nonZeros_.starts.data() + row;
            for (std::size_t i = start[0]; i < start[1]; ++i) {
                const std::int64_t indexInSegment = nonZeros_.columns[i] - column;
                if (indexInSegment >= 0 && indexInSegment < segmentLength)
                    to[indexInSegment] = static_cast<float>(nonZeros_.values[i]);
            }
        } else {
            std::int8_t buffer[maxPartLength];
            // The correction restores the sum of the row, which rounding has changed.
            dequantize(numbers(part, row, buffer) + column % partLength_, scales(part)[row],
                       corrections()[row], to, segmentLength);
        }
        if (!columnFactors_.empty())
            for (std::int64_t i = 0; i < segmentLength; ++i)
                to[i] *= columnFactors_[static_cast<std::size_t>(column + i)];
        first += segmentLength;
        count -= segmentLength;
        to += segmentLength;
    }
}

} // namespace platform::network
