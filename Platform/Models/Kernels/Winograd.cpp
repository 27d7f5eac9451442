#include "Platform/Models/Kernels/Winograd.h"

#include "Platform/Models/Kernels/Parallel.h"

#include <algorithm>
#include <array>

namespace platform::network {
namespace {

// A tile is 4 × 4 results, which are computed from a patch of 6 × 6 input elements. The transformed weights
// for a pair of channels are a patch, too, and the two patches are multiplied element by element.
constexpr std::int64_t tileSize = Winograd::tileSize, patchSize = tileSize + 2;
constexpr std::int64_t patchElements = patchSize * patchSize;
// The numbers of tiles and channels that are processed at a time. The sums of their products fit into the
// registers, and their patches into the cache.
constexpr std::int64_t tileBlockSize = 48, channelBlockSize = 8;

/// Six lines of adjacent patches, or four lines of adjacent tiles.
using Lines = std::array<std::array<float, tileSize*(tileBlockSize + 1)>, patchSize>;

std::int64_t divideRoundingUp(std::int64_t count, std::int64_t size) { return (count + size - 1) / size; }

/// Transforms six inputs in a row into six factors, by which the transformed weights are multiplied.
[[gnu::always_inline]] inline std::array<float, 6> combineInputs(float a, float b, float c, float d, float e,
                                                                 float f) {
    const float even = e - 4 * c, odd = d - 4 * b, farEven = e - c, farOdd = 2 * (d - b);
    return {4 * a - 5 * c + e, even + odd, even - odd, farEven + farOdd, farEven - farOdd, 4 * b - 5 * d + f};
}

/// Transforms the sums of six such products into four results in a row.
[[gnu::always_inline]] inline std::array<float, 4> combineProducts(float a, float b, float c, float d,
                                                                   float e, float f) {
    const float sum = b + c, difference = b - c, farSum = d + e, farDifference = d - e;
    return {a + sum + farSum, difference + 2 * farDifference, sum + 4 * farSum,
            difference + 8 * farDifference + f};
}

/// Transforms adjacent patches, given as six lines of input, into 36 numbers each, which are `step` apart.
LAVENA_VECTORIZED void transformPatches(Lines& lines, std::int64_t patches, float* to, std::int64_t step) {
#pragma GCC ivdep
    for (std::int64_t i = 0; i < tileSize * (patches + 1); ++i) {
        const auto column =
            combineInputs(lines[0][i], lines[1][i], lines[2][i], lines[3][i], lines[4][i], lines[5][i]);
        for (std::size_t row = 0; row < 6; ++row) lines[row][i] = column[row];
    }
    for (const auto& line : lines) {
        // In each line, a patch has the four elements of its own tile and the first two of the next one.
        float columns[tileSize][tileBlockSize + 1]; // of the tiles
        for (std::int64_t i = 0; i <= patches; ++i)
            for (std::int64_t place = 0; place < tileSize; ++place)
                columns[place][i] = line[tileSize * i + place];
#pragma GCC ivdep
        for (std::int64_t i = 0; i < patches; ++i) {
            const auto row = combineInputs(columns[0][i], columns[1][i], columns[2][i], columns[3][i],
                                           columns[0][i + 1], columns[1][i + 1]);
            for (std::int64_t place = 0; place < patchSize; ++place) to[place * step + i] = row[place];
        }
        to += patchSize * step;
    }
}

/// The counterpart of `transformPatches`: transforms 36 sums of products per tile into four lines of results.
LAVENA_VECTORIZED void transformSums(const float* sums, std::int64_t step, std::int64_t tiles, Lines& lines) {
    float combined[tileSize][patchSize][tileBlockSize]; // after the columns have been transformed
    for (std::int64_t place = 0; place < patchSize; ++place) {
        const float* const from = sums + place * step;
#pragma GCC ivdep
        for (std::int64_t i = 0; i < tiles; ++i) {
            const auto column =
                combineProducts(from[i], from[6 * step + i], from[12 * step + i], from[18 * step + i],
                                from[24 * step + i], from[30 * step + i]);
            for (std::int64_t row = 0; row < tileSize; ++row) combined[row][place][i] = column[row];
        }
    }
    for (std::int64_t row = 0; row < tileSize; ++row) {
        const auto& sum = combined[row];
        float* const line = lines[row].data();
#pragma GCC ivdep
        for (std::int64_t i = 0; i < tiles; ++i) {
            const auto results =
                combineProducts(sum[0][i], sum[1][i], sum[2][i], sum[3][i], sum[4][i], sum[5][i]);
            for (std::int64_t place = 0; place < tileSize; ++place)
                line[tileSize * i + place] = results[place];
        }
    }
}

/// These hold 4, 8 or 16 numbers in one register.
struct Lanes4 {
    typedef float Vector __attribute__((vector_size(16), may_alias));
};
struct Lanes8 {
    typedef float Vector __attribute__((vector_size(32), may_alias));
};
struct Lanes16 {
    typedef float Vector __attribute__((vector_size(64), may_alias));
};

/// sums[channel][tile] = Σ weights[i][channel] · patches[i][tile], where i is the input channel. `rows`
/// output channels are processed at a time, with their sums in registers.
template<typename Lanes, int rows>
[[gnu::always_inline]] inline void sumProducts(const float* weights, const float* patches, std::int64_t depth,
                                               float* sums) {
    using Vector = typename Lanes::Vector;
    constexpr int lanes = sizeof(Vector) / sizeof(float);
    for (int column = 0; column < tileBlockSize; column += 3 * lanes)
        for (int row = 0; row < channelBlockSize; row += rows) {
            Vector partialSums[rows][3] = {};
            for (std::int64_t i = 0; i < depth; ++i) {
                const auto* const from =
                    reinterpret_cast<const Vector*>(patches + i * tileBlockSize + column);
                const Vector a = from[0], b = from[1], c = from[2];
#pragma GCC unroll 8
                for (int j = 0; j < rows; ++j) {
                    const float weight = weights[i * channelBlockSize + row + j];
                    partialSums[j][0] += a * weight;
                    partialSums[j][1] += b * weight;
                    partialSums[j][2] += c * weight;
                }
            }
#pragma GCC unroll 8
            for (int j = 0; j < rows; ++j) {
                auto* const to = reinterpret_cast<Vector*>(sums + (row + j) * tileBlockSize + column);
                to[0] = partialSums[j][0];
                to[1] = partialSums[j][1];
                to[2] = partialSums[j][2];
            }
        }
}

using SumProducts = void (*)(const float* weights, const float* patches, std::int64_t depth, float* sums);

__attribute__((target("avx512f"))) void sumProducts512(const float* weights, const float* patches,
                                                       std::int64_t depth, float* sums) {
    sumProducts<Lanes16, /*rows=*/8>(weights, patches, depth, sums);
}
__attribute__((target("avx2,fma"))) void sumProducts256(const float* weights, const float* patches,
                                                        std::int64_t depth, float* sums) {
    sumProducts<Lanes8, /*rows=*/4>(weights, patches, depth, sums);
}
void sumProducts128(const float* weights, const float* patches, std::int64_t depth, float* sums) {
    sumProducts<Lanes4, /*rows=*/4>(weights, patches, depth, sums);
}

SumProducts fastestSumProducts() {
    if (__builtin_cpu_supports("avx512f")) return sumProducts512;
    if (__builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma")) return sumProducts256;
    return sumProducts128;
}

/// The tiles of a block that are next to each other in one row of tiles.
struct TileStrip {
    std::int64_t row, column; ///< position of the first tile, in tiles
    std::int64_t indexInTileBlock;
    std::int64_t count;
};

/// Calls visit(strip) for each `TileStrip` in the block from tile `first` to `last`. Tiles are numbered row
/// by row.
template<typename Visit>
void forEachStrip(std::int64_t first, std::int64_t last, std::int64_t tilesPerRow, const Visit& visit) {
    for (std::int64_t tile = first; tile < last;) {
        const std::int64_t column = tile % tilesPerRow, count = std::min(tilesPerRow - column, last - tile);
        visit(TileStrip{
            .row = tile / tilesPerRow, .column = column, .indexInTileBlock = tile - first, .count = count});
        tile += count;
    }
}

} // namespace

std::int64_t Winograd::tileBlockCount() const { return divideRoundingUp(tileCount(), tileBlockSize); }
std::int64_t Winograd::channelBlockCount() const {
    return divideRoundingUp(outputChannels, channelBlockSize);
}

/// Returns the number of shares into which the output channels are divided. The input is transformed again
/// for every share, so there are only as many as it takes to keep the cores busy.
std::int64_t Winograd::channelShareCount() const {
    constexpr std::int64_t minBlocksPerShare = 4;
    const std::int64_t maxShares = std::max<std::int64_t>(channelBlockCount() / minBlocksPerShare, 1);
    return std::clamp<std::int64_t>(divideRoundingUp(coresInUse(), tileBlockCount()), 1, maxShares);
}

bool Winograd::isWorthIt() const {
    constexpr std::int64_t minChannels = 16; // fewer are not worth the transformations
    // Even a block with few tiles takes as long as a full one, so at least half of one must be used.
    const bool hasEnoughTiles = tileCount() >= tileBlockSize / 2;
    return inputChannels >= minChannels && outputChannels >= minChannels && hasEnoughTiles;
}

std::vector<float> Winograd::transformed(const float* weights) const {
    // Winograd's matrix for the weights.
    constexpr double factors[patchSize][3] = {{1. / 4, 0, 0},
                                              {-1. / 6, -1. / 6, -1. / 6},
                                              {-1. / 6, 1. / 6, -1. / 6},
                                              {1. / 24, 1. / 12, 1. / 6},
                                              {1. / 24, -1. / 12, 1. / 6},
                                              {0, 0, 1}};
    // The order is [block of output channels][patch element][input channel][output channel in the block].
    std::vector<float> result(
        std::size_t(channelBlockCount() * patchElements * inputChannels * channelBlockSize));
    for (std::int64_t output = 0; output < outputChannels; ++output)
        for (std::int64_t input = 0; input < inputChannels; ++input, weights += 9)
            for (std::int64_t element = 0; element < patchElements; ++element) {
                // The transformation is applied to the columns and to the rows of the 3 × 3 weights.
                const auto &down = factors[element / patchSize], &across = factors[element % patchSize];
                double sum = 0;
                for (int i = 0; i < 9; ++i) sum += down[i / 3] * across[i % 3] * weights[i];
                const std::int64_t block = output / channelBlockSize,
                                   row = (block * patchElements + element) * inputChannels + input;
                result[std::size_t(row * channelBlockSize + output % channelBlockSize)] = float(sum);
            }
    return result;
}

void Winograd::convolve(std::int64_t part, const float* x, const float* transformedWeights,
                        const BiasAndActivation& finish, float* result) const {
    static const SumProducts sumProducts = fastestSumProducts();
    // A part is a block of tiles, for one share of the output channels. The block consists of strips: tiles
    // that are next to each other.
    const std::int64_t channelShare = part / tileBlockCount(), channelShares = channelShareCount();
    const std::int64_t first = part % tileBlockCount() * tileBlockSize,
                       last = std::min(first + tileBlockSize, tileCount());
    // The transformed patches have the order [patch element][input channel][tile], and the sums of their
    // products have the order [patch element][output channel][tile].
    const std::int64_t patchStep = inputChannels * tileBlockSize, sumStep = channelBlockSize * tileBlockSize;
    thread_local ThreadMemory memory;
    float* const patches = memory.floats(patchElements * (patchStep + sumStep));
    float* const sums = patches + patchElements * patchStep;
    Lines lines{}; // those of one strip: first its inputs, and later its results

    // Collects the patches of each input channel, with zeros for the padding, and transforms them.
    for (std::int64_t channel = 0; channel < inputChannels; ++channel)
        forEachStrip(first, last, tilesPerRow(), [&](const TileStrip& strip) {
            // Patches are larger than tiles, so the last one reaches into the tile after the strip.
            const std::int64_t left = tileSize * strip.column - padLeft,
                               length = tileSize * (strip.count + 1);
            // Where the inputs are in a line that isn't only padding.
            const std::int64_t begin = std::clamp<std::int64_t>(-left, 0, length),
                               end = std::clamp(inputWidth - left, begin, length);
            for (std::int64_t i = 0; i < patchSize; ++i) {
                const std::int64_t y = tileSize * strip.row - padTop + i;
                float* const line = lines[std::size_t(i)].data();
                if (y < 0 || y >= inputHeight) {
                    std::fill_n(line, length, 0.0f);
                    continue;
                }
                std::fill_n(line, begin, 0.0f);
                std::copy_n(x + (channel * inputHeight + y) * inputWidth + left + begin, end - begin,
                            line + begin);
                std::fill(line + end, line + length, 0.0f);
            }
            transformPatches(lines, strip.count, patches + channel * tileBlockSize + strip.indexInTileBlock,
                             patchStep);
        });

    // Multiplies the patches by the weights, for a block of output channels at a time. Then transforms the
    // sums into results.
    const std::int64_t firstBlock = channelBlockCount() * channelShare / channelShares,
                       endBlock = channelBlockCount() * (channelShare + 1) / channelShares;
    const std::int64_t weightStep = inputChannels * channelBlockSize;
    for (std::int64_t block = firstBlock; block < endBlock; ++block) {
        for (std::int64_t element = 0; element < patchElements; ++element)
            sumProducts(transformedWeights + (block * patchElements + element) * weightStep,
                        patches + element * patchStep, inputChannels, sums + element * sumStep);
        const std::int64_t firstChannel = block * channelBlockSize,
                           channels = std::min(channelBlockSize, outputChannels - firstChannel),
                           size = outputHeight * outputWidth; // of one channel
        forEachStrip(first, last, tilesPerRow(), [&](const TileStrip& strip) {
            const std::int64_t left = tileSize * strip.column, top = tileSize * strip.row;
            // The results beyond the right and lower edges are dropped.
            const std::int64_t length = std::min(tileSize * strip.count, outputWidth - left),
                               height = std::min(tileSize, outputHeight - top),
                               start = firstChannel * size + top * outputWidth + left;
            for (std::int64_t channel = 0; channel < channels; ++channel) {
                transformSums(sums + channel * tileBlockSize + strip.indexInTileBlock, sumStep, strip.count,
                              lines);
                for (std::int64_t i = 0; i < height; ++i)
                    std::copy_n(lines[std::size_t(i)].data(), length,
                                result + start + channel * size + i * outputWidth);
            }
            for (std::int64_t i = 0; i < height; ++i) {
                const std::int64_t lineStart = start + i * outputWidth;
                finishProduct({.rowBias = finish.rowBias ? finish.rowBias + firstChannel : nullptr,
                               .activation = finish.activation,
                               .addend = finish.addend ? finish.addend + lineStart : nullptr},
                              result + lineStart, channels, length, size);
            }
        });
    }
}

} // namespace platform::network
