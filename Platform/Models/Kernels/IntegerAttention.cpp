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

constexpr std::int64_t tileRows = IntegerFunctions::tileRows, width = IntegerFunctions::tileColumns;

/// The number of keys that are processed at a time. Their scores stay in the cache. The exponentials of the
/// scores are called shares here, and each chunk has its own scale for them. With a common scale, a single
/// dominant key would round many small shares to 0.
constexpr std::int64_t chunk = 21 * tileRows;
/// The largest integers for shares and values. The sum of a chunk's products must fit 32 bits. Shares get
/// most of these bits, because the rounding errors of many values cancel out.
constexpr float greatestShare = 32767, greatestValue = 519;
static_assert(static_cast<std::int64_t>(greatestShare) * static_cast<std::int64_t>(greatestValue) * chunk <
              std::numeric_limits<std::int32_t>::max());

/// The largest integer whose square can be added up `depth` times in 32 bits.
float greatestInteger(std::int64_t depth) {
    return std::min(32767.0f, std::floor(std::sqrt(2147483647.0f / static_cast<float>(depth))) - 1);
}

/// Converts a row to integers and returns their scale.
LAVENA_VECTORIZED float toShorts(const float* x, std::int64_t count, float greatest, std::int16_t* to) {
    const float peak = greatestMagnitude(x, count);
    const bool isInRange = peak > 1e-32f && peak < std::numeric_limits<float>::infinity();
    const float factor = isInRange ? greatest / peak : 0;
#pragma GCC ivdep
    for (std::int64_t i = 0; i < count; ++i) to[i] = static_cast<std::int16_t>(nearest(x[i] * factor));
    return peak / greatest;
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

/// Converts 64 columns to 16-bit integers and stores two rows in each 32 bits. `greatest` is the largest
/// integer to use.
LAVENA_VECTORIZED void packColumns(const float* x, std::int64_t step, std::int64_t rows, float greatest,
                                   std::uint32_t* to, float* scales) {
    float peak[width] = {}, factors[width];
    for (std::int64_t row = 0; row < rows; ++row)
        for (std::int64_t i = 0; i < width; ++i) {
            const float size = std::fabs(x[row * step + i]);
            peak[i] = peak[i] < size ? size : peak[i];
        }
    for (std::int64_t i = 0; i < width; ++i) {
        factors[i] = peak[i] > 1e-32f ? greatest / peak[i] : 0;
        scales[i] = peak[i] / greatest;
    }
    for (std::int64_t row = 0; row < rows; row += 2)
#pragma GCC ivdep
        for (std::int64_t i = 0; i < width; ++i) {
            const auto low = static_cast<std::uint32_t>(nearest(x[row * step + i] * factors[i])),
                       high = static_cast<std::uint32_t>(nearest(x[(row + 1) * step + i] * factors[i]));
            to[row / 2 * width + i] = (low & 0xFFFF) | high << 16;
        }
}

/// Converts the integer products of keys and queries to scores, and updates the greatest score of each query.
LAVENA_VECTORIZED void addScores(const std::int32_t* products, const float* keyScales,
                                 const float* queryScales, std::int64_t rows, float (*scores)[width],
                                 float* peak) {
    for (std::int64_t row = 0; row < rows; ++row) {
        const float scale = keyScales[row];
#pragma GCC ivdep
        for (std::int64_t i = 0; i < width; ++i) {
            const float score = static_cast<float>(products[row * width + i]) * (queryScales[i] * scale);
            scores[row][i] = score;
            peak[i] = peak[i] < score ? score : peak[i];
        }
    }
}

/// Returns 2^x · greatestShare, rounded to an integer, for x from -30 to 0. x is split into an integer, which
/// becomes the exponent, and a rest, for which a polynomial is computed.
inline std::uint32_t share(float x) {
    constexpr float magic = 12582912; // adding it leaves the integer in the low bits, as in `nearest`
    const float bounded = x < -30 ? -30 : x, shifted = bounded + magic, rest = bounded - (shifted - magic);
    float power = greatestShare * 9.6181291e-3f;
    power = power * rest + greatestShare * 5.5504109e-2f;
    power = power * rest + greatestShare * 2.4022651e-1f;
    power = power * rest + greatestShare * 6.9314718e-1f;
    power = power * rest + greatestShare;
    const std::uint32_t bits =
        std::bit_cast<std::uint32_t>(power) + (std::bit_cast<std::uint32_t>(shifted) << 23);
    return static_cast<std::uint32_t>(nearest(std::bit_cast<float>(bits)));
}

LAVENA_VECTORIZED void packShares(const float (*scores)[width], const float* peak, std::int64_t steps,
                                  std::uint32_t* to) {
    for (std::int64_t step = 0; step < steps; ++step)
#pragma GCC ivdep
        for (std::int64_t i = 0; i < width; ++i)
            to[step * width + i] = (share(scores[2 * step][i] - peak[i]) & 0xFFFF) |
                                   share(scores[2 * step + 1][i] - peak[i]) << 16;
}

/// Updates the greatest scores so far with those of a chunk. All sums are relative to the greatest score. So
/// `before` receives the factor for the sums so far, and `now` the factor for those of the chunk. 0.69314718
/// is ln 2, because scores are exponents of 2.
LAVENA_VECTORIZED void weigh(float* greatest, const float* peak, float* before, float* now) {
    for (std::int64_t i = 0; i < width; ++i) {
        const float all = greatest[i] < peak[i] ? peak[i] : greatest[i];
        before[i] = exponential((greatest[i] - all) * 0.69314718f);
        now[i] = exponential((peak[i] - all) * 0.69314718f);
        greatest[i] = all;
    }
}

/// Adds the products of a chunk to the sums: sums = before · sums + now · products.
LAVENA_VECTORIZED void addValues(const std::int32_t* products, const float* before, const float* now,
                                 std::int64_t rows, float (*sums)[width]) {
    for (std::int64_t row = 0; row < rows; ++row)
#pragma GCC ivdep
        for (std::int64_t i = 0; i < width; ++i)
            sums[row][i] = sums[row][i] * before[i] + static_cast<float>(products[row * width + i]) * now[i];
}

} // namespace

