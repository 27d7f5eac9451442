#include "Platform/Models/Kernels.h"

namespace platform::network {

void addNormalizations(KernelTable&) {}

} // namespace platform::network
