#pragma once

#include "Platform/Models/Program/Program.h"

namespace platform::network {

/// Fuses operations that are faster and need less memory in one go: attention, layer norms written out as
/// arithmetic, and element-wise operations after a product. Results differ only by rounding.
void fuseOperations(Function& function);

} // namespace platform::network
