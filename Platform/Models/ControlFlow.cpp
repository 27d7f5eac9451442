#include "Platform/Models/Kernels.h"

namespace platform::network {

void addControlFlow(KernelTable&) {}

} // namespace platform::network
