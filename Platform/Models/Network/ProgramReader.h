#pragma once

#include "Platform/Models/Program/Program.h"

#include <filesystem>

namespace platform::network {

/// Reads and checks a compiled folder or a package: every name is defined before its use, every constant lies
/// inside its file. Throws `MLModelError`: missing, damaged or unsupported. The files are untrusted.
Program readProgram(const std::filesystem::path& location);

} // namespace platform::network
