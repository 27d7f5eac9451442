#include "Platform/Models/Kernels.h"

namespace platform::network {

void addReductions(KernelTable&) {}

} // namespace platform::network
