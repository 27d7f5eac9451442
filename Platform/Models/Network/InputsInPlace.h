#pragma once

#include "Platform/Models/Program/Program.h"

namespace platform::network {

/// Lets kernels read some half-precision inputs directly from the caller's memory. Such an input is split
/// into parts, and each part is only multiplied by vectors. The caches of a text decoder are used like this
/// after `fuseOperations`. Copying them would take longer than the products.
void readInputsInPlace(Function& function);

} // namespace platform::network
