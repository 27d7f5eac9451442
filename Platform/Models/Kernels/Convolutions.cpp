#include "Platform/Models/Kernels/FusedArguments.h"
#include "Platform/Models/Kernels/Gemm.h"
#include "Platform/Models/Kernels/Kernels.h"
#include "Platform/Models/Kernels/Parallel.h"
#include "Platform/Models/Kernels/Weights.h"
#include "Platform/Models/Kernels/Winograd.h"

#include <algorithm>
#include <array>
#include <string>

namespace platform::network {
namespace {

using Spatial = std::array<std::int64_t, 3>;

/// The geometry of a convolution. Sizes have the order depth, height, width; dimensions that the tensor lacks
/// have the size 1.
struct Geometry {
    std::int64_t batch = 1, groups = 1;
    std::int64_t inputChannels = 1, outputChannels = 1; ///< of one group
    Spatial input{1, 1, 1}, kernel{1, 1, 1}, output{1, 1, 1}, stride{1, 1, 1}, dilation{1, 1, 1},
        padBefore{0, 0, 0};

    std::int64_t inputSize() const { return input[0] * input[1] * input[2]; }
    std::int64_t outputSize() const { return output[0] * output[1] * output[2]; }
    std::int64_t kernelSize() const { return kernel[0] * kernel[1] * kernel[2]; }
    /// Whether each output depends only on the input at the same position.
    bool isPointwise() const {
        return kernelSize() == 1 && input == output && stride == Spatial{1, 1, 1} && padBefore == Spatial{};
    }
};

struct Convolution {
    Operand x;
    Weights weight;
    Geometry geometry;
    Shape resultShape;
};

// Reads the arguments that `conv` and `conv_transpose` have in common: operands, groups, strides and padding.
// `padTotal` receives the padding of both sides together. It is -1 for "same" padding, which the caller works
// out. `padsMoreBefore` tells which side then gets the larger half.
Convolution readConvolution(Call& call, Spatial& padTotal, bool& padsMoreBefore) {
    Convolution result{call.input("x"), Weights(call, "weight"), {}, {}};
    const Shape& shape = result.x.type.shape;
    const Shape& weight = result.weight.shape();
    if (shape.size() < 3 || shape.size() > 5 || weight.size() != shape.size() ||
        std::find(shape.begin() + 1, shape.end(), 0) != shape.end())
        call.refuse("its weight doesn't fit its input");
    const std::size_t rank = shape.size() - 2;

    Geometry& geometry = result.geometry;
    geometry.batch = shape[0];
    geometry.groups = call.integer("groups", 1);
    const auto strides = call.integers("strides", Shape(rank, 1)),
               dilations = call.integers("dilations", Shape(rank, 1));
    const std::string padType = call.text("pad_type", "valid");
    const auto pads = call.integers("pad", Shape(2 * rank, 0));
    if (geometry.groups < 1 || shape[1] % geometry.groups != 0 || strides.size() != rank ||
        dilations.size() != rank || pads.size() != 2 * rank)
        call.refuse("its settings don't fit its input");
    geometry.inputChannels = shape[1] / geometry.groups;
    padsMoreBefore = padType == "same_lower";
    // The greatest stride, dilation or padding. No real model needs more, and no size computed from it
    // overflows.
    constexpr std::int64_t maxSetting = 1 << 24;
    for (std::size_t i = 0; i < rank; ++i) {
        const std::size_t dimension = 3 - rank + i;
        if (std::max({strides[i], dilations[i], pads[2 * i], pads[2 * i + 1]}) > maxSetting ||
            strides[i] < 1 || dilations[i] < 1 || pads[2 * i] < 0 || pads[2 * i + 1] < 0 || weight[i + 2] < 1)
            call.refuse("its settings don't fit its input");
        geometry.input[dimension] = shape[i + 2];
        geometry.kernel[dimension] = weight[i + 2];
        geometry.stride[dimension] = strides[i];
        geometry.dilation[dimension] = dilations[i];
        if (padType == "custom") {
            geometry.padBefore[dimension] = pads[2 * i];
            padTotal[dimension] = pads[2 * i] + pads[2 * i + 1];
        } else if (padType == "same" || padType == "same_lower") {
            padTotal[dimension] = -1;
        } else if (padType != "valid") {
            call.refuse("its padding \"" + padType + "\" is unknown");
        }
    }
    return result;
}

std::size_t bytesFor(std::int64_t rows, std::int64_t columns) {
    return static_cast<std::size_t>(TensorType{Kind::real, {rows, columns}}.count()) * sizeof(float);
}

void finishShape(Convolution& convolution) {
    const std::size_t rank = convolution.x.type.shape.size() - 2;
    const Geometry& geometry = convolution.geometry;
    convolution.resultShape = {geometry.batch, geometry.outputChannels * geometry.groups};
    for (std::size_t i = 3 - rank; i < 3; ++i) convolution.resultShape.push_back(geometry.output[i]);
    (void)TensorType{Kind::real, convolution.resultShape}.count(); // throws if it is impossibly large
}

/// Returns how many elements the kernel spans. Dilation leaves gaps between them: 3 elements with a dilation
/// of 2 span 5.
std::int64_t kernelExtent(const Geometry& geometry, std::size_t dimension) {
    return (geometry.kernel[dimension] - 1) * geometry.dilation[dimension] + 1;
}

/// One element of a convolution's kernel. It connects each output with one input, unless that is in the
/// padding. In a transposed convolution, inputs and outputs change places. So this class speaks of the small
/// side, which is the output of a convolution or the input of a transposed one, and of the large side.
class Tap {
public:
    Tap(const Spatial& small, const Spatial& large, const Geometry& geometry, std::int64_t kernelIndex)
        : small_(small), large_(large), geometry_(geometry) {
        const Spatial place{kernelIndex / (geometry.kernel[1] * geometry.kernel[2]),
                            kernelIndex / geometry.kernel[2] % geometry.kernel[1],
                            kernelIndex % geometry.kernel[2]};
        for (std::size_t i = 0; i < 3; ++i)
            shift_[i] = place[i] * geometry.dilation[i] - geometry.padBefore[i];
        const std::int64_t step = geometry.stride[2];
        first_ = shift_[2] >= 0 ? 0 : (-shift_[2] + step - 1) / step;
        last_ = large[2] <= shift_[2] ? 0 : std::min(small[2], (large[2] - 1 - shift_[2]) / step + 1);
    }

