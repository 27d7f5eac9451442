#pragma once

#include "Platform/Models/Program/Program.h"

#include <string_view>

namespace platform::network {

/// Sets the descriptions of a program's functions from `text`, the contents of metadata.json, which may be
/// empty. What is missing there is taken from the program. Flexible shapes that only one of the two declares
/// are copied to the other. Throws `MLModelError` if the text is invalid or contradicts the program.
void describe(Program& program, std::string_view text);

} // namespace platform::network
