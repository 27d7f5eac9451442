#pragma once

#include "Platform/Models/MLModelConfiguration.h"

#include <string_view>

namespace platform {

/// Returns the enumerator's name, such as "cpuAndGPU"; "unknown" for a value outside the enumeration.
std::string_view nameOf(MLComputeUnits units);

} // namespace platform
