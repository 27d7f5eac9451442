#include "Platform/Models/Kernels/IntegerAttention.h"

#include "Platform/Models/Kernels/Parallel.h"
#include "Platform/Models/Kernels/RealFunctions.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <memory>

namespace platform::network {
namespace {

// The products of 6 keys and 64 queries are computed at once.
constexpr std::int64_t tileRows = IntegerFunctions::tileRows, tileColumns = IntegerFunctions::tileColumns;

/// Keys are processed in chunks of this many, whose scores stay in the cache. The softmax needs the
/// exponentials of the scores, and each chunk has its own scale for them. With a common scale, a single
/// dominant key would round many small exponentials to 0.
constexpr std::int64_t chunkSize = 21 * tileRows;
/// The largest integers for exponentials and values. The sum of a chunk's products must fit 32 bits.
/// Exponentials get most of these bits, because the rounding errors of many values cancel out.
constexpr float maxExponential = 32767, maxValueInteger = 519;
static_assert(static_cast<std::int64_t>(maxExponential) * static_cast<std::int64_t>(maxValueInteger) *
                  chunkSize <
              std::numeric_limits<std::int32_t>::max());

/// Returns the largest integer for the elements of queries and keys. The sum of `keyWidth` products must fit
/// 32 bits.
float maxQueryKeyInteger(std::int64_t keyWidth) {
    return std::min(32767.0f, std::floor(std::sqrt(2147483647.0f / static_cast<float>(keyWidth))) - 1);
}

/// Converts a row to integers and returns their scale.
LAVENA_VECTORIZED float toShorts(const float* x, std::int64_t count, float maxInteger, std::int16_t* to) {
    const float peak = greatestMagnitude(x, count);
    const bool isInRange = peak > 1e-32f && peak < std::numeric_limits<float>::infinity();
    const float factor = isInRange ? maxInteger / peak : 0;
#pragma GCC ivdep
    for (std::int64_t i = 0; i < count; ++i) to[i] = static_cast<std::int16_t>(nearest(x[i] * factor));
    return peak / maxInteger;
}

/// Calls visit(row, its elements) for every row of a matrix.
template<typename Visit>
void forEachRow(const Matrix& matrix, std::int64_t rows, std::int64_t columns, const Visit& visit) {
    if (!matrix.isTransposed) {
        for (std::int64_t row = 0; row < rows; ++row) visit(row, matrix.elements + row * matrix.rowStep);
        return;
    }
    constexpr std::int64_t rowsAtOnce = 16; // adjacent elements are read together
    thread_local ThreadMemory memory;
    float* const transposed = memory.floats(rowsAtOnce * columns);
    for (std::int64_t first = 0; first < rows; first += rowsAtOnce) {
        const std::int64_t groupSize = std::min(rowsAtOnce, rows - first);
        for (std::int64_t column = 0; column < columns; ++column)
            for (std::int64_t row = 0; row < groupSize; ++row)
                transposed[row * columns + column] = matrix.elements[column * matrix.rowStep + first + row];
        for (std::int64_t row = 0; row < groupSize; ++row) visit(first + row, transposed + row * columns);
    }
}

/// Converts 64 columns to integers of up to 16 bits, and stores two rows in each 32 bits.
LAVENA_VECTORIZED void packColumns(const float* x, std::int64_t step, std::int64_t rows, float maxInteger,
                                   std::uint32_t* to, float* scales) {
    float peak[tileColumns] = {}, factors[tileColumns];
    for (std::int64_t row = 0; row < rows; ++row)
        for (std::int64_t i = 0; i < tileColumns; ++i) {
            const float magnitude = std::fabs(x[row * step + i]);
            peak[i] = peak[i] < magnitude ? magnitude : peak[i];
        }
    for (std::int64_t i = 0; i < tileColumns; ++i) {
        factors[i] = peak[i] > 1e-32f ? maxInteger / peak[i] : 0;
        scales[i] = peak[i] / maxInteger;
    }
    for (std::int64_t row = 0; row < rows; row += 2)
#pragma GCC ivdep
        for (std::int64_t i = 0; i < tileColumns; ++i) {
            const auto low = static_cast<std::uint32_t>(nearest(x[row * step + i] * factors[i])),
                       high = static_cast<std::uint32_t>(nearest(x[(row + 1) * step + i] * factors[i]));
            to[row / 2 * tileColumns + i] = (low & 0xFFFF) | high << 16;
        }
}

/// Converts the integer products of keys and queries to scores. `chunkPeaks` is updated: the greatest score
/// of each query in this chunk.
LAVENA_VECTORIZED void toScores(const std::int32_t* products, const float* keyScales,
                                const float* queryScales, std::int64_t rows, float (*scores)[tileColumns],
                                float* chunkPeaks) {
    for (std::int64_t row = 0; row < rows; ++row) {
        const float scale = keyScales[row];
#pragma GCC ivdep
        for (std::int64_t i = 0; i < tileColumns; ++i) {
            const float score =
                static_cast<float>(products[row * tileColumns + i]) * (queryScales[i] * scale);
            scores[row][i] = score;
            chunkPeaks[i] = chunkPeaks[i] < score ? score : chunkPeaks[i];
        }
    }
}

/// Returns 2^x · maxExponential, rounded to an integer, for x from -30 to 0. x is split into an integer,
/// which becomes the exponent, and a rest, for which a polynomial is computed.
inline std::uint32_t powerOf2(float x) {
    constexpr float magic = 12582912; // adding it leaves the integer in the low bits, as in `nearest`
    const float bounded = x < -30 ? -30 : x, shifted = bounded + magic, rest = bounded - (shifted - magic);
    float power = maxExponential * 9.6181291e-3f;
    power = power * rest + maxExponential * 5.5504109e-2f;
    power = power * rest + maxExponential * 2.4022651e-1f;
    power = power * rest + maxExponential * 6.9314718e-1f;
    power = power * rest + maxExponential;
    const std::uint32_t bits =
        std::bit_cast<std::uint32_t>(power) + (std::bit_cast<std::uint32_t>(shifted) << 23);
    return static_cast<std::uint32_t>(nearest(std::bit_cast<float>(bits)));
}

/// Converts the scores of a chunk to exponentials, relative to the greatest score. Stores those of two
/// keys in each 32 bits.
LAVENA_VECTORIZED void packExponentials(const float (*scores)[tileColumns], const float* chunkPeaks,
                                        std::int64_t keyPairs, std::uint32_t* to) {
    for (std::int64_t pair = 0; pair < keyPairs; ++pair)
#pragma GCC ivdep
        for (std::int64_t i = 0; i < tileColumns; ++i)
            to[pair * tileColumns + i] = (powerOf2(scores[2 * pair][i] - chunkPeaks[i]) & 0xFFFF) |
                                         powerOf2(scores[2 * pair + 1][i] - chunkPeaks[i]) << 16;
}

/// Updates `peaks`, the greatest score of each query in all chunks so far. The sums so far are relative to
/// the old peaks, and the products of the current chunk to its own. `sumFactors` and `chunkFactors` make both
/// relative to the new peaks. 0.69314718 is ln 2, because scores are exponents of 2.
LAVENA_VECTORIZED void updatePeaks(float* peaks, const float* chunkPeaks, float* sumFactors,
                                   float* chunkFactors) {
    for (std::int64_t i = 0; i < tileColumns; ++i) {
        const float newPeak = peaks[i] < chunkPeaks[i] ? chunkPeaks[i] : peaks[i];
        sumFactors[i] = exponential((peaks[i] - newPeak) * 0.69314718f);
        chunkFactors[i] = exponential((chunkPeaks[i] - newPeak) * 0.69314718f);
        peaks[i] = newPeak;
    }
}

/// Adds the products of a chunk to the sums, after multiplying both by their factors.
LAVENA_VECTORIZED void addProducts(const std::int32_t* products, const float* sumFactors,
                                   const float* chunkFactors, std::int64_t rows, float (*sums)[tileColumns]) {
    for (std::int64_t row = 0; row < rows; ++row)
#pragma GCC ivdep
        for (std::int64_t i = 0; i < tileColumns; ++i)
            sums[row][i] = sums[row][i] * sumFactors[i] +
                           static_cast<float>(products[row * tileColumns + i]) * chunkFactors[i];
}

} // namespace

/// The packed keys and values of a head. Each 32 bits hold two 16-bit numbers.
struct IntegerAttention::Packed {
    std::int32_t* keys; ///< one row per key
    /// One column per key. After the last row comes a row of ones: its product with the exponentials is their
    /// sum, by which the softmax divides.
    std::int32_t* values;
    float *keyScales, *valueScales;  ///< one per row
    std::int64_t keyStep, valueStep; ///< from row to row
};

IntegerAttention::IntegerAttention(std::int64_t keyCount, std::int64_t keyWidth, std::int64_t valueWidth,
                                   float scale)
    : functions_(integerFunctions()),
      keyCount_(keyCount),
      keyWidth_(keyWidth),
      valueWidth_(valueWidth),
      chunkCount_((keyCount + chunkSize - 1) / chunkSize),
      scale_(scale * 1.44269504f) {} // log2(e), because `powerOf2` replaces e^x

bool IntegerAttention::isWorthIt(std::int64_t queries, std::int64_t keys, std::int64_t keyWidth) {
    // In smaller attentions, the time for converting the numbers outweighs the faster products.
    constexpr std::int64_t minQueries = 16, minKeys = 64, minKeyWidth = 16;
    const bool canStorePairs = keyWidth % 2 == 0; // of 16-bit numbers, in 32 bits each
    return integerFunctions() && queries >= minQueries && keys >= minKeys && keyWidth >= minKeyWidth &&
           canStorePairs;
}

/// Finds the arrays in packed memory, where they follow each other.
IntegerAttention::Packed IntegerAttention::layoutIn(const void* memory) const {
    Packed packed;
    packed.keyStep = keyWidth_ / 2;
    packed.valueStep = chunkCount_ * chunkSize / 2;
    packed.keys = static_cast<std::int32_t*>(const_cast<void*>(memory));
    packed.values = packed.keys + chunkCount_ * chunkSize * packed.keyStep;
    packed.keyScales = reinterpret_cast<float*>(packed.values + valueRows() * packed.valueStep);
    packed.valueScales = packed.keyScales + chunkCount_ * chunkSize;
    return packed;
}

std::size_t IntegerAttention::packedBytes() const {
    const Packed packed = layoutIn(nullptr); // starts at address 0, so it ends at the address `size`
    const auto size = reinterpret_cast<std::size_t>(packed.valueScales + valueWidth_);
    return (size + 63) / 64 * 64;
}

void IntegerAttention::packKeys(const Matrix& keys, void* memory) const {
    const Packed packed = layoutIn(memory);
    forEachRow(keys, keyCount_, keyWidth_, [&](std::int64_t row, const float* elements) {
        packed.keyScales[row] = toShorts(elements, keyWidth_, maxQueryKeyInteger(keyWidth_),
                                         reinterpret_cast<std::int16_t*>(packed.keys + row * packed.keyStep));
    });
    // Zeros fill up the last chunk.
    const std::int64_t paddedKeys = chunkCount_ * chunkSize;
    std::fill(packed.keys + keyCount_ * packed.keyStep, packed.keys + paddedKeys * packed.keyStep, 0);
    std::fill(packed.keyScales + keyCount_, packed.keyScales + paddedKeys, 0.0f);
}

void IntegerAttention::packValues(const Matrix& values, void* memory) const {
    const Packed packed = layoutIn(memory);
    const auto rowOf = [&](std::int64_t row) {
        return reinterpret_cast<std::int16_t*>(packed.values + row * packed.valueStep);
    };
    // `values` has one column per key, so it has `valueWidth_` rows.
    forEachRow(values, valueWidth_, keyCount_, [&](std::int64_t row, const float* elements) {
        packed.valueScales[row] = toShorts(elements, keyCount_, maxValueInteger, rowOf(row));
    });
    std::fill_n(rowOf(valueWidth_), keyCount_, std::int16_t{1}); // the row of ones, see `Packed`
    for (std::int64_t row = 0; row < valueRows(); ++row)
        std::fill(rowOf(row) + keyCount_, rowOf(row) + chunkCount_ * chunkSize, std::int16_t{0});
}

void IntegerAttention::attend(const void* memory, const Matrix& queries, std::int64_t count,
                              const OutputMatrix& result) const {
    struct Work {
        alignas(64) float scores[chunkSize][tileColumns];
        alignas(64) std::uint32_t exponentials[chunkSize / 2][tileColumns]; // two in each element
        alignas(64) std::int32_t products[tileRows * tileColumns];
    };
    thread_local const auto work = std::make_unique<Work>();
    thread_local ThreadMemory queryMemory, sumMemory;
    const Packed packed = layoutIn(memory);

    // Packs the queries as the columns of a tile. Unused columns repeat the first query. The first half of
    // the memory holds the tile in single precision, and the second half has room for the packed one.
    float* const queryTile = queryMemory.floats(keyWidth_ * tileColumns * 2);
    auto* const packedQueries = reinterpret_cast<std::uint32_t*>(queryTile + keyWidth_ * tileColumns);
    alignas(64) float queryScales[tileColumns];
    for (std::int64_t row = 0; row < keyWidth_; ++row) {
        float* const to = queryTile + row * tileColumns;
        queries.copyRow(row, count, to);
        std::fill(to + count, to + tileColumns, to[0]);
    }
    packColumns(queryTile, tileColumns, keyWidth_, maxQueryKeyInteger(keyWidth_), packedQueries, queryScales);
    for (float& scale : queryScales) scale *= scale_;

    // The products of the packed values with the exponentials. The last row of the packed values has only
    // ones, so the last row of the products holds the sums of the exponentials.
    float(*const sums)[tileColumns] =
        reinterpret_cast<float(*)[tileColumns]>(sumMemory.floats(valueRows() * tileColumns));
    std::fill_n(sums[0], valueRows() * tileColumns, 0.0f);
    // For each query: the greatest score so far and in the current chunk, and two factors. These scale `sums`
    // and the products of the chunk before they are added up, see `updatePeaks`.
    alignas(64) float peaks[tileColumns], chunkPeaks[tileColumns], sumFactors[tileColumns],
        chunkFactors[tileColumns];
    std::fill_n(peaks, tileColumns, -std::numeric_limits<float>::infinity());
    const std::int32_t* rows[tileRows];
    for (std::int64_t first = 0; first < keyCount_; first += chunkSize) {
        const std::int64_t chunkKeys = std::min(chunkSize, keyCount_ - first);
        std::fill_n(chunkPeaks, tileColumns, -std::numeric_limits<float>::infinity());
        for (std::int64_t tile = 0; tile < chunkKeys; tile += tileRows) {
            for (std::int64_t i = 0; i < tileRows; ++i)
                rows[i] = packed.keys + (first + tile + i) * packed.keyStep;
            functions_->multiplyShorts(rows, reinterpret_cast<const std::int32_t*>(packedQueries),
                                       packed.keyStep, work->products);
            toScores(work->products, packed.keyScales + first + tile, queryScales,
                     std::min(tileRows, chunkKeys - tile), work->scores + tile, chunkPeaks);
        }
        // The exponentials of two keys are packed together. If the number of keys is odd, the missing key
        // gets the greatest scores. They don't affect the result, because `packed.values` holds zeros there.
        const std::int64_t keyPairs = (chunkKeys + 1) / 2, firstPair = first / 2;
        if (chunkKeys % 2 == 1) std::copy_n(chunkPeaks, tileColumns, work->scores[chunkKeys]);
        packExponentials(work->scores, chunkPeaks, keyPairs, work->exponentials[0]);
        updatePeaks(peaks, chunkPeaks, sumFactors, chunkFactors);
        for (std::int64_t tile = 0; tile < valueRows(); tile += tileRows) {
            for (std::int64_t i = 0; i < tileRows; ++i) // repeats the row of ones to fill the last tile
                rows[i] = packed.values + std::min(tile + i, valueWidth_) * packed.valueStep + firstPair;
            functions_->multiplyShorts(rows, reinterpret_cast<const std::int32_t*>(work->exponentials),
                                       keyPairs, work->products);
            addProducts(work->products, sumFactors, chunkFactors, std::min(tileRows, valueRows() - tile),
                        sums + tile);
        }
    }
    const float* const exponentialSums = sums[valueWidth_]; // from the row of ones after the values
    for (std::int64_t row = 0; row < valueWidth_; ++row)
        for (std::int64_t i = 0; i < count; ++i)
            result.elements[row * result.rowStep + i * result.columnStep] =
                sums[row][i] * packed.valueScales[row] / exponentialSums[i];
}

} // namespace platform::network
