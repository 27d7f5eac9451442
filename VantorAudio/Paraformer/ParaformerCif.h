#pragma once

#include "Platform/Compute/Matrix.h"

#include <span>
#include <vector>

namespace vantor::ParaformerCif {

struct Fired {
    platform::Matrix<float> embeds; ///< one row a token
    std::vector<int> fireFrames;    ///< where each token was complete; one past the last frame for the rest
};

/// Turns frames into tokens: `alphas` tells how much of a token each frame holds, and frames that add up to 1
/// are one token, their mean by these weights. `encRows` holds as many rows, one after another.
Fired integrateAndFireWithFireFrames(std::span<const float> encRows, std::span<const float> alphas);

} // namespace vantor::ParaformerCif
