#pragma once

#include "Platform/Models/MLModelConfiguration.h"

#include <string_view>

namespace platform {

/// "cpuAndGPU", as the code has it; "unknown" for a value outside the enumeration.
std::string_view nameOf(MLComputeUnits units);

} // namespace platform
