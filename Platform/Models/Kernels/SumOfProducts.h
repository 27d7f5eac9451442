#pragma once

namespace platform::network {

/// The operation a · b + c · d, which only fusion creates.
inline constexpr const char* sumOfProducts = "_sum_of_products";

} // namespace platform::network
