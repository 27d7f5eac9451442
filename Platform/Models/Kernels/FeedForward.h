#pragma once

namespace platform::network {

/// The name of the operation that replaces a feed-forward layer, with which every layer of a transformer
/// ends. It consists of two products with constant 8-bit weights and an activation in between.
///
/// The first product has the arguments "x", "first_weight", "first_bias" and "first_activation". The second
/// one has "weight", "bias", "activation" and "addend".
inline constexpr const char* fusedFeedForward = "_feed_forward";

} // namespace platform::network
