#pragma once

#include "Platform/Models/Program/Program.h"

#include <string_view>
#include <vector>

namespace platform::network {

class WeightFiles;

/// Parses the text of "model.mil", a model's program in version 1.x of its language. Checks that every name
/// is defined before its use and that every constant matches its type. Throws `MLModelError`, usually with
/// the line number. The text is untrusted.
std::vector<Function> parseProgram(std::string_view text, WeightFiles& files);

} // namespace platform::network
