#pragma once

#include "LavenaCore/Assistant/CLIProgram.h"
#include "Platform/System/Path.h"

#include <functional>
#include <optional>
#include <string>
#include <string_view>

namespace lavena::CLIRunner {

/// Runs a program in a temporary folder of its own, and returns when it has ended. `input` is the program's
/// standard input. `onLine` is called on the caller's thread with each line of output, without its line feed.
///
/// `path` is the program's PATH. If empty, the program gets CLILocator::shellPath(), followed by this
/// process's own PATH. If the program's folder isn't in the shell's PATH, that folder comes first.
///
/// Throws CLIRunError (`failed`), platform::LaunchError, platform::FileError, platform::CancellationError and
/// LineTooLong, and rethrows the exceptions of `onLine`.
void run(const platform::Path& executable, const CLIProgram& program, std::string_view input,
         const std::optional<std::string>& path, const std::function<void(std::string_view)>& onLine);

} // namespace lavena::CLIRunner
