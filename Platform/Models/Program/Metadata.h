#pragma once

#include "Platform/Models/Program/Program.h"

#include <string_view>

namespace platform::network {

/// Sets the descriptions of a program's functions from `metadata`, the text of metadata.json, which may be
/// empty. What it lacks is taken from the program. Flexible shapes that only metadata.json declares are
/// copied to the program. Throws `MLModelError` if the metadata is invalid or contradicts the program.
void describe(Program& program, std::string_view metadata);

} // namespace platform::network
