#pragma once

#include "Platform/Models/Network/Evaluation.h"

#include <map>
#include <memory>
#include <string>

namespace platform::network {

/// The compressed weights that functions of one folder have unpacked, by what they were made of.
using UnpackedWeights = std::map<std::string, std::weak_ptr<const Constant>>;

/// Replaces every operation that depends on constants alone by its results. A weight stored in half precision
/// behind a `cast` stays as it is stored. Large weights of products go to 8 bits if `constants.eightBitWidth`
/// allows it.
void foldConstants(Function& function, DerivedConstants& constants, UnpackedWeights& unpacked);

/// Gives the block of an operation what has become constant around it.
void takeConstants(Function& block, const Function& around);

/// Reads every constant that the function still needs: from then on it doesn't depend on the weight files.
void keepConstants(const Function& function);

} // namespace platform::network
