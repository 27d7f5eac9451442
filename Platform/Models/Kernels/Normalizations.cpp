#include "Platform/Models/Kernels/Elementwise.h"
#include "Platform/Models/Kernels/Shapes.h"
#include "Platform/Models/Kernels/StridedCopy.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace platform::network {
namespace {

/// Returns an optional argument with `count` numbers. Examples are "gamma", by which normalised numbers are
/// multiplied, and "beta", which is then added.
std::optional<Operand> optionalReals(Call& call, std::string_view argument, std::int64_t count) {
    if (!call.has(argument)) return std::nullopt;
    const Operand operand = realInput(call, argument);
    if (operand.type.count() != count) call.refuse(std::string(argument) + " has the wrong size");
    return operand;
}

/// Returns the elements of an operand, or null if it is missing.
const float* elementsOf(const Run& run, const std::optional<Operand>& operand) {
    return operand ? run.in<float>(*operand) : nullptr;
}

LAVENA_VECTORIZED void scaleAndShift(const float* x, float* to, std::int64_t count, float scale,
                                     float shift) {
#pragma GCC ivdep
    for (std::int64_t i = 0; i < count; ++i) to[i] = x[i] * scale + shift;
}

/// The mean of some elements, and the mean of their squared distances from it.
struct Moments {
    float mean, variance;
};

LAVENA_VECTORIZED Moments momentsOf(const float* x, std::int64_t count) {
    float sum = 0;
#pragma omp simd reduction(+ : sum)
    for (std::int64_t i = 0; i < count; ++i) sum += x[i];
    const float mean = sum / static_cast<float>(count);
    float squares = 0;
#pragma omp simd reduction(+ : squares)
    for (std::int64_t i = 0; i < count; ++i) squares += (x[i] - mean) * (x[i] - mean);
    return {mean, squares / static_cast<float>(count)};
}

/// A tensor whose first two dimensions are the items of a batch and their channels.
struct Channels {
    Operand x;
    std::int64_t count;  ///< channels of each item
    std::int64_t planes; ///< channels of all items together
    std::int64_t inner;  ///< elements in each plane

