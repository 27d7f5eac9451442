#pragma once

#include "Platform/System/Path.h"

#include <optional>
#include <string>
#include <string_view>

/// Finds the local AI programs, which may be installed where only the user's shell looks.
namespace lavena::CLILocator {

/// The PATH of the user's login shell, and the usual folders behind it. The first call asks the shell, which
/// may take 5 seconds; later ones return the same text. Throws platform::CancellationError only.
const std::string& shellPath();
/// Asks the shell anew.
std::string readShellPath();

/// The first executable file of that name along `path`, then in the folders where such programs install
/// themselves, then along this process's own PATH, then in nvm's.
std::optional<platform::Path> find(std::string_view name, std::string_view path);

} // namespace lavena::CLILocator
