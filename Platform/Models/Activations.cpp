#include "Platform/Models/Kernels.h"

namespace platform::network {

void addActivations(KernelTable&) {}

} // namespace platform::network
