#pragma once

namespace platform::network {

/// The operation that stands for two products with constant weights in 8 bits, one behind the other, with an
/// activation between them: what every layer of a transformer ends with. Arguments "x", "first_weight",
/// "first_bias" and "first_activation", and those of a convolution for the second one.
inline constexpr const char* fusedFeedForward = "_feed_forward";

} // namespace platform::network
