#pragma once

#include "Platform/Models/MLMultiArray.h"
#include "Platform/Models/Program/Program.h"

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

namespace platform::network {

/// The part of a function whose results are worth keeping for the next prediction. It depends only on inputs
/// that callers repeat: a text decoder, for example, gets the same recording again for every token. If there
/// is no such part, both lists are empty.
struct ReusableWork {
    std::vector<std::size_t> inputs; ///< the inputs' indices, not counting states
    std::vector<bool> operations;    ///< whether each operation of the function belongs to this part
};
ReusableWork findReusableWork(const Function& function);

/// Whether an operation multiplies the matrices in an argument only by single vectors, and so can read them
/// in half precision.
bool isMultipliedByVector(const Function& function, const Operation& operation, std::string_view argument);

/// Stores reusable results in half precision if they are only multiplied by vectors, because such products
/// spend all their time reading them.
void storeReusableResultsInHalfPrecision(Function& function);

/// Returns a hash of an array's elements, shape and type.
std::uint64_t fingerprint(const MLMultiArray& array);

} // namespace platform::network
