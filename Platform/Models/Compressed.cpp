#include "Platform/Models/Kernels.h"

namespace platform::network {

void addCompressed(KernelTable&) {}

} // namespace platform::network
