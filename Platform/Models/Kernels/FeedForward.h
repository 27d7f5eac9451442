#pragma once

namespace platform::network {

/// The operation into which two successive products with constant 8-bit weights are fused, including the
/// activation in between: the end of every transformer layer. The arguments are "x", "first_weight",
/// "first_bias" and "first_activation", and those of a convolution for the second product.
inline constexpr const char* fusedFeedForward = "_feed_forward";

} // namespace platform::network
