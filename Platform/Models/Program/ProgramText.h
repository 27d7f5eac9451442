#pragma once

#include "Platform/Models/Program/Program.h"

#include <string_view>
#include <vector>

namespace platform::network {

class WeightFiles;

/// Reads the functions of a program's text, version 1.0 or later. Every name is defined before its use, every
/// constant holds what its type says. Throws `MLModelError` with the line. The text is untrusted.
std::vector<Function> parseProgram(std::string_view text, WeightFiles& files);

} // namespace platform::network