/// Keys and values row by row, with two numbers in each 32 bits. After the values comes a row of ones, whose
/// product with the shares is their sum.
struct IntegerAttention::Packed {
    std::int32_t *keys, *values;
    float *keyScales, *valueScales;
    std::int64_t keyStep, valueStep;
};

IntegerAttention::IntegerAttention(std::int64_t keys, std::int64_t depth, std::int64_t width, float scale)
    : unit_(integerFunctions()),
      keys_(keys),
      depth_(depth),
      width_(width),
      chunks_((keys + chunk - 1) / chunk),
      scale_(scale * 1.44269504f) {} // log2(e), because `share` computes powers of 2

bool IntegerAttention::isWorthIt(std::int64_t queries, std::int64_t keys, std::int64_t depth) {
    return integerFunctions() && queries >= 16 && keys >= 64 && depth >= 16 && depth % 2 == 0;
}

/// Finds the arrays in packed memory, where they follow each other.
IntegerAttention::Packed IntegerAttention::layoutIn(const void* memory) const {
    Packed packed;
    packed.keyStep = depth_ / 2;
    packed.valueStep = chunks_ * chunk / 2;
    packed.keys = static_cast<std::int32_t*>(const_cast<void*>(memory));
    packed.values = packed.keys + chunks_ * chunk * packed.keyStep;
    packed.keyScales = reinterpret_cast<float*>(packed.values + (width_ + 1) * packed.valueStep);
    packed.valueScales = packed.keyScales + chunks_ * chunk;
    return packed;
}

std::size_t IntegerAttention::packedBytes() const {
    const Packed packed = layoutIn(nullptr);
    return (reinterpret_cast<std::size_t>(packed.valueScales + width_) + 63) / 64 * 64;
}

void IntegerAttention::packKeys(const Matrix& keys, void* memory) const {
    const Packed packed = layoutIn(memory);
    forEachRow(keys, keys_, depth_, [&](std::int64_t row, const float* elements) {
        packed.keyScales[row] = toShorts(elements, depth_, greatestInteger(depth_),
                                         reinterpret_cast<std::int16_t*>(packed.keys + row * packed.keyStep));
    });
    // Zeros fill up the last chunk.
    std::fill(packed.keys + keys_ * packed.keyStep, packed.keys + chunks_ * chunk * packed.keyStep, 0);
    std::fill(packed.keyScales + keys_, packed.keyScales + chunks_ * chunk, 0.0f);
}

