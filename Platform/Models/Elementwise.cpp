#include "Platform/Models/Kernels.h"

namespace platform::network {

void addElementwise(KernelTable&) {}

} // namespace platform::network
