#pragma once

#include "Platform/System/Environment.h"
#include "Platform/System/Path.h"

#include <map>
#include <string>

namespace lavena::LavenaPaths {

/// Returns $LAVENA_DB if set, otherwise "Lavena/lavena.sqlite" in the user's folder for application data.
platform::Path
databasePath(const std::map<std::string, std::string>& environment = platform::environment::all());

} // namespace lavena::LavenaPaths
