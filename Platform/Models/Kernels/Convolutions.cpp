#include "Platform/Models/Kernels/FusedArguments.h"
#include "Platform/Models/Kernels/Gemm.h"
#include "Platform/Models/Kernels/Kernels.h"
#include "Platform/Models/Kernels/Parallel.h"
#include "Platform/Models/Kernels/Shapes.h"
#include "Platform/Models/Kernels/Weights.h"
#include "Platform/Models/Kernels/Winograd.h"

#include <algorithm>
#include <array>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace platform::network {
namespace {

using Spatial = std::array<std::int64_t, 3>;

/// The geometry of a convolution. Sizes have the order depth, height, width; dimensions that the tensor lacks
/// have the size 1.
struct Geometry {
    bool isTransposed = false;
    std::int64_t batch = 1, groups = 1;
    std::int64_t groupInputChannels = 1, groupOutputChannels = 1;
    /// The window is what is usually called the kernel of a convolution.
    Spatial input{1, 1, 1}, window{1, 1, 1}, output{1, 1, 1}, stride{1, 1, 1}, dilation{1, 1, 1};

    /// Stands for the padding type "same" until the padding is worked out. There is then one output for every
    /// `stride` inputs or, in a transposed convolution, the reverse.
    static constexpr std::int64_t samePadding = -1;
    Spatial padding{0, 0, 0}; ///< before and after the input together
    Spatial padBefore{0, 0, 0};
    bool padsMoreBefore = false; ///< whether `samePadding` is larger before than after, if it is odd

    std::int64_t inputSize() const { return input[0] * input[1] * input[2]; }
    std::int64_t outputSize() const { return output[0] * output[1] * output[2]; }
    std::int64_t windowSize() const { return window[0] * window[1] * window[2]; }
    /// Whether each output depends only on the input at the same position.
    bool isPointwise() const {
        return windowSize() == 1 && input == output && stride == Spatial{1, 1, 1} && padBefore == Spatial{};
    }
    /// Returns the length of the window with the gaps that dilation leaves between its elements. For example,
    /// 3 elements with a dilation of 2 have an extent of 5.
    std::int64_t windowExtent(std::size_t dimension) const {
        return (window[dimension] - 1) * dilation[dimension] + 1;
    }
    void setSamePadding(std::size_t dimension, std::int64_t total) {
        padding[dimension] = total;
        padBefore[dimension] = (total + (padsMoreBefore ? 1 : 0)) / 2;
    }
};

struct Convolution {
    Operand x;
    Weights weight;
    Geometry geometry;
    Shape resultShape;

    // The channels of each item in the batch may be divided into groups, which are convolved separately. A
    // `channelGroup` is one group of one item. The groups of all items are numbered item by item.
    std::int64_t channelGroupsInBatch() const { return geometry.batch * geometry.groups; }
    const float* inputOf(std::int64_t channelGroup, const Run& run) const {
        return run.in<float>(x) + channelGroup * geometry.groupInputChannels * geometry.inputSize();
    }
    std::int64_t resultOffset(std::int64_t channelGroup) const {
        return channelGroup * geometry.groupOutputChannels * geometry.outputSize();
    }
    std::int64_t firstOutputChannel(std::int64_t channelGroup) const {
        return channelGroup % geometry.groups * geometry.groupOutputChannels;
    }

    /// The number of weights for each output channel, and of the inputs that each output depends on.
    std::int64_t weightsPerChannel() const { return geometry.groupInputChannels * geometry.windowSize(); }
    /// Returns the weights for a `channelGroup`, with one row per output channel.
    Matrix weightsOf(std::int64_t channelGroup, const Run& run) const {
        return weight.matrix(run, firstOutputChannel(channelGroup) * weightsPerChannel(),
                             weightsPerChannel());
    }