void IntegerAttention::packValues(const Matrix& values, void* memory) const {
    const Packed packed = layoutIn(memory);
    const auto rowOf = [&](std::int64_t row) {
        return reinterpret_cast<std::int16_t*>(packed.values + row * packed.valueStep);
    };
    forEachRow(values, width_, keys_, [&](std::int64_t row, const float* elements) {
        packed.valueScales[row] = toShorts(elements, keys_, greatestValue, rowOf(row));
    });
    std::fill_n(rowOf(width_), keys_, std::int16_t{1});
    for (std::int64_t row = 0; row <= width_; ++row)
        std::fill(rowOf(row) + keys_, rowOf(row) + chunks_ * chunk, std::int16_t{0});
}

void IntegerAttention::attend(const void* memory, const Matrix& queries, std::int64_t count,
                              const OutputMatrix& result) const {
    struct Work {
        alignas(64) float scores[chunk][width];
        alignas(64) std::uint32_t shares[chunk / 2][width];
        alignas(64) std::int32_t products[tileRows * width];
    };
    thread_local const auto work = std::make_unique<Work>();
    thread_local ThreadMemory queryMemory, sumMemory;
    const Packed packed = layoutIn(memory);

    // Packs the queries as the columns of a tile. Unused columns repeat the first query.
    float* const transposed = queryMemory.floats(depth_ * width * 2);
    auto* const packedQueries = reinterpret_cast<std::uint32_t*>(transposed + depth_ * width);
    alignas(64) float queryScales[width];
    for (std::int64_t row = 0; row < depth_; ++row) {
        float* const to = transposed + row * width;
        queries.copyRow(row, count, to);
        std::fill(to + count, to + width, to[0]);
    }
    packColumns(transposed, width, depth_, greatestInteger(depth_), packedQueries, queryScales);
    for (float& scale : queryScales) scale *= scale_;

    float(*const sums)[width] = reinterpret_cast<float(*)[width]>(sumMemory.floats((width_ + 1) * width));
    std::fill_n(sums[0], (width_ + 1) * width, 0.0f);
    alignas(64) float greatest[width], peak[width], before[width], now[width];
    std::fill_n(greatest, width, -std::numeric_limits<float>::infinity());
    const std::int32_t* rows[tileRows];
    for (std::int64_t first = 0; first < keys_; first += chunk) {
        const std::int64_t groupSize = std::min(chunk, keys_ - first);
        std::fill_n(peak, width, -std::numeric_limits<float>::infinity());
        for (std::int64_t tile = 0; tile < groupSize; tile += tileRows) {
            for (std::int64_t i = 0; i < tileRows; ++i)
                rows[i] = packed.keys + (first + tile + i) * packed.keyStep;
            unit_->multiplyShorts(rows, reinterpret_cast<const std::int32_t*>(packedQueries), packed.keyStep,
                                  work->products);
            addScores(work->products, packed.keyScales + first + tile, queryScales,
                      std::min(tileRows, groupSize - tile), work->scores + tile, peak);
        }
        if (groupSize % 2 == 1)
            std::copy_n(peak, width, work->scores[groupSize]); // padding, whose value is 0
        packShares(work->scores, peak, (groupSize + 1) / 2, work->shares[0]);
        weigh(greatest, peak, before, now);
        for (std::int64_t tile = 0; tile <= width_; tile += tileRows) {
            for (std::int64_t i = 0; i < tileRows; ++i)
                rows[i] = packed.values + std::min(tile + i, width_) * packed.valueStep + first / 2;
            unit_->multiplyShorts(rows, reinterpret_cast<const std::int32_t*>(work->shares),
                                  (groupSize + 1) / 2, work->products);
            addValues(work->products, before, now, std::min(tileRows, width_ + 1 - tile), sums + tile);
        }
    }
    // Completes the softmax: divides by the sum of the shares, which is in the last row.
    for (std::int64_t row = 0; row < width_; ++row)
        for (std::int64_t i = 0; i < count; ++i)
            result.elements[row * result.rowStep + i * result.columnStep] =
                sums[row][i] * packed.valueScales[row] / sums[width_][i];
}

} // namespace platform::network
