#include "Platform/Models/Kernels/Elementwise.h"

#include <algorithm>
#include <array>
#include <limits>

namespace platform::network {
namespace {

/// One spatial dimension of a pooled tensor.
struct Dimension {
    std::int64_t input = 1, output = 1, window = 1, stride = 1;
    std::int64_t before = 0, after = 0; ///< padding

    // These take the index of an output. Its window begins at `start`, which may be in the padding.
    std::int64_t start(std::int64_t i) const { return i * stride - before; }
    // The inputs in the window, from `first` up to, but not including, `last`.
    std::int64_t first(std::int64_t i) const { return std::max<std::int64_t>(start(i), 0); }
    std::int64_t last(std::int64_t i) const { return std::min(start(i) + window, input); }
    std::int64_t inputs(std::int64_t i) const { return last(i) - first(i); }
    /// Returns the number of elements in a window, including padding. The last window may extend beyond the
    /// padding, and what is there doesn't count.
    std::int64_t inputsAndPadding(std::int64_t i) const {
        return std::min(start(i) + window, input + after) - start(i);
    }
};
/// Depth, height and width. Dimensions that the tensor lacks have the size 1.
using Dimensions = std::array<Dimension, 3>;

Dimensions dimensions(Call& call, const Shape& shape) {
    if (shape.size() < 3 || shape.size() > 5)
        call.refuse("its input must have one to three spatial dimensions");
    const std::size_t spatialRank = shape.size() - 2;
    const auto windows = call.integers("kernel_sizes");
    const auto strides = call.integers("strides", Shape(spatialRank, 1)),
               pads = call.integers("pad", Shape(2 * spatialRank, 0));
    const std::string padType = call.text("pad_type", "valid");
    const bool padsMoreBefore = padType == "same_lower", isSame = padsMoreBefore || padType == "same";
    const bool roundsUp = call.boolean("ceil_mode", false);
    if (!isSame && padType != "valid" && padType != "custom") call.refuse("its padding type is unknown");
    if (windows.size() != spatialRank || strides.size() != spatialRank || pads.size() != 2 * spatialRank)
        call.refuse("its settings are invalid for this input");
    Dimensions result;
    for (std::size_t i = 0; i < spatialRank; ++i) {
        Dimension& dimension = result[3 - spatialRank + i]; // missing dimensions come first
        dimension = {.input = shape[i + 2], .window = windows[i], .stride = strides[i]};
        constexpr std::int64_t maxSetting = std::int64_t{1} << 30;
        if (windows[i] < 1 || strides[i] < 1 || windows[i] > maxSetting || strides[i] > maxSetting)
            call.refuse("its settings are invalid for this input");
        if (isSame) {
            dimension.output = (dimension.input + dimension.stride - 1) / dimension.stride;
            const std::int64_t total = std::max<std::int64_t>(
                (dimension.output - 1) * dimension.stride + dimension.window - dimension.input, 0);
            dimension.before = (total + (padsMoreBefore ? 1 : 0)) / 2;
            dimension.after = total - dimension.before;
            continue;
        }
        if (padType == "custom") {
            dimension.before = pads[2 * i];
            dimension.after = pads[2 * i + 1];
            if (std::min(dimension.before, dimension.after) < 0) call.refuse("its padding is negative");
            if (std::max(dimension.before, dimension.after) >= dimension.window)
                call.refuse("its padding must be narrower than its window");
        }
        const std::int64_t room = dimension.input + dimension.before + dimension.after - dimension.window;
        if (room < 0) call.refuse("its window is larger than its input");
        dimension.output = (room + (roundsUp ? dimension.stride - 1 : 0)) / dimension.stride + 1;
        // A last window that would start in the padding is dropped.
        if (dimension.start(dimension.output - 1) >= dimension.input) --dimension.output;
    }
    return result;
}

/// Computes the maximum or the average of each window in one channel.
template<bool isMaximum>
void poolChannel(const Dimensions& dimensions, const float* from, float* to, bool countsPadding) {
    const auto& [depth, height, width] = dimensions;
    for (std::int64_t z = 0; z < depth.output; ++z)
        for (std::int64_t y = 0; y < height.output; ++y)
            for (std::int64_t x = 0; x < width.output; ++x) {
                float result = isMaximum ? -std::numeric_limits<float>::infinity() : 0;
                for (std::int64_t i = depth.first(z); i < depth.last(z); ++i)
                    for (std::int64_t j = height.first(y); j < height.last(y); ++j) {
                        const float* const row = from + (i * height.input + j) * width.input;
                        for (std::int64_t k = width.first(x); k < width.last(x); ++k)
                            result = isMaximum ? std::max(result, row[k]) : result + row[k];
                    }
                if (!isMaximum) {
                    const std::int64_t count = countsPadding
                                                   ? depth.inputsAndPadding(z) * height.inputsAndPadding(y) *
                                                         width.inputsAndPadding(x)
                                                   : depth.inputs(z) * height.inputs(y) * width.inputs(x);
                    result /= static_cast<float>(count);
                }
                *to++ = result;
            }
}

template<bool isMaximum>
Kernel pool(Call& call) {
    const Operand x = realInput(call, "x");
    const Shape& shape = x.type.shape;
    const Dimensions pooled = dimensions(call, shape);
    const auto& [depth, height, width] = pooled;
    const bool countsPadding = !isMaximum && !call.boolean("exclude_padding_from_average", false);
    Shape result{shape[0], shape[1]};
    const std::size_t spatialRank = shape.size() - 2;
    for (std::size_t i = 3 - spatialRank; i < 3; ++i) result.push_back(pooled[i].output);
    const std::int64_t channels = shape[0] * shape[1], inputSize = depth.input * height.input * width.input,
                       outputSize = depth.output * height.output * width.output;
    Cost windowCost = 1;                    // an estimate: the number of inputs per output
    constexpr std::int64_t maxCounted = 64; // in each dimension, to avoid an overflow
    for (const Dimension& dimension : pooled) windowCost *= std::min(dimension.window, maxCounted);
    Kernel kernel;
    kernel.results = {{Kind::real, std::move(result)}};
    kernel.run = [=](const Run& run) {
        const float* const from = run.in<float>(x);
        float* const to = run.out<float>();
        parallelFor(channels, outputSize * windowCost, [&](std::int64_t first, std::int64_t last) {
            for (std::int64_t channel = first; channel < last; ++channel)
                poolChannel<isMaximum>(pooled, from + channel * inputSize, to + channel * outputSize,
                                       countsPadding);
        });
    };
    return kernel;
}

} // namespace

void addPooling(KernelTable& table) {
    table["avg_pool"] = pool<false>;
    table["max_pool"] = pool<true>;
}

} // namespace platform::network
