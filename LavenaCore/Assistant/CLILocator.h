#pragma once

#include "Platform/System/Path.h"

#include <optional>
#include <string>
#include <string_view>

/// Finds the local AI programs, which may be installed in folders that only the user's shell knows.
namespace lavena::CLILocator {

/// Returns the PATH of the user's login shell, followed by the usual folders. The first call asks the shell,
/// which may take 5 seconds; later ones return the same text. Throws only platform::CancellationError.
const std::string& shellPath();
/// Returns the same as shellPath(), but asks the shell at every call.
std::string readShellPath();

/// Returns the first executable file with that name, or nothing. Searches the folders of `shellPath` first,
/// then those where such programs install themselves, then this process's own PATH. The folders of nvm, a
/// version manager for Node, come last.
std::optional<platform::Path> find(std::string_view name, std::string_view shellPath);

} // namespace lavena::CLILocator
