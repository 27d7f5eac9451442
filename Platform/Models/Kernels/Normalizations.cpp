#include "Platform/Models/Kernels/Elementwise.h"
#include "Platform/Models/Kernels/Shapes.h"
#include "Platform/Models/Kernels/StridedCopy.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <set>

namespace platform::network {
namespace {

/// Returns an optional argument with `count` numbers, such as "gamma" and "beta". These are the usual names
/// of the factor and the addend that follow a normalisation.
std::optional<Operand> optionalReals(Call& call, std::string_view argument, std::int64_t count) {
    if (!call.has(argument)) return std::nullopt;
    const Operand operand = realInput(call, argument);
    if (operand.type.count() != count) call.refuse(std::string(argument) + " doesn't fit the input");
    return operand;
}

/// Returns the elements of an operand, or null if it is missing.
const float* at(const Run& run, const std::optional<Operand>& operand) {
    return operand ? run.in<float>(*operand) : nullptr;
}

LAVENA_VECTORIZED void scaleAndShift(const float* x, float* to, std::int64_t count, float scale,
                                     float shift) {
#pragma GCC ivdep
    for (std::int64_t i = 0; i < count; ++i) to[i] = x[i] * scale + shift;
}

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

/// A tensor whose first two dimensions are batches and channels.
struct Channels {
    Operand x;
    std::int64_t count, planes, inner;