    /// Visits the elements from `begin` to `end` on the small side that have a counterpart on the large side.
    /// Calls visit(index on the small side, index on the large side, step on the large side, count) for each
    /// run of them.
    template<typename Visit>
    void connect(std::int64_t begin, std::int64_t end, const Visit& visit) const {
        const std::int64_t step = geometry_.stride[2];
        for (std::int64_t line = begin / small_[2]; line * small_[2] < end; ++line) {
            const std::int64_t z = line / small_[1] * geometry_.stride[0] + shift_[0],
                               y = line % small_[1] * geometry_.stride[1] + shift_[1],
                               start = line * small_[2];
            if (z < 0 || z >= large_[0] || y < 0 || y >= large_[1]) continue;
            const std::int64_t first = std::max(first_, begin - start), last = std::min(last_, end - start);
            if (first < last)
                visit(start + first, (z * large_[1] + y) * large_[2] + first * step + shift_[2], step,
                      last - first);
        }
    }

private:
    const Spatial &small_, &large_;
    const Geometry& geometry_;
    Spatial shift_{};
    std::int64_t first_ = 0, last_ = 0; ///< within a line
};

// Arranges the input as a matrix, so that the convolution becomes a matrix product. The matrix has one row
// for each input channel and element of the kernel, and one column for each output from `begin` to `end`.
void unfold(const float* x, const Geometry& geometry, std::int64_t begin, std::int64_t end, float* matrix) {
    for (std::int64_t row = 0; row < geometry.inputChannels * geometry.kernelSize(); ++row) {
        const float* const channel = x + row / geometry.kernelSize() * geometry.inputSize();
        float* const to = matrix + row * (end - begin);
        std::int64_t done = 0;
        Tap(geometry.output, geometry.input, geometry, row % geometry.kernelSize())
            .connect(begin, end, [&](auto at, auto from, auto step, auto count) {
                float* const run = to + at - begin;
                // Outputs without a counterpart read the padding, which is 0.
                std::fill(to + done, run, 0.0f);
                done = at - begin + count;
                if (step == 1)
                    std::copy_n(channel + from, count, run);
                else
                    for (std::int64_t i = 0; i < count; ++i) run[i] = channel[from + i * step];
            });
        std::fill(to + done, to + end - begin, 0.0f);
    }
}

LAVENA_VECTORIZED void addScaled(const float* from, std::int64_t step, float factor, float* to,
                                 std::int64_t count) {
    if (step == 1)
#pragma GCC ivdep
        for (std::int64_t i = 0; i < count; ++i) to[i] += from[i] * factor;
    else
        for (std::int64_t i = 0; i < count; ++i) to[i] += from[i * step] * factor;
}

// Computes a convolution with few channels, for which a matrix product isn't worth it. Adds up the
// contributions of the kernel's elements one after the other.
void convolveDirectly(const float* x, const float* weights, const Geometry& geometry, float* result) {
    for (std::int64_t channel = 0; channel < geometry.outputChannels; ++channel) {
        float* const to = result + channel * geometry.outputSize();
        std::fill_n(to, geometry.outputSize(), 0.0f);
        for (std::int64_t i = 0; i < geometry.inputChannels * geometry.kernelSize(); ++i) {
            const float* const from = x + i / geometry.kernelSize() * geometry.inputSize();
            const float weight = weights[channel * geometry.inputChannels * geometry.kernelSize() + i];
            Tap(geometry.output, geometry.input, geometry, i % geometry.kernelSize())
                .connect(0, geometry.outputSize(), [&](auto at, auto place, auto step, auto count) {
                    addScaled(from + place, step, weight, to + at, count);
                });
        }
    }
}

void fillWithBias(const float* bias, std::int64_t channels, std::int64_t size, float* result) {
    for (std::int64_t channel = 0; channel < channels; ++channel)
        std::fill_n(result + channel * size, size, bias ? bias[channel] : 0.0f);
}

Kernel prepareConv(Call& call) {
    Spatial padTotal{0, 0, 0};
    bool padsMoreBefore = false;
    Convolution convolution = readConvolution(call, padTotal, padsMoreBefore);
    Geometry& geometry = convolution.geometry;
    const Shape& weight = convolution.weight.shape();
    if (weight[1] != geometry.inputChannels || weight[0] % geometry.groups != 0)
        call.refuse("its weight doesn't fit its input");
    geometry.outputChannels = weight[0] / geometry.groups;
    const FusedArguments fused(call, weight[0]);
    for (std::size_t i = 0; i < 3; ++i) {
        const std::int64_t extent = kernelExtent(geometry, i), size = geometry.input[i],
                           stride = geometry.stride[i];
        // "Same" padding gives one output for every `stride` inputs.
        if (padTotal[i] < 0) {
            padTotal[i] =
                std::max<std::int64_t>(((size + stride - 1) / stride - 1) * stride + extent - size, 0);
            geometry.padBefore[i] = (padTotal[i] + padsMoreBefore) / 2;
        }
        if (size + padTotal[i] < extent) call.refuse("its kernel is larger than its input");
        geometry.output[i] = (size + padTotal[i] - extent) / stride + 1;
    }
    finishShape(convolution);

    const std::int64_t depth = geometry.inputChannels * geometry.kernelSize(), size = geometry.outputSize();
    Kernel kernel;
    kernel.results = {{Kind::real, convolution.resultShape}};
    fused.checkAddend(call, kernel.results[0]);
    // Groups with very few channels, as in depthwise convolutions.
    if (geometry.groups > 1 && geometry.inputChannels * geometry.outputChannels <= 4) {
        const Operand weights = call.input("weight");
        kernel.run = [=](const Run& run) {
            parallelFor(
                geometry.batch * geometry.groups, geometry.outputChannels * size * depth,
                [&](std::int64_t first, std::int64_t last) {
                    for (std::int64_t part = first; part < last; ++part) {
                        const std::int64_t firstChannel = part % geometry.groups * geometry.outputChannels,
                                           start = part * geometry.outputChannels * size;
                        float* const result = run.out<float>() + start;
                        convolveDirectly(run.in<float>(convolution.x) +
                                             part * geometry.inputChannels * geometry.inputSize(),
                                         run.in<float>(weights) + firstChannel * depth, geometry, result);
                        complete({.rowBias = fused.biasFor(run, firstChannel),
                                  .activation = fused.activation,
                                  .addend = fused.addendFor(run, start)},
                                 result, geometry.outputChannels, size, size);
                    }
                });
        };
        return kernel;
    }
    // 3 × 3 kernels without strides or dilation.
    const Winograd winograd{geometry.inputChannels, geometry.outputChannels, geometry.input[1],
                            geometry.input[2],      geometry.output[1],      geometry.output[2],
                            geometry.padBefore[1],  geometry.padBefore[2]};
    if (geometry.kernel == Spatial{1, 3, 3} && geometry.stride == Spatial{1, 1, 1} &&
        geometry.dilation == Spatial{1, 1, 1} && geometry.input[0] == 1 && geometry.output[0] == 1 &&
        geometry.groups == 1 && winograd.isWorthIt() && !convolution.weight.areInEightBits() &&
        call.isKnown("weight")) {
        const auto weights = std::static_pointer_cast<const std::vector<float>>(
            call.derived("weight", "winograd", [&](const Tensor& tensor) {
                return std::make_shared<const std::vector<float>>(winograd.transformed(tensor.reals()));
            }));
        kernel.run = [=](const Run& run) {
            runParts(geometry.batch * winograd.parts(), CallableRef([&](std::int64_t number) {
                         const std::int64_t item = number / winograd.parts(),
                                            start = item * geometry.outputChannels * size;
                         winograd.convolve(number % winograd.parts(),
                                           run.in<float>(convolution.x) +
                                               item * geometry.inputChannels * geometry.inputSize(),
                                           weights->data(),
                                           {.rowBias = fused.biasFor(run),
                                            .activation = fused.activation,
                                            .addend = fused.addendFor(run, start)},
                                           run.out<float>() + start);
                     }));
        };
        return kernel;
    }
    // Other convolutions unfold their input in blocks of up to 1024 outputs. Normally, a block has at most
    // 200,000 elements, which stay in the cache. It has at least 64 outputs, unless that takes more than 4
    // million elements.
    constexpr std::int64_t cached = 192 * 1024, maxElements = 4 * 1024 * 1024;
    const std::int64_t block = std::min(std::clamp<std::int64_t>(cached / depth, 64, 1024),
                                        std::max<std::int64_t>(maxElements / depth, 1));
    const std::int64_t blocks = (size + block - 1) / block, parts = geometry.batch * geometry.groups;
    // If there are several blocks, each thread computes some of them.
    if (!geometry.isPointwise() && parts * blocks >= 4) {
        kernel.run = [=](const Run& run) {
            runParts(
                parts * blocks, CallableRef([&](std::int64_t number) {
                    const std::int64_t part = number / blocks, group = part % geometry.groups;
                    const std::int64_t begin = number % blocks * block, end = std::min(begin + block, size);
                    const std::int64_t start = part * geometry.outputChannels * size + begin;
                    thread_local ThreadMemory memory;
                    float* const unfolded = memory.floats(depth * (end - begin));
                    unfold(run.in<float>(convolution.x) +
                               part * geometry.inputChannels * geometry.inputSize(),
                           geometry, begin, end, unfolded);
                    multiplySingleThreaded(
                        geometry.outputChannels, end - begin, depth,
                        convolution.weight.matrix(run, group * geometry.outputChannels * depth, depth, false),
                        {unfolded, end - begin, false}, run.out<float>() + start, size);
                    complete({.rowBias = fused.biasFor(run, group * geometry.outputChannels),
                              .activation = fused.activation,
                              .addend = fused.addendFor(run, start)},
                             run.out<float>() + start, geometry.outputChannels, end - begin, size);
                }));
        };
        return kernel;
    }
    // Otherwise all threads share each matrix product.
    if (!geometry.isPointwise()) kernel.scratchBytes = bytesFor(depth, size);
    kernel.run = [=](const Run& run) {
        for (std::int64_t part = 0; part < parts; ++part) {
            const std::int64_t group = part % geometry.groups, start = part * geometry.outputChannels * size;
            const float* x =
                run.in<float>(convolution.x) + part * geometry.inputChannels * geometry.inputSize();
            if (!geometry.isPointwise()) {
                unfold(x, geometry, 0, size, run.scratch<float>());
                x = run.scratch<float>();
            }
            multiply(geometry.outputChannels, size, depth,
                     convolution.weight.matrix(run, group * geometry.outputChannels * depth, depth, false),
                     {x, size, false}, run.out<float>() + start, size,
                     {.rowBias = fused.biasFor(run, group * geometry.outputChannels),
                      .activation = fused.activation,
                      .addend = fused.addendFor(run, start)});
        }
    };
    return kernel;
}

Kernel prepareConvTranspose(Call& call) {
    Spatial padTotal{0, 0, 0};
    bool padsMoreBefore = false;
    Convolution convolution = readConvolution(call, padTotal, padsMoreBefore);
    Geometry& geometry = convolution.geometry;
    const Shape& weight = convolution.weight.shape();
    if (weight[0] != geometry.inputChannels * geometry.groups)
        call.refuse("its weight doesn't fit its input");
    geometry.outputChannels = weight[1];
    const FusedArguments fused(call, geometry.outputChannels * geometry.groups);
    const std::size_t rank = convolution.x.type.shape.size() - 2;
    const auto wanted = call.integers("output_shape", {});
    if (!wanted.empty() && wanted.size() < rank) call.refuse("its output shape doesn't fit its input");
    for (std::size_t i = 0; i < 3; ++i) {
        // The size of the result without padding, from which the padding is removed.
        const std::int64_t whole = (geometry.input[i] - 1) * geometry.stride[i] + kernelExtent(geometry, i);
        if (padTotal[i] < 0) {
            padTotal[i] = std::max<std::int64_t>(whole - geometry.input[i] * geometry.stride[i], 0);
            geometry.padBefore[i] = (padTotal[i] + padsMoreBefore) / 2;
            geometry.output[i] = geometry.input[i] * geometry.stride[i];
        } else {
            geometry.output[i] = whole - padTotal[i];
        }
        if (!wanted.empty() && i >= 3 - rank) geometry.output[i] = wanted[wanted.size() - 3 + i];
        if (geometry.output[i] < 1) call.refuse("nothing is left of its result");
    }
    finishShape(convolution);

    const std::int64_t rows = geometry.outputChannels * geometry.kernelSize(), columns = geometry.inputSize(),
                       size = geometry.outputSize();
    Kernel kernel;
    kernel.results = {{Kind::real, convolution.resultShape}};
    kernel.scratchBytes = bytesFor(rows, columns);
    kernel.run = [=](const Run& run) {
        for (std::int64_t part = 0; part < geometry.batch * geometry.groups; ++part) {
            const std::int64_t group = part % geometry.groups;
            const float* x = run.in<float>(convolution.x) + part * geometry.inputChannels * columns;
            const Matrix weights =
                convolution.weight.matrix(run, group * geometry.inputChannels * rows, rows, true);
            const float* bias = fused.biasFor(run, group * geometry.outputChannels);
            float* result = run.out<float>() + part * geometry.outputChannels * size;
            float* contributions = run.scratch<float>();
            // A matrix product computes what each input contributes to the outputs around it. Then the
            // contributions are added up.
            multiply(rows, columns, geometry.inputChannels, weights, {x, columns, false}, contributions,
                     columns);
            fillWithBias(bias, geometry.outputChannels, size, result);
            parallelFor(geometry.outputChannels, geometry.kernelSize() * columns,
                        [&](std::int64_t first, std::int64_t last) {
                            for (std::int64_t row = first * geometry.kernelSize();
                                 row < last * geometry.kernelSize(); ++row) {
                                float* const channel = result + row / geometry.kernelSize() * size;
                                const float* const from = contributions + row * columns;
                                Tap(geometry.input, geometry.output, geometry, row % geometry.kernelSize())
                                    .connect(0, columns, [&](auto at, auto place, auto step, auto count) {
                                        for (std::int64_t i = 0; i < count; ++i)
                                            channel[place + i * step] += from[at + i];
                                    });
                            }
                        });
        }
    };
    return kernel;
}

} // namespace

void addConvolutions(KernelTable& table) {
    table["conv"] = prepareConv;
    table["conv_transpose"] = prepareConvTranspose;
}

} // namespace platform::network
