#pragma once

#include "Platform/Models/Program/Program.h"

#include <string_view>

namespace platform::network {

/// Sets the descriptions of a program's functions from the text of metadata.json, which may be empty. They
/// are completed from the program and checked against it. Flexible shapes that only one of the two declares
/// are copied to the other. Throws `MLModelError`.
void describe(Program& program, std::string_view text);

} // namespace platform::network