    explicit Channels(Call& call) : x(realInput(call, "x")) {
        const Shape& shape = x.type.shape;
        if (shape.size() < 2) call.refuse("its input must have at least two dimensions");
        count = shape[1];
        planes = shape[0] * shape[1];
        inner = product(shape, 2);
    }
};

/// Returns the kernel that normalises each channel of each item. momentsFor(run, channel, elements) returns
/// the mean and the variance to use. `epsilon` avoids a division by 0.
template<typename MomentsFor>
Kernel normalizePlanes(Call& call, const Channels& channels, Cost elementCost, const MomentsFor& momentsFor) {
    const auto gamma = optionalReals(call, "gamma", channels.count);
    const auto beta = optionalReals(call, "beta", channels.count);
    const float epsilon = call.real("epsilon", 1e-5f);
    Kernel kernel;
    kernel.results = {channels.x.type};
    kernel.mayOverwriteInput = true;
    kernel.run = [=](const Run& run) {
        const float *const scales = elementsOf(run, gamma), *const shifts = elementsOf(run, beta);
        const Cost planeCost = channels.inner * elementCost;
        parallelFor(channels.planes, planeCost, [&](std::int64_t first, std::int64_t last) {
            for (std::int64_t plane = first; plane < last; ++plane) {
                const std::int64_t channel = plane % channels.count, offset = plane * channels.inner;
                const float* const from = run.in<float>(channels.x) + offset;
                const auto [mean, variance] = momentsFor(run, channel, from);
                const float scale = (scales ? scales[channel] : 1) / std::sqrt(variance + epsilon);
                const float shift = (shifts ? shifts[channel] : 0) - mean * scale;
                scaleAndShift(from, run.out<float>() + offset, channels.inner, scale, shift);
            }
        });
    };
    return kernel;
}

/// Normalises each channel with a mean and a variance that are arguments.
Kernel batchNorm(Call& call) {
    const Channels channels(call);
    const auto mean = optionalReals(call, "mean", channels.count);
    const auto variance = optionalReals(call, "variance", channels.count);
    if (!mean || !variance) call.refuse("it needs a mean and a variance");
    return normalizePlanes(call, channels, Cost{1}, [=](const Run& run, std::int64_t channel, const float*) {
        return Moments{elementsOf(run, mean)[channel], elementsOf(run, variance)[channel]};
    });
}

/// Normalises each channel of each item in a batch with its own mean and variance.
Kernel instanceNorm(Call& call) {
    const Channels channels(call);
    constexpr Cost elementCost = 3; // the elements are read three times
    return normalizePlanes(call, channels, elementCost,
                           [inner = channels.inner](const Run&, std::int64_t, const float* elements) {
                               return momentsOf(elements, inner);
                           });
}

/// Normalises rows. `gamma` and `beta` have one number for each element of a row, or are null.
LAVENA_VECTORIZED void normalizeRows(const float* x, const float* gamma, const float* beta, float* to,
                                     std::int64_t rows, std::int64_t count, float epsilon) {
    for (std::int64_t row = 0; row < rows; ++row, x += count, to += count) {
        const auto [mean, variance] = momentsOf(x, count);
        const float scale = 1 / std::sqrt(variance + epsilon);
        scaleAndShift(x, to, count, scale, -mean * scale);
        if (gamma)
#pragma GCC ivdep
            for (std::int64_t i = 0; i < count; ++i) to[i] *= gamma[i];
        if (beta)
#pragma GCC ivdep
            for (std::int64_t i = 0; i < count; ++i) to[i] += beta[i];
    }
}

/// Normalises the columns of a matrix, whose rows are `rowStep` elements apart. `gamma` and `beta` have one
/// number per row.
LAVENA_VECTORIZED void normalizeColumns(const float* x, const float* gamma, const float* beta, float* to,
                                        std::int64_t rows, std::int64_t rowStep, std::int64_t columns,
                                        float epsilon) {
    constexpr std::int64_t maxWidth = 64;                     // number of columns processed together
    float mean[maxWidth], squares[maxWidth], scale[maxWidth]; // one number per column
    for (std::int64_t start = 0; start < columns; start += maxWidth) {
        const std::int64_t width = columns - start < maxWidth ? columns - start : maxWidth;
        std::fill_n(mean, width, 0.0f);
        std::fill_n(squares, width, 0.0f);
        for (std::int64_t row = 0; row < rows; ++row)
            for (std::int64_t i = 0; i < width; ++i) mean[i] += x[row * rowStep + start + i];
        for (std::int64_t i = 0; i < width; ++i) mean[i] /= static_cast<float>(rows);
        for (std::int64_t row = 0; row < rows; ++row)
            for (std::int64_t i = 0; i < width; ++i) {
                const float centered = x[row * rowStep + start + i] - mean[i];
                squares[i] += centered * centered;
            }
        for (std::int64_t i = 0; i < width; ++i)
            scale[i] = 1 / std::sqrt(squares[i] / static_cast<float>(rows) + epsilon);
        for (std::int64_t row = 0; row < rows; ++row) {
            const float factor = gamma ? gamma[row] : 1, shift = beta ? beta[row] : 0;
            const float* const from = x + row * rowStep + start;
            float* const result = to + row * rowStep + start;
#pragma GCC ivdep
            for (std::int64_t i = 0; i < width; ++i)
                result[i] = (from[i] - mean[i]) * scale[i] * factor + shift;
        }
    }
}

/// Normalises the elements along certain dimensions together, with their own mean and variance.
Kernel layerNorm(Call& call) {
    const Operand x = realInput(call, "x");
    const Shape& shape = x.type.shape;
    const auto normalized = axesOrAll(call, shape.size());
    std::int64_t count = 1;    // the elements that are normalised together
    std::int64_t outer = 1;    // the product of the sizes before the first normalised dimension
    std::int64_t inner = 1;    // the product of the other sizes after it
    bool areNeighbours = true; // the normalised dimensions
    for (std::size_t i = 0; i < shape.size(); ++i) {
        if (shape[i] == 1) continue;
        if (normalized.contains(i)) {
            if (inner != 1) areNeighbours = false; // there was another dimension in between
            count *= shape[i];
        } else if (count == 1) { // no normalised dimension yet
            outer *= shape[i];
        } else {
            inner *= shape[i];
        }
    }
    const auto gamma = optionalReals(call, "gamma", count), beta = optionalReals(call, "beta", count);
    const float epsilon = call.real("epsilon", 1e-5f);
    const Cost rowCost = count * 4; // the elements are read about four times

    Kernel kernel;
    kernel.results = {x.type};
    if (!areNeighbours) {
        // Moves the normalised dimensions to the end first, and back afterwards.
        const Shape steps = rowMajorSteps(shape);
        Shape newSizes, oldSteps;
        for (const bool isNormalized : {false, true}) // first the other dimensions, then the normalised ones
            for (std::size_t i = 0; i < shape.size(); ++i)
                if (normalized.contains(i) == isNormalized) {
                    newSizes.push_back(shape[i]);
                    oldSteps.push_back(steps[i]);
                }
        const StridedCopy toEnd(newSizes, oldSteps, rowMajorSteps(newSizes)),
            back(newSizes, rowMajorSteps(newSizes), oldSteps);
        kernel.scratchBytes = static_cast<std::size_t>(x.type.count()) * sizeof(float);
        kernel.run = [=, rows = outer * inner](const Run& run) {
            toEnd.run(run.in<AnyElement>(x), run.scratch<AnyElement>());
            parallelFor(rows, rowCost, [&](std::int64_t first, std::int64_t last) {
                float* const start = run.scratch<float>() + first * count;
                normalizeRows(start, elementsOf(run, gamma), elementsOf(run, beta), start, last - first,
                              count, epsilon);
            });
            back.run(run.scratch<AnyElement>(), run.out<AnyElement>());
        };
        return kernel;
    }
    // If overwriting is allowed, the result may take the memory of any input of its own type. Gamma and beta
    // are read again for every row, so neither may be such an input.
    kernel.mayOverwriteInput = (!gamma || gamma->type != x.type) && (!beta || beta->type != x.type);
    // "x" consists of `outer` matrices with `inner` columns, which are normalised in blocks of columns. If
    // `inner` is 1, the elements of a column are adjacent, so columns are normalised like rows.
    constexpr std::int64_t blockWidth = 64;
    const std::int64_t blocks = (inner + blockWidth - 1) / blockWidth; // in each matrix
    const std::int64_t allBlocks = count == 0 ? 0 : outer * blocks;
    const Cost blockCost = rowCost * std::min(inner, blockWidth);
    kernel.run = [=](const Run& run) {
        const float *const from = run.in<float>(x), *const scale = elementsOf(run, gamma),
                           *const shift = elementsOf(run, beta);
        float* const to = run.out<float>();
        parallelFor(allBlocks, blockCost, [&](std::int64_t first, std::int64_t last) {
            if (inner == 1)
                return normalizeRows(from + first * count, scale, shift, to + first * count, last - first,
                                     count, epsilon);
            for (std::int64_t block = first; block < last; ++block) {
                const std::int64_t matrix = block / blocks, column = block % blocks * blockWidth;
                const std::int64_t offset = matrix * count * inner + column;
                normalizeColumns(from + offset, scale, shift, to + offset, count, inner,
                                 std::min(blockWidth, inner - column), epsilon);
            }
        });
    };
    return kernel;
}

/// Divides each block of the last three dimensions by its Euclidean length.
Kernel l2Norm(Call& call) {
    const Operand x = realInput(call, "x");
    const float epsilon = call.real("epsilon", 1e-6f);
    const Shape& shape = x.type.shape;
    const std::int64_t inner = product(shape, shape.size() > 3 ? shape.size() - 3 : 0);
    const std::int64_t batches = inner == 0 ? 0 : x.type.count() / inner;
    Kernel kernel;
    kernel.results = {x.type};
    kernel.mayOverwriteInput = true;
    kernel.run = [=](const Run& run) {
        for (std::int64_t batch = 0; batch < batches; ++batch) {
            const float* const from = run.in<float>(x) + batch * inner;
            // `momentsOf` has a vectorised loop, and the mean of the squares is variance + mean².
            const auto [mean, variance] = momentsOf(from, inner);
            const float sumOfSquares = (variance + mean * mean) * static_cast<float>(inner);
            const float scale = 1 / std::sqrt(sumOfSquares + epsilon);
            scaleAndShift(from, run.out<float>() + batch * inner, inner, scale, /*shift*/ 0);
        }
    };
    return kernel;
}

} // namespace

void addNormalizations(KernelTable& table) {
    table["batch_norm"] = batchNorm;
    table["instance_norm"] = instanceNorm;
    table["l2_norm"] = l2Norm;
    table["layer_norm"] = layerNorm;
}

} // namespace platform::network
