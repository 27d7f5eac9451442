#pragma once

#include "Platform/Models/Program/Program.h"

namespace platform::network {

/// Lets kernels read half-precision inputs directly from the caller's memory if their parts are only
/// multiplied by vectors. That is the case for a decoder's caches once its operations are fused. Copying them
/// would take longer than everything else that is done with them.
void readInputsInPlace(Function& function);

} // namespace platform::network