    explicit Channels(Call& call) : x(realInput(call, "x")) {
        const Shape& shape = x.type.shape;
        if (shape.size() < 2) call.refuse("it takes batches of channels");
        count = shape[1];
        planes = shape[0] * shape[1];
        inner = product(shape, 2);
    }
};

/// Normalises each channel with a mean and a variance that are arguments. `epsilon` avoids a division by 0.
Kernel batchNorm(Call& call) {
    const Channels channels(call);
    const auto mean = optionalReals(call, "mean", channels.count);
    const auto variance = optionalReals(call, "variance", channels.count);
    const auto gamma = optionalReals(call, "gamma", channels.count);
    const auto beta = optionalReals(call, "beta", channels.count);
    const float epsilon = call.real("epsilon", 1e-5f);
    if (!mean || !variance) call.refuse("it needs a mean and a variance");
    Kernel kernel;
    kernel.results = {channels.x.type};
    kernel.mayOverwriteInput = true;
    kernel.run = [=](const Run& run) {
        const float *const x = run.in<float>(channels.x), *const means = at(run, mean),
                           *const variances = at(run, variance), *const scales = at(run, gamma),
                           *const shifts = at(run, beta);
        float* const to = run.out<float>();
        parallelFor(channels.planes, channels.inner, [&](std::int64_t first, std::int64_t last) {
            for (std::int64_t plane = first; plane < last; ++plane) {
                const std::int64_t channel = plane % channels.count, offset = plane * channels.inner;
                const float scale = (scales ? scales[channel] : 1) / std::sqrt(variances[channel] + epsilon);
                const float shift = (shifts ? shifts[channel] : 0) - means[channel] * scale;
                scaleAndShift(x + offset, to + offset, channels.inner, scale, shift);
            }
        });
    };
    return kernel;
}

/// Normalises each channel of each item in a batch with its own mean and variance.
Kernel instanceNorm(Call& call) {
    const Channels channels(call);
    const auto gamma = optionalReals(call, "gamma", channels.count);
    const auto beta = optionalReals(call, "beta", channels.count);
    const float epsilon = call.real("epsilon", 1e-5f);
    Kernel kernel;
    kernel.results = {channels.x.type};
    kernel.mayOverwriteInput = true;
    kernel.run = [=](const Run& run) {
        const float *const x = run.in<float>(channels.x), *const scales = at(run, gamma),
                           *const shifts = at(run, beta);
        float* const to = run.out<float>();
        parallelFor(channels.planes, channels.inner * 3, [&](std::int64_t first, std::int64_t last) {
            for (std::int64_t plane = first; plane < last; ++plane) {
                const std::int64_t channel = plane % channels.count, offset = plane * channels.inner;
                const auto [mean, variance] = momentsOf(x + offset, channels.inner);
                const float scale = (scales ? scales[channel] : 1) / std::sqrt(variance + epsilon);
                scaleAndShift(x + offset, to + offset, channels.inner, scale,
                              (shifts ? shifts[channel] : 0) - mean * scale);
            }
        });
    };
    return kernel;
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

/// Normalises `width` adjacent columns, whose elements are `stride` apart. `gamma` and `beta` have one number
/// per row.
LAVENA_VECTORIZED void normalizeColumns(const float* x, const float* gamma, const float* beta, float* to,
                                        std::int64_t count, std::int64_t stride, std::int64_t width,
                                        float epsilon) {
    constexpr std::int64_t blockWidth = 64;
    float mean[blockWidth], scale[blockWidth];
    for (std::int64_t start = 0; start < width; start += blockWidth) {
        const std::int64_t columns = width - start < blockWidth ? width - start : blockWidth;
        // `mean` and `scale` have one number for each column.
        std::fill_n(mean, columns, 0.0f);
        std::fill_n(scale, columns, 0.0f);
        for (std::int64_t row = 0; row < count; ++row)
            for (std::int64_t i = 0; i < columns; ++i) mean[i] += x[row * stride + start + i];
        for (std::int64_t i = 0; i < columns; ++i) mean[i] /= static_cast<float>(count);
        for (std::int64_t row = 0; row < count; ++row)
            for (std::int64_t i = 0; i < columns; ++i) {
                const float centered = x[row * stride + start + i] - mean[i];
                scale[i] += centered * centered;
            }
        for (std::int64_t i = 0; i < columns; ++i)
            scale[i] = 1 / std::sqrt(scale[i] / static_cast<float>(count) + epsilon);
        for (std::int64_t row = 0; row < count; ++row) {
            const float factor = gamma ? gamma[row] : 1, shift = beta ? beta[row] : 0;
            const float* const from = x + row * stride + start;
            float* const result = to + row * stride + start;
#pragma GCC ivdep
            for (std::int64_t i = 0; i < columns; ++i)
                result[i] = (from[i] - mean[i]) * scale[i] * factor + shift;
        }
    }
}

/// Normalises the elements along certain dimensions together, with their own mean and variance.
Kernel layerNorm(Call& call) {
    const Operand x = realInput(call, "x");
    const Shape& shape = x.type.shape;
    const auto chosen = call.has("axes") ? axes(call, shape.size()) : std::set<std::size_t>{};
    // The numbers of elements before, within and after the dimensions that are normalised together.
    std::int64_t outer = 1, count = 1, inner = 1;
    bool areNeighbours = true;
    for (std::size_t i = 0; i < shape.size(); ++i) {
        if (shape[i] == 1) continue;
        if (call.has("axes") && !chosen.contains(i)) {
            (count == 1 ? outer : inner) *= shape[i];
        } else {
            areNeighbours = areNeighbours && inner == 1;
            count *= shape[i];
        }
    }
    const auto gamma = optionalReals(call, "gamma", count), beta = optionalReals(call, "beta", count);
    const float epsilon = call.real("epsilon", 1e-5f);

    Kernel kernel;
    kernel.results = {x.type};
    if (!areNeighbours) {
        // The normalised dimensions aren't neighbours. So they are moved to the end first, and back
        // afterwards.
        const Shape steps = rowMajorSteps(shape);
        Shape sizes, from;
        for (const bool isChosen : {false, true})
            for (std::size_t i = 0; i < shape.size(); ++i)
                if (chosen.contains(i) == isChosen) sizes.push_back(shape[i]), from.push_back(steps[i]);
        const StridedCopy together(sizes, from, rowMajorSteps(sizes)),
            back(sizes, rowMajorSteps(sizes), from);
        kernel.scratchBytes = static_cast<std::size_t>(x.type.count()) * sizeof(float);
        kernel.run = [=, rows = outer * inner](const Run& run) {
            float* const rowsTogether = run.scratch<float>();
            together.run(run.in<std::int32_t>(x), run.scratch<std::int32_t>());
            parallelFor(rows, count * 4, [&](std::int64_t first, std::int64_t last) {
                normalizeRows(rowsTogether + first * count, at(run, gamma), at(run, beta),
                              rowsTogether + first * count, last - first, count, epsilon);
            });
            back.run(run.scratch<std::int32_t>(), run.out<std::int32_t>());
        };
        return kernel;
    }
    // The result must not overwrite gamma and beta, which are read after a row is written.
    kernel.mayOverwriteInput = (!gamma || gamma->type != x.type) && (!beta || beta->type != x.type);
    // Rows are processed as a whole, columns in blocks of adjacent ones.
    constexpr std::int64_t block = 64;
    const std::int64_t blocks = (inner + block - 1) / block;
    const std::int64_t parts = count == 0 ? 0 : outer * blocks;
    kernel.run = [=](const Run& run) {
        const float *const from = run.in<float>(x), *const scale = at(run, gamma),
                           *const shift = at(run, beta);
        float* const to = run.out<float>();
        parallelFor(parts, count * std::min(inner, block) * 4, [&](std::int64_t first, std::int64_t last) {
            if (inner == 1)
                return normalizeRows(from + first * count, scale, shift, to + first * count, last - first,
                                     count, epsilon);
            for (std::int64_t part = first; part < last; ++part) {
                const std::int64_t column = part % blocks * block;
                const std::int64_t offset = part / blocks * count * inner + column;
                normalizeColumns(from + offset, scale, shift, to + offset, count, inner,
                                 std::min(block, inner - column), epsilon);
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
            const auto [mean, variance] = momentsOf(from, inner);
            const float squares = (variance + mean * mean) * static_cast<float>(inner);
            scaleAndShift(from, run.out<float>() + batch * inner, inner, 1 / std::sqrt(squares + epsilon), 0);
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
