#pragma once

#include "Platform/Models/MLMultiArray.h"
#include "Platform/Models/Program/Program.h"

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

namespace platform::network {

/// The part of a function whose results are worth keeping from one prediction to the next, because it depends
/// on some of the inputs only and callers repeat those: a text decoder gets the same recording again for
/// every token.
struct ReusableWork {
    std::vector<std::size_t>
        inputs; ///< the inputs it depends on, counted without states; none: there is no such part
    std::vector<bool> operations; ///< by place in the function's body
};
ReusableWork findReusableWork(const Function& function);

/// Whether an operation multiplies an argument, matrices, by single vectors, and so can read it in half
/// precision.
bool isTimesVector(const Function& function, const Operation& operation, std::string_view argument);

/// Keeps in half precision what is reused and then only multiplied by vectors: reading it is all that such a
/// product takes.
void halveRepeated(Function& function);

/// A fingerprint of an array's elements, shape and type.
std::uint64_t fingerprint(const MLMultiArray& array);

} // namespace platform::network