    void setResultShape() {
        resultShape = {geometry.batch, geometry.groupOutputChannels * geometry.groups};
        const std::size_t spatialRank = x.type.shape.size() - 2;
        for (std::size_t i = 3 - spatialRank; i < 3; ++i) resultShape.push_back(geometry.output[i]);
        (void)checkedProduct(resultShape); // throws if it is too large
    }
};

/// Reads the arguments that `conv` and `conv_transpose` have in common: operands, groups, strides and
/// padding.
Convolution readConvolution(Call& call) {
    Convolution result{call.input("x"), Weights(call, "weight"), {}, {}};
    const Shape& shape = result.x.type.shape;
    const Shape& weightShape = result.weight.shape();
    if (shape.size() < 3 || shape.size() > 5 || weightShape.size() != shape.size() ||
        std::find(shape.begin() + 1, shape.end(), 0) != shape.end())
        call.refuse("its weight and its input have incompatible shapes");
    const std::size_t spatialRank = shape.size() - 2;

    Geometry& geometry = result.geometry;
    geometry.batch = shape[0];
    geometry.groups = call.integer("groups", 1);
    const auto strides = call.integers("strides", Shape(spatialRank, 1)),
               dilations = call.integers("dilations", Shape(spatialRank, 1));
    const std::string padType = call.text("pad_type", "valid");
    const auto pads = call.integers("pad", Shape(2 * spatialRank, 0));
    if (geometry.groups < 1 || shape[1] % geometry.groups != 0 || strides.size() != spatialRank ||
        dilations.size() != spatialRank || pads.size() != 2 * spatialRank)
        call.refuse("its settings are invalid for this input");
    geometry.groupInputChannels = shape[1] / geometry.groups;
    geometry.padsMoreBefore = padType == "same_lower";
    // The greatest stride, dilation or padding. No real model needs more, and no size computed from it
    // overflows.
    constexpr std::int64_t maxSetting = 1 << 24;
    for (std::size_t i = 0; i < spatialRank; ++i) {
        const std::size_t dimension = 3 - spatialRank + i; // in `geometry`, which always has three
        const std::int64_t before = pads[2 * i], after = pads[2 * i + 1];
        if (std::max({strides[i], dilations[i], before, after}) > maxSetting || strides[i] < 1 ||
            dilations[i] < 1 || before < 0 || after < 0 || weightShape[i + 2] < 1)
            call.refuse("its settings are invalid for this input");
        geometry.input[dimension] = shape[i + 2];
        geometry.window[dimension] = weightShape[i + 2];
        geometry.stride[dimension] = strides[i];
        geometry.dilation[dimension] = dilations[i];
        if (padType == "custom") {
            geometry.padBefore[dimension] = before;
            geometry.padding[dimension] = before + after;
        } else if (padType == "same" || padType == "same_lower") {
            geometry.padding[dimension] = Geometry::samePadding;
        } else if (padType != "valid") {
            call.refuse("its padding type \"" + padType + "\" is unknown");
        }
    }
    return result;
}

/// One element of the window. It connects each output of a convolution with one input, unless that is in the
/// padding. Strides skip inputs, so the outputs form the smaller image. In a transposed convolution, the
/// inputs do. So this class speaks of a small and a large image.
class WindowElement {
public:
    WindowElement(const Geometry& geometry, std::int64_t index)
        : small_(geometry.isTransposed ? geometry.input : geometry.output),
          large_(geometry.isTransposed ? geometry.output : geometry.input),
          geometry_(geometry) {
        const Spatial& window = geometry.window;
        const Spatial place{index / (window[1] * window[2]), index / window[2] % window[1],
                            index % window[2]};
        for (std::size_t i = 0; i < 3; ++i)
            shift_[i] = place[i] * geometry.dilation[i] - geometry.padBefore[i];
        const std::int64_t step = geometry.stride[2];
        first_ = shift_[2] >= 0 ? 0 : (-shift_[2] + step - 1) / step;
        last_ = large_[2] <= shift_[2] ? 0 : std::min(small_[2], (large_[2] - 1 - shift_[2]) / step + 1);
    }

