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
/// The same, but asks the shell every time.
std::string readShellPath();

/// Returns the first executable file of that name: in `path`, then in the folders where such programs install
/// themselves, then in this process's own PATH, then in nvm's folders.
std::optional<platform::Path> find(std::string_view name, std::string_view path);

} // namespace lavena::CLILocator
