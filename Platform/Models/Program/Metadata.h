#pragma once

#include "Platform/Models/Program/Program.h"

#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace platform::network {

/// What metadata.json says of each function, completed and checked by the program; `text` is empty when the
/// file is absent. Flexible shapes that only one of the two knows are given to the other. Throws
/// `MLModelError`.
std::map<std::string, MLModelDescription> describe(std::vector<Function>& functions, std::string_view text);

} // namespace platform::network
