#pragma once

#include "Platform/Models/Program/Program.h"

namespace platform::network {

/// Has inputs in half precision whose parts are only multiplied by vectors read where the caller holds them:
/// a decoder's caches, once its operations are fused. Copying them takes longer than all else that is done
/// with them.
void readInputsInPlace(Function& function);

} // namespace platform::network
