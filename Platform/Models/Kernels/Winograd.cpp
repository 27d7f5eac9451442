#include "Platform/Models/Kernels/Winograd.h"

#include "Platform/Models/Kernels/Parallel.h"

#include <algorithm>
#include <array>

namespace platform::network {
namespace {

// A tile is 4 × 4 results, which are computed from a patch of 6 × 6 input elements.
constexpr std::int64_t tileSize = 4, patchSize = 6, products = patchSize * patchSize;
// The numbers of tiles and channels that are processed at a time. The sums of their products fit into the
// registers, and their patches into the cache.
constexpr std::int64_t tileBlock = 48, channelBlock = 8;

/// Six lines of adjacent patches, or four lines of adjacent tiles.
using Lines = std::array<std::array<float, tileSize*(tileBlock + 1)>, patchSize>;

/// The number of blocks of `size` that hold `count` elements.
std::int64_t blocksOf(std::int64_t size, std::int64_t count) { return (count + size - 1) / size; }

/// Transforms six inputs in a row into six factors. The transformed weights are multiplied by these.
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
        float at[tileSize][tileBlock + 1];
        for (std::int64_t i = 0; i <= patches; ++i)
            for (std::int64_t place = 0; place < tileSize; ++place) at[place][i] = line[tileSize * i + place];
#pragma GCC ivdep
        for (std::int64_t i = 0; i < patches; ++i) {
            const auto row =
                combineInputs(at[0][i], at[1][i], at[2][i], at[3][i], at[0][i + 1], at[1][i + 1]);
            for (std::int64_t place = 0; place < patchSize; ++place) to[place * step + i] = row[place];
        }
        to += patchSize * step;
    }
}

