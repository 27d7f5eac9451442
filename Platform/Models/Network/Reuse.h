#pragma once

#include "Platform/Models/MLMultiArray.h"
#include "Platform/Models/Program/Program.h"

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

namespace platform::network {

/// The operations that a prediction can skip if some of its inputs are the same as in an earlier one, whose
/// results were cached. A text decoder, for example, gets the same recording again for every token. If
/// nothing is worth caching, both lists are empty.
struct SkippableWork {
    /// Which inputs must be the same. An input's index is its position among the function's parameters, of
    /// which states aren't counted.
    std::vector<std::size_t> inputs;
    std::vector<bool> operations; ///< whether each operation of the function can be skipped
};
SkippableWork findSkippableWork(const Function& function);

/// Whether an operation multiplies an argument only by vectors. The argument is a stack of matrices, with one
/// vector for each. Such a product spends most of its time reading the matrices, so half precision makes it
/// faster.
bool isMultipliedByVector(const Function& function, const Operation& operation, std::string_view argument);

/// Stores cached results in half precision if they are only multiplied by vectors.
void storeReusableResultsInHalfPrecision(Function& function);

/// Returns a hash of an array's elements, shape and type.
std::uint64_t fingerprint(const MLMultiArray& array);

} // namespace platform::network
