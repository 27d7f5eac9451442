#pragma once

#include "Platform/Models/Program/Program.h"

namespace platform::network {

/// Changes a function so that it reads some half-precision inputs directly from the caller's memory. These
/// are inputs that are only split into parts and multiplied by vectors, such as the caches of a text decoder
/// after `fuseOperations`. Copying them would take longer than the products.
void markInputsReadInPlace(Function& function);

} // namespace platform::network
