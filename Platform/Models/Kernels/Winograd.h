#pragma once

#include "Platform/Models/Kernels/Gemm.h"

#include <cstdint>
#include <vector>

namespace platform::network {

/// A convolution by 3 × 3 elements without strides or gaps, by Winograd's method: 4 × 4 neighbouring results
/// take 36 multiplications for each pair of channels instead of 144.
struct Winograd {
    std::int64_t inputChannels = 0, outputChannels = 0;
    std::int64_t inputHeight = 0, inputWidth = 0, outputHeight = 0, outputWidth = 0;
    std::int64_t padTop = 0, padLeft = 0;

    /// Whether there is enough to do for it to be faster than the general way.
    bool isWorthIt() const;

    /// The weights as `convolve` needs them.
    std::vector<float> transformed(const float* weights) const;

    /// How many independent parts the work has.
    std::int64_t parts() const { return tileBlocks() * channelGroups(); }
    void convolve(std::int64_t part, const float* x, const float* transformedWeights, const Finish& finish,
                  float* result) const;

private:
    std::int64_t tileRowLength() const { return (outputWidth + 3) / 4; }
    std::int64_t tiles() const { return tileRowLength() * ((outputHeight + 3) / 4); }
    std::int64_t tileBlocks() const;
    std::int64_t channelBlocks() const;
    std::int64_t channelGroups() const;
};

} // namespace platform::network
