#pragma once

#include "Platform/System/Environment.h"
#include "Platform/System/Path.h"

#include <map>
#include <string>

namespace lavena::LavenaPaths {

/// $LAVENA_DB, else "Lavena/lavena.sqlite" where the user's programs keep their data.
platform::Path
databasePath(const std::map<std::string, std::string>& environment = platform::environment::all());

} // namespace lavena::LavenaPaths
