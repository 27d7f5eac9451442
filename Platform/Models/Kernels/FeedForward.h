#pragma once

namespace platform::network {

/// The name of the operation that replaces the feed-forward network of a transformer. This consists of two
/// products with constant 8-bit weights, each of which may be followed by an activation.
///
/// The first product has the arguments "x", "first_weight", "first_bias" and "first_activation". The second
/// one has "weight", "bias", "activation" and "addend".
inline constexpr const char* fusedFeedForward = "_feed_forward";

} // namespace platform::network
