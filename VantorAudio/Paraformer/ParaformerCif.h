#pragma once

#include "Platform/Compute/Matrix.h"

#include <span>
#include <vector>

namespace vantor::ParaformerCif {

struct Output {
    platform::Matrix<float> embeds; ///< one row per token
    std::vector<int> fireFrames;    ///< where each token was complete; one past the last frame for the rest
};

/// Turns frames into tokens. `alphas` says how much of a token each frame has. Frames whose weights add up to
/// 1 form one token, their weighted mean. `encRows` has one row per frame, stored one after another.
Output integrateAndFireWithFireFrames(std::span<const float> encRows, std::span<const float> alphas);

} // namespace vantor::ParaformerCif
