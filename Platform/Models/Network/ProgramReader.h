#pragma once

#include "Platform/Models/Program/Program.h"

#include <filesystem>

namespace platform::network {

/// Reads the program of a model from a folder "<name>.mlmodelc" or a package "<name>.mlpackage". Checks that
/// every name is defined before its use and every constant is inside its file. Throws `MLModelError`:
/// missing, damaged or unsupported. The files are untrusted.
Program readProgram(const std::filesystem::path& location);

} // namespace platform::network
