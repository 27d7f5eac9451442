#pragma once

#include "Platform/Models/Kernels/Gemm.h"

#include <cstdint>
#include <vector>

namespace platform::network {

/// A 3 × 3 convolution without strides or dilation, computed by Winograd's method. It transforms inputs and
/// weights, so that a quarter of the multiplications is enough: 36 instead of 144 for a tile of 4 × 4
/// adjacent results and each pair of channels.
struct Winograd {
    static constexpr std::int64_t tileSize = 4; ///< results in a row or column of a tile
    std::int64_t inputChannels = 0, outputChannels = 0;
    std::int64_t inputHeight = 0, inputWidth = 0, outputHeight = 0, outputWidth = 0;
    std::int64_t padTop = 0, padLeft = 0;

    /// Whether the convolution is large enough for this to be faster than the general method.
    bool isWorthIt() const;

    /// Returns the weights in the form that `convolve` needs.
    std::vector<float> transformed(const float* weights) const;

    /// The number of independent parts of the work. Each part computes a block of tiles for a share of the
    /// output channels.
    std::int64_t parts() const { return tileBlockCount() * channelShareCount(); }
    /// Computes one part of the result. Several threads can compute different parts.
    void convolve(std::int64_t part, const float* x, const float* transformedWeights,
                  const BiasAndActivation& finish, float* result) const;

private:
    std::int64_t tilesPerRow() const { return (outputWidth + tileSize - 1) / tileSize; }
    std::int64_t tileCount() const { return tilesPerRow() * ((outputHeight + tileSize - 1) / tileSize); }
    // A block of tiles and a block of output channels are small enough for their products to be summed up in
    // registers. Several blocks of channels form a share, which one part of the work computes.
    std::int64_t tileBlockCount() const;
    std::int64_t channelBlockCount() const;
    std::int64_t channelShareCount() const;
};

} // namespace platform::network
