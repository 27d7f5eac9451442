#include "Platform/Models/Kernels.h"

namespace platform::network {

void addRecurrent(KernelTable&) {}

} // namespace platform::network
