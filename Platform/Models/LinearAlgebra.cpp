#include "Platform/Models/Kernels.h"

namespace platform::network {

void addLinearAlgebra(KernelTable&) {}

} // namespace platform::network
