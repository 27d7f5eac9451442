#pragma once

#include "Platform/Models/Program/Program.h"

#include <string_view>

namespace platform::network {

/// Gives a program the descriptions of its functions, from the text of metadata.json, completed and checked
/// by the program itself; the text may be empty. Flexible shapes that only one of the two knows are given to
/// the other. Throws `MLModelError`.
void describe(Program& program, std::string_view text);

} // namespace platform::network
