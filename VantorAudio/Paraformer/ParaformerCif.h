#pragma once

#include "Platform/Compute/Matrix.h"

#include <span>
#include <vector>

namespace vantor::ParaformerCif {

/// The tokens that were found, not yet as text.
struct Output {
    platform::Matrix<float> embeds; ///< one row per token
    /// The frame that completed each token. For an incomplete token at the end, this is the number of frames.
    std::vector<int> fireFrames;
};

/// Groups frames into tokens, a method called "continuous integrate-and-fire" (CIF).
///
/// The weights in `alphas` tell which share of a token each frame contains. Frames are added up until their
/// weights reach 1; they form one token. For example, the weights 0.5, 0.5, 0.25 and 0.75 are two tokens of
/// two frames each. `encRows` has one row per frame.
Output integrateAndFireWithFireFrames(std::span<const float> encRows, std::span<const float> alphas);

} // namespace vantor::ParaformerCif
