#include "Platform/Models/Kernels.h"

namespace platform::network {

void addDataMovement(KernelTable&) {}

} // namespace platform::network
