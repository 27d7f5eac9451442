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

    std::int64_t start(std::int64_t place) const { return place * stride - before; }
    std::int64_t first(std::int64_t place) const { return std::max<std::int64_t>(start(place), 0); }
    std::int64_t last(std::int64_t place) const { return std::min(start(place) + window, input); }
    /// Returns the number of elements in a window, including padding. The last window may extend beyond the
    /// padding, and what is there doesn't count.
    std::int64_t covered(std::int64_t place) const {
        return std::min(start(place) + window, input + after) - start(place);
    }
};
using Dimensions = std::array<Dimension, 3>;

Dimensions dimensions(Call& call, const Shape& shape) {
    if (shape.size() < 3 || shape.size() > 5) call.refuse("it takes one to three spatial dimensions");
    const std::size_t rank = shape.size() - 2;
    const auto windows = call.integers("kernel_sizes");
    const auto strides = call.integers("strides", Shape(rank, 1)),
               pads = call.integers("pad", Shape(2 * rank, 0));
    const std::string padType = call.text("pad_type", "valid");
    const bool padsMoreBefore = padType == "same_lower", isSame = padsMoreBefore || padType == "same";
    const bool roundsUp = call.boolean("ceil_mode", false);
    if (!isSame && padType != "valid" && padType != "custom") call.refuse("its padding is unknown");
    if (windows.size() != rank || strides.size() != rank || pads.size() != 2 * rank)
        call.refuse("its settings don't fit its input");
    Dimensions result;
    for (std::size_t i = 0; i < rank; ++i) {
        Dimension& dimension = result[3 - rank + i];
        dimension = {shape[i + 2], 1, windows[i], strides[i], 0, 0};
        constexpr std::int64_t maxSetting = std::int64_t{1} << 30;
        if (windows[i] < 1 || strides[i] < 1 || windows[i] > maxSetting || strides[i] > maxSetting)
            call.refuse("its settings don't fit its input");
        if (isSame) {
            dimension.output = (dimension.input + dimension.stride - 1) / dimension.stride;
            const std::int64_t total = std::max<std::int64_t>(
                (dimension.output - 1) * dimension.stride + dimension.window - dimension.input, 0);
            dimension.before = (total + (padsMoreBefore ? 1 : 0)) / 2;
            dimension.after = total - dimension.before;
            continue;
        }
        if (padType == "custom") {
            dimension.before = pads[2 * i], dimension.after = pads[2 * i + 1];
            if (std::min(dimension.before, dimension.after) < 0 ||
                std::max(dimension.before, dimension.after) >= dimension.window)
                call.refuse("its padding is wider than its window");
        }
        const std::int64_t room = dimension.input + dimension.before + dimension.after - dimension.window;
        if (room < 0) call.refuse("its window is larger than its input");
        dimension.output = (room + (roundsUp ? dimension.stride - 1 : 0)) / dimension.stride + 1;
        // A last window that would start in the padding is dropped.
        if (dimension.start(dimension.output - 1) >= dimension.input) --dimension.output;
    }
    return result;
}

/// Computes the maximum or the average of each window in one channel. `d` holds depth, height and width.
template<bool isMaximum>
void poolPlane(const Dimensions& d, const float* x, float* to, bool countsPadding) {
    for (std::int64_t z = 0; z < d[0].output; ++z)
        for (std::int64_t y = 0; y < d[1].output; ++y)
            for (std::int64_t place = 0; place < d[2].output; ++place) {
                float result = isMaximum ? -std::numeric_limits<float>::infinity() : 0;
                for (std::int64_t i = d[0].first(z); i < d[0].last(z); ++i)
                    for (std::int64_t j = d[1].first(y); j < d[1].last(y); ++j) {
                        const float* const row = x + (i * d[1].input + j) * d[2].input;
                        for (std::int64_t k = d[2].first(place); k < d[2].last(place); ++k)
                            result = isMaximum ? std::max(result, row[k]) : result + row[k];
                    }
                if (!isMaximum) {
                    const std::int64_t count =
                        countsPadding ? d[0].covered(z) * d[1].covered(y) * d[2].covered(place)
                                      : (d[0].last(z) - d[0].first(z)) * (d[1].last(y) - d[1].first(y)) *
                                            (d[2].last(place) - d[2].first(place));
                    result /= static_cast<float>(count);
                }
                *to++ = result;
            }
}

template<bool isMaximum>
Kernel pool(Call& call) {
    const Operand x = realInput(call, "x");
    const Shape& shape = x.type.shape;
    const Dimensions d = dimensions(call, shape);
    const bool countsPadding = !isMaximum && !call.boolean("exclude_padding_from_average", false);
    Shape result{shape[0], shape[1]};
    for (std::size_t i = 5 - shape.size(); i < 3; ++i) result.push_back(d[i].output);
    const std::int64_t planes = shape[0] * shape[1], inputSize = d[0].input * d[1].input * d[2].input;
    const std::int64_t outputSize = d[0].output * d[1].output * d[2].output;
    // Only estimates the cost, so huge windows needn't be exact.
    std::int64_t windowSize = 1;
    for (const Dimension& dimension : d) windowSize *= std::min<std::int64_t>(dimension.window, 64);
    Kernel kernel;
    kernel.results = {{Kind::real, std::move(result)}};
    kernel.run = [=](const Run& run) {
        const float* const from = run.in<float>(x);
        float* const to = run.out<float>();
        parallelFor(planes, outputSize * windowSize, [&](std::int64_t first, std::int64_t last) {
            for (std::int64_t plane = first; plane < last; ++plane)
                poolPlane<isMaximum>(d, from + plane * inputSize, to + plane * outputSize, countsPadding);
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