/// The counterpart of `transformPatches`: transforms 36 sums of products per tile into four lines of results.
LAVENA_VECTORIZED void transformSums(const float* sums, std::int64_t step, std::int64_t tiles, Lines& lines) {
    float columns[tileSize][patchSize][tileBlock];
    for (std::int64_t place = 0; place < patchSize; ++place) {
        const float* const from = sums + place * step;
#pragma GCC ivdep
        for (std::int64_t i = 0; i < tiles; ++i) {
            const auto column =
                combineProducts(from[i], from[6 * step + i], from[12 * step + i], from[18 * step + i],
                                from[24 * step + i], from[30 * step + i]);
            for (std::int64_t row = 0; row < tileSize; ++row) columns[row][place][i] = column[row];
        }
    }
    for (std::int64_t row = 0; row < tileSize; ++row) {
        const auto& at = columns[row];
        float* const line = lines[row].data();
#pragma GCC ivdep
        for (std::int64_t i = 0; i < tiles; ++i) {
            const auto results = combineProducts(at[0][i], at[1][i], at[2][i], at[3][i], at[4][i], at[5][i]);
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

/// sums[channel][tile] = Σ weights[i][channel] · patches[i][tile], with the sums in registers.
template<typename Lanes, int rows>
[[gnu::always_inline]] inline void sumProducts(const float* weights, const float* patches, std::int64_t depth,
                                               float* sums) {
    using Vector = typename Lanes::Vector;
    constexpr int lanes = sizeof(Vector) / sizeof(float);
    for (int column = 0; column < tileBlock; column += 3 * lanes)
        for (int row = 0; row < channelBlock; row += rows) {
            Vector all[rows][3] = {};
            for (std::int64_t i = 0; i < depth; ++i) {
                const auto* const from = reinterpret_cast<const Vector*>(patches + i * tileBlock + column);
                const Vector a = from[0], b = from[1], c = from[2];
#pragma GCC unroll 8
                for (int j = 0; j < rows; ++j) {
                    const float weight = weights[i * channelBlock + row + j];
                    all[j][0] += a * weight;
                    all[j][1] += b * weight;
                    all[j][2] += c * weight;
                }
            }
#pragma GCC unroll 8
            for (int j = 0; j < rows; ++j) {
                auto* const to = reinterpret_cast<Vector*>(sums + (row + j) * tileBlock + column);
                to[0] = all[j][0];
                to[1] = all[j][1];
                to[2] = all[j][2];
            }
        }
}

using SumProducts = void (*)(const float* weights, const float* patches, std::int64_t depth, float* sums);

__attribute__((target("avx512f"))) void sumProducts512(const float* weights, const float* patches,
                                                       std::int64_t depth, float* sums) {
    sumProducts<Lanes16, 8>(weights, patches, depth, sums);
}
__attribute__((target("avx2,fma"))) void sumProducts256(const float* weights, const float* patches,
                                                        std::int64_t depth, float* sums) {
    sumProducts<Lanes8, 4>(weights, patches, depth, sums);
}
void sumProducts128(const float* weights, const float* patches, std::int64_t depth, float* sums) {
    sumProducts<Lanes4, 4>(weights, patches, depth, sums);
}

SumProducts fastestSumProducts() {
    if (__builtin_cpu_supports("avx512f")) return sumProducts512;
    if (__builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma")) return sumProducts256;
    return sumProducts128;
}

/// Tiles are numbered line by line. Calls visit(line, column, index in the block, count) for each run of
/// adjacent tiles in a block.
template<typename Visit>
void visitRuns(std::int64_t first, std::int64_t last, std::int64_t rowLength, const Visit& visit) {
    for (std::int64_t tile = first; tile < last;) {
        const std::int64_t column = tile % rowLength, count = std::min(rowLength - column, last - tile);
        visit(tile / rowLength, column, tile - first, count);
        tile += count;
    }
}

} // namespace

std::int64_t Winograd::tileBlocks() const { return blocksOf(tileBlock, tiles()); }
std::int64_t Winograd::channelBlocks() const { return blocksOf(channelBlock, outputChannels); }

/// Returns the number of groups into which the output channels are divided. Every group transforms the input
/// again, so there are only as many as it takes to keep the cores busy.
std::int64_t Winograd::channelGroups() const {
    constexpr std::int64_t leastBlocks = 4;
    return std::clamp<std::int64_t>(blocksOf(tileBlocks(), coresInUse()), 1,
                                    std::max<std::int64_t>(channelBlocks() / leastBlocks, 1));
}

bool Winograd::isWorthIt() const {
    return inputChannels >= 16 && outputChannels >= 16 && tiles() >= tileBlock / 2;
}

std::vector<float> Winograd::transformed(const float* weights) const {
    // Winograd's matrix for the weights.
    constexpr double factors[patchSize][3] = {{1. / 4, 0, 0},
                                              {-1. / 6, -1. / 6, -1. / 6},
                                              {-1. / 6, 1. / 6, -1. / 6},
                                              {1. / 24, 1. / 12, 1. / 6},
                                              {1. / 24, -1. / 12, 1. / 6},
                                              {0, 0, 1}};
    std::vector<float> result(std::size_t(channelBlocks() * products * inputChannels * channelBlock));
    for (std::int64_t output = 0; output < outputChannels; ++output)
        for (std::int64_t input = 0; input < inputChannels; ++input, weights += 9)
            for (std::int64_t product = 0; product < products; ++product) {
                // The transformation is applied to the columns and to the rows of the 3 × 3 weights.
                const auto &down = factors[product / patchSize], &across = factors[product % patchSize];
                double sum = 0;
                for (int i = 0; i < 9; ++i) sum += down[i / 3] * across[i % 3] * weights[i];
                const std::int64_t row = (output / channelBlock * products + product) * inputChannels + input;
                result[std::size_t(row * channelBlock + output % channelBlock)] = float(sum);
            }
    return result;
}

void Winograd::convolve(std::int64_t part, const float* x, const float* transformedWeights,
                        const Finish& finish, float* result) const {
    static const SumProducts sumProducts = fastestSumProducts();
    const std::int64_t group = part / tileBlocks(), groups = channelGroups();
    const std::int64_t first = part % tileBlocks() * tileBlock, last = std::min(first + tileBlock, tiles());
    const std::int64_t patchStep = inputChannels * tileBlock, sumStep = channelBlock * tileBlock;
    thread_local ThreadMemory memory;
    float* const patches = memory.floats(products * (patchStep + sumStep));
    float* const sums = patches + products * patchStep;
    Lines lines{};

    // Collects the patches of each input channel, with zeros for the padding, and transforms them.
    for (std::int64_t channel = 0; channel < inputChannels; ++channel)
        visitRuns(first, last, tileRowLength(), [&](auto row, auto column, auto place, auto count) {
            const std::int64_t left = tileSize * column - padLeft, length = tileSize * (count + 1);
            const std::int64_t begin = std::clamp<std::int64_t>(-left, 0, length),
                               end = std::clamp(inputWidth - left, begin, length);
            for (std::int64_t i = 0; i < patchSize; ++i) {
                const std::int64_t y = tileSize * row - padTop + i;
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
            transformPatches(lines, count, patches + channel * tileBlock + place, patchStep);
        });

    // Multiplies the patches by the weights, for a few output channels at a time. Then transforms the sums
    // into results.
    for (std::int64_t block = channelBlocks() * group / groups;
         block < channelBlocks() * (group + 1) / groups; ++block) {
        for (std::int64_t product = 0; product < products; ++product)
            sumProducts(transformedWeights + (block * products + product) * inputChannels * channelBlock,
                        patches + product * patchStep, inputChannels, sums + product * sumStep);
        const std::int64_t firstChannel = block * channelBlock,
                           channels = std::min(channelBlock, outputChannels - firstChannel),
                           size = outputHeight * outputWidth;
        visitRuns(first, last, tileRowLength(), [&](auto row, auto column, auto place, auto count) {
            const std::int64_t left = tileSize * column,
                               length = std::min(tileSize * count, outputWidth - left),
                               height = std::min(tileSize, outputHeight - tileSize * row),
                               start = firstChannel * size + tileSize * row * outputWidth + left;
            for (std::int64_t channel = 0; channel < channels; ++channel) {
                transformSums(sums + channel * tileBlock + place, sumStep, count, lines);
                for (std::int64_t i = 0; i < height; ++i)
                    std::copy_n(lines[std::size_t(i)].data(), length,
                                result + start + channel * size + i * outputWidth);
            }
            for (std::int64_t i = 0; i < height; ++i) {
                const std::int64_t at = start + i * outputWidth;
                complete({.rowBias = finish.rowBias ? finish.rowBias + firstChannel : nullptr,
                          .activation = finish.activation,
                          .addend = finish.addend ? finish.addend + at : nullptr},
                         result + at, channels, length, size);
            }
        });
    }
}

} // namespace platform::network
