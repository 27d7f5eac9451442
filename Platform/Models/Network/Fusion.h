#pragma once

#include "Platform/Models/Program/Program.h"

namespace platform::network {

/// Joins operations that are computed quicker, and with less memory, in one go: attention, layer norms
/// spelled out as arithmetic, and what follows a product element by element. Results stay the same but for
/// rounding.
void fuseOperations(Function& function);

} // namespace platform::network