    /// Visits all elements of the small image from `begin` to `end` that have a counterpart in the large one.
    /// Calls visit(small index, large index, large step, count) for `count` adjacent elements of the small
    /// image. Their counterparts are `large step` apart.
    template<typename Visit>
    void forEachSegment(std::int64_t begin, std::int64_t end, const Visit& visit) const {
        const std::int64_t step = geometry_.stride[2];
        for (std::int64_t line = begin / small_[2]; line * small_[2] < end; ++line) {
            const std::int64_t z = line / small_[1] * geometry_.stride[0] + shift_[0],
                               y = line % small_[1] * geometry_.stride[1] + shift_[1],
                               start = line * small_[2];
            if (z < 0 || z >= large_[0] || y < 0 || y >= large_[1]) continue;
            const std::int64_t first = std::max(first_, begin - start), last = std::min(last_, end - start);
            const std::int64_t largeIndex = (z * large_[1] + y) * large_[2] + first * step + shift_[2];
            if (first < last) visit(start + first, largeIndex, step, last - first);
        }
    }

private:
    const Spatial &small_, &large_;
    const Geometry& geometry_;
    Spatial shift_{}; ///< index in the large image = index in the small image · stride + shift
    /// In each line of the small image, the elements from `first_` up to, but not including, `last_` have a
    /// counterpart.
    std::int64_t first_ = 0, last_ = 0;
};

// Arranges the input as a matrix, so that the convolution becomes a matrix product. The matrix has one row
// for each input channel and element of the window, and one column for each output from `begin` to `end`.
void unfold(const float* x, const Geometry& geometry, std::int64_t begin, std::int64_t end, float* matrix) {
    const std::int64_t columns = end - begin;
    float* row = matrix;
    for (std::int64_t channel = 0; channel < geometry.groupInputChannels; ++channel) {
        const float* const from = x + channel * geometry.inputSize();
        for (std::int64_t element = 0; element < geometry.windowSize(); ++element, row += columns) {
            std::int64_t done = 0; // columns that have been written
            const auto copyInputs = [&](std::int64_t firstOutput, std::int64_t firstInput,
                                        std::int64_t inputStep, std::int64_t count) {
                const std::int64_t column = firstOutput - begin;
                std::fill(row + done, row + column, 0.0f); // these outputs read the padding
                if (inputStep == 1)
                    std::copy_n(from + firstInput, count, row + column);
                else
                    for (std::int64_t i = 0; i < count; ++i)
                        row[column + i] = from[firstInput + i * inputStep];
                done = column + count;
            };
            WindowElement(geometry, element).forEachSegment(begin, end, copyInputs);
            std::fill(row + done, row + columns, 0.0f);
        }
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

// Convolves one group of channels without a matrix product: adds up the contributions of the window's
// elements one after the other.
void convolveGroup(const float* x, const float* weights, const Geometry& geometry, float* result) {
    const std::int64_t inputSize = geometry.inputSize(), outputSize = geometry.outputSize();
    for (std::int64_t channel = 0; channel < geometry.groupOutputChannels; ++channel, result += outputSize) {
        std::fill_n(result, outputSize, 0.0f);
        for (std::int64_t inputChannel = 0; inputChannel < geometry.groupInputChannels; ++inputChannel) {
            const float* const from = x + inputChannel * inputSize;
            for (std::int64_t element = 0; element < geometry.windowSize(); ++element) {
                const float weight = *weights++;
                const auto addInputs = [&](std::int64_t firstOutput, std::int64_t firstInput,
                                           std::int64_t inputStep, std::int64_t count) {
                    addScaled(from + firstInput, inputStep, weight, result + firstOutput, count);
                };
                WindowElement(geometry, element).forEachSegment(0, outputSize, addInputs);
            }
        }
    }
}

/// Computes a convolution whose groups have very few channels, as in depthwise convolutions.
void convolveDirectly(const Convolution& convolution, const Operand& weights, const FusedArguments& fused,
                      const Run& run) {
    const Geometry& geometry = convolution.geometry;
    const std::int64_t outputSize = geometry.outputSize(),
                       weightsPerChannel = convolution.weightsPerChannel();
    const Cost groupCost = geometry.groupOutputChannels * outputSize * weightsPerChannel;
    parallelFor(convolution.channelGroupsInBatch(), groupCost, [&](std::int64_t first, std::int64_t last) {
        for (std::int64_t channelGroup = first; channelGroup < last; ++channelGroup) {
            const std::int64_t channel = convolution.firstOutputChannel(channelGroup),
                               start = convolution.resultOffset(channelGroup);
            float* const result = run.out<float>() + start;
            convolveGroup(convolution.inputOf(channelGroup, run),
                          run.in<float>(weights) + channel * weightsPerChannel, geometry, result);
            finishProduct(fused.forRows(run, channel, start), result, geometry.groupOutputChannels,
                          outputSize, /*resultStep*/ outputSize);
        }
    });
}

/// Returns Winograd's method for a convolution, or nothing if it isn't possible or not worth it.
std::optional<Winograd> winogradFor(const Geometry& geometry) {
    const Winograd winograd{.inputChannels = geometry.groupInputChannels,
                            .outputChannels = geometry.groupOutputChannels,
                            .inputHeight = geometry.input[1],
                            .inputWidth = geometry.input[2],
                            .outputHeight = geometry.output[1],
                            .outputWidth = geometry.output[2],
                            .padTop = geometry.padBefore[1],
                            .padLeft = geometry.padBefore[2]};
    const bool isPossible = geometry.window == Spatial{1, 3, 3} && geometry.stride == Spatial{1, 1, 1} &&
                            geometry.dilation == Spatial{1, 1, 1} && geometry.input[0] == 1 &&
                            geometry.output[0] == 1 && geometry.groups == 1;
    return isPossible && winograd.isWorthIt() ? std::optional(winograd) : std::nullopt;
}

/// Returns how many outputs are computed at a time. Their unfolded inputs form a matrix, which normally stays
/// in the cache. There are at least 64 outputs, unless the matrix would become too large.
std::int64_t outputsPerBlock(std::int64_t inputsPerOutput) {
    constexpr std::int64_t cachedInputs = 192 * 1024, maxInputs = 4 * 1024 * 1024;
    const auto wanted = std::clamp<std::int64_t>(cachedInputs / inputsPerOutput, 64, 1024);
    return std::min(wanted, std::max<std::int64_t>(maxInputs / inputsPerOutput, 1));
}

/// Returns how many bytes a matrix takes in single precision.
std::size_t bytesFor(std::int64_t rows, std::int64_t columns) {
    return static_cast<std::size_t>(checkedProduct({rows, columns})) * sizeof(float);
}

Kernel prepareConv(Call& call) {
    Convolution convolution = readConvolution(call);
    Geometry& geometry = convolution.geometry;
    const Shape& weightShape = convolution.weight.shape();
    if (weightShape[1] != geometry.groupInputChannels || weightShape[0] % geometry.groups != 0)
        call.refuse("its weight and its input have incompatible shapes");
    geometry.groupOutputChannels = weightShape[0] / geometry.groups;
    const FusedArguments fused(call, /*outputs*/ weightShape[0]);
    for (std::size_t i = 0; i < 3; ++i) {
        const std::int64_t extent = geometry.windowExtent(i), input = geometry.input[i],
                           stride = geometry.stride[i];
        if (geometry.padding[i] == Geometry::samePadding) {
            const std::int64_t outputs = (input + stride - 1) / stride;
            geometry.setSamePadding(i, std::max<std::int64_t>((outputs - 1) * stride + extent - input, 0));
        }
        const std::int64_t padded = input + geometry.padding[i];
        if (padded < extent) call.refuse("its kernel is larger than its input");
        geometry.output[i] = (padded - extent) / stride + 1;
    }
    convolution.setResultShape();

    Kernel kernel;
    kernel.results = {{Kind::real, convolution.resultShape}};
    fused.checkAddend(call, kernel.results[0]);
    // If a group has only a few pairs of an input and an output channel, a matrix product isn't worth it.
    constexpr std::int64_t fewPairs = 4;
    if (geometry.groups > 1 && geometry.groupInputChannels * geometry.groupOutputChannels <= fewPairs) {
        kernel.run = [=, weights = call.input("weight")](const Run& run) {
            convolveDirectly(convolution, weights, fused, run);
        };
        return kernel;
    }
    const auto winograd = winogradFor(geometry);
    if (winograd && !convolution.weight.areInEightBits() && call.isKnown("weight")) {
        const auto weights = std::static_pointer_cast<const std::vector<float>>(
            call.derived("weight", "winograd", [&](const Tensor& tensor) {
                return std::make_shared<const std::vector<float>>(winograd->transformed(tensor.reals()));
            }));
        kernel.run = [=](const Run& run) {
            const std::int64_t partsPerItem = winograd->parts();
            runParts(
                geometry.batch * partsPerItem, CallableRef([&](std::int64_t part) {
                    const std::int64_t item = part / partsPerItem, start = convolution.resultOffset(item);
                    winograd->convolve(part % partsPerItem, convolution.inputOf(item, run), weights->data(),
                                       fused.forRows(run, /*firstBias*/ 0, start), run.out<float>() + start);
                }));
        };
        return kernel;
    }
    // Other convolutions unfold their input. If there are enough blocks of outputs to keep several cores
    // busy, each thread computes some of them.
    const std::int64_t weightsPerChannel = convolution.weightsPerChannel(),
                       outputSize = geometry.outputSize(), channelGroups = convolution.channelGroupsInBatch();
    const std::int64_t blockSize = outputsPerBlock(weightsPerChannel),
                       blocksPerGroup = (outputSize + blockSize - 1) / blockSize;
    constexpr std::int64_t enoughBlocks = 4;
    if (!geometry.isPointwise() && channelGroups * blocksPerGroup >= enoughBlocks) {
        const auto computeBlock = [=](const Run& run, std::int64_t block) {
            const std::int64_t channelGroup = block / blocksPerGroup,
                               begin = block % blocksPerGroup * blockSize,
                               end = std::min(begin + blockSize, outputSize), columns = end - begin;
            thread_local ThreadMemory memory;
            float* const unfolded = memory.floats(weightsPerChannel * columns);
            unfold(convolution.inputOf(channelGroup, run), geometry, begin, end, unfolded);
            const std::int64_t resultOffset = convolution.resultOffset(channelGroup) + begin;
            float* const result = run.out<float>() + resultOffset;
            multiplySingleThreaded(geometry.groupOutputChannels, columns, weightsPerChannel,
                                   convolution.weightsOf(channelGroup, run),
                                   {.elements = unfolded, .rowStep = columns}, result, outputSize);
            finishProduct(fused.forRows(run, convolution.firstOutputChannel(channelGroup), resultOffset),
                          result, geometry.groupOutputChannels, columns, outputSize);
        };
        kernel.run = [=](const Run& run) {
            runParts(channelGroups * blocksPerGroup,
                     CallableRef([&](std::int64_t block) { computeBlock(run, block); }));
        };
        return kernel;
    }
    // Otherwise all threads share each matrix product.
    if (!geometry.isPointwise()) kernel.scratchBytes = bytesFor(weightsPerChannel, outputSize);
    kernel.run = [=](const Run& run) {
        for (std::int64_t channelGroup = 0; channelGroup < channelGroups; ++channelGroup) {
            const std::int64_t resultOffset = convolution.resultOffset(channelGroup);
            const float* x = convolution.inputOf(channelGroup, run);
            if (!geometry.isPointwise()) {
                unfold(x, geometry, 0, outputSize, run.scratch<float>());
                x = run.scratch<float>();
            }
            multiply(geometry.groupOutputChannels, outputSize, weightsPerChannel,
                     convolution.weightsOf(channelGroup, run), {.elements = x, .rowStep = outputSize},
                     run.out<float>() + resultOffset, outputSize,
                     fused.forRows(run, convolution.firstOutputChannel(channelGroup), resultOffset));
        }
    };
    return kernel;
}

Kernel prepareConvTranspose(Call& call) {
    Convolution convolution = readConvolution(call);
    Geometry& geometry = convolution.geometry;
    geometry.isTransposed = true;
    const Shape& weightShape = convolution.weight.shape();
    if (weightShape[0] != geometry.groupInputChannels * geometry.groups)
        call.refuse("its weight and its input have incompatible shapes");
    geometry.groupOutputChannels = weightShape[1];
    const FusedArguments fused(call, geometry.groupOutputChannels * geometry.groups);
    const std::size_t spatialRank = convolution.x.type.shape.size() - 2;
    const Shape wantedShape = call.integers("output_shape", {});
    if (!wantedShape.empty() && wantedShape.size() < spatialRank)
        call.refuse("its output shape has too few dimensions");
    for (std::size_t i = 0; i < 3; ++i) {
        const std::int64_t input = geometry.input[i], stride = geometry.stride[i];
        // Padding makes the result of a transposed convolution smaller: its edges are cut off.
        const std::int64_t uncut = (input - 1) * stride + geometry.windowExtent(i);
        if (geometry.padding[i] == Geometry::samePadding) {
            geometry.setSamePadding(i, std::max<std::int64_t>(uncut - input * stride, 0));
            geometry.output[i] = input * stride;
        } else {
            geometry.output[i] = uncut - geometry.padding[i];
        }
        // The last `spatialRank` sizes are the spatial ones, in the wanted shape as well as in `geometry`.
        const std::size_t fromEnd = 3 - i;
        if (!wantedShape.empty() && fromEnd <= spatialRank)
            geometry.output[i] = wantedShape[wantedShape.size() - fromEnd];
        if (geometry.output[i] < 1) call.refuse("its result would be empty");
    }
    convolution.setResultShape();

    const std::int64_t windowSize = geometry.windowSize(), rows = geometry.groupOutputChannels * windowSize,
                       columns = geometry.inputSize(), outputSize = geometry.outputSize();
    Kernel kernel;
    kernel.results = {{Kind::real, convolution.resultShape}};
    kernel.scratchBytes = bytesFor(rows, columns);
    kernel.run = [=](const Run& run) {
        for (std::int64_t channelGroup = 0; channelGroup < convolution.channelGroupsInBatch();
             ++channelGroup) {
            const std::int64_t firstInputChannel =
                channelGroup % geometry.groups * geometry.groupInputChannels;
            const Matrix x{.elements = convolution.inputOf(channelGroup, run), .rowStep = columns},
                weights = convolution.weight.matrix(run, firstInputChannel * rows, rows).transposed();
            // A matrix product computes what each input contributes to the outputs around it. Then the
            // contributions are added up.
            float* const contributions = run.scratch<float>();
            multiply(rows, columns, geometry.groupInputChannels, weights, x, contributions, columns);

            const float* const bias = fused.biasFor(run, convolution.firstOutputChannel(channelGroup));
            float* const result = run.out<float>() + convolution.resultOffset(channelGroup);
            const auto addContributions = [&](std::int64_t channel) {
                float* const to = result + channel * outputSize;
                std::fill_n(to, outputSize, bias ? bias[channel] : 0.0f);
                for (std::int64_t element = 0; element < windowSize; ++element) {
                    const float* const from = contributions + (channel * windowSize + element) * columns;
                    const auto addToOutputs = [&](std::int64_t firstInput, std::int64_t firstOutput,
                                                  std::int64_t outputStep, std::int64_t count) {
                        for (std::int64_t i = 0; i < count; ++i)
                            to[firstOutput + i * outputStep] += from[firstInput + i];
                    };
                    WindowElement(geometry, element).forEachSegment(0, columns, addToOutputs);
                }
            };
            const Cost cost = windowSize * columns; // of a channel
            parallelFor(geometry.groupOutputChannels, cost, [&](std::int64_t first, std::int64_t last) {
                for (std::int64_t channel = first; channel < last; ++channel) addContributions(channel);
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
