#pragma once

#include "Platform/Models/Program/Program.h"

#include <string_view>

namespace platform::network {

/// Sets the program's `descriptions` and `defaultFunction` from `metadata`, the text of metadata.json, which
/// may be empty. What it lacks is taken from the program. Flexible shapes that only metadata.json declares
/// are copied to the program. Throws `MLModelError` if the metadata is invalid or contradicts the program.
void addMetadata(Program& program, std::string_view metadata);

} // namespace platform::network
