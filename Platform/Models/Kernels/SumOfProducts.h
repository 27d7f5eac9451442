#pragma once

namespace platform::network {

/// The name of the operation that computes a · b + c · d, element by element. Models don't contain it: only
/// `fuseOperations` creates it.
inline constexpr const char* sumOfProducts = "_sum_of_products";

} // namespace platform::network
