#pragma once

#include "Platform/Models/Network/Evaluation.h"

#include <map>
#include <memory>
#include <string>

namespace platform::network {

/// Weights that were unpacked or converted for one function of a model and can be shared by its other
/// functions. The key identifies the stored weights and what was done with them.
using UnpackedWeights = std::map<std::string, std::weak_ptr<const Constant>>;

/// Replaces operations that depend only on constants by their results. A half-precision weight stays in half
/// precision even if a `cast` follows it. Large weights of products are converted to 8 bits if
/// `constants.minQuantizedMatrixWidth` allows it.
void foldConstants(Function& function, DerivedConstants& constants, UnpackedWeights& unpackedWeights);

/// Turns parameters of an operation's block into constants. This concerns parameters that stand for a value
/// of the enclosing function, if that value has become constant.
void propagateConstants(Function& block, const Function& enclosing);

/// Reads every constant that the function still needs, so that it no longer depends on the weight files.
void loadConstants(const Function& function);

} // namespace platform::network
