#pragma once

#include "Platform/Models/Kernels/Gemm.h"

#include <cstdint>
#include <vector>

namespace platform::network {

/// A 3 × 3 convolution without strides or dilation, computed by Winograd's method. It transforms inputs and
/// weights, so that a quarter of the multiplications is enough: 36 instead of 144 for 4 × 4 adjacent results
/// and each pair of channels.
struct Winograd {
    std::int64_t inputChannels = 0, outputChannels = 0;
    std::int64_t inputHeight = 0, inputWidth = 0, outputHeight = 0, outputWidth = 0;
    std::int64_t padTop = 0, padLeft = 0;

    /// Whether the convolution is large enough for this to be faster than the general method.
    bool isWorthIt() const;

    /// Returns the weights in the form that `convolve` needs.
    std::vector<float> transformed(const float* weights) const;

    /// The number of independent parts of the work.
    std::int64_t parts() const { return tileBlocks() * channelGroups(); }
    /// Computes one part of the result. Several threads can compute different parts.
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
