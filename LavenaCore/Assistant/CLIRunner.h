#pragma once

#include "LavenaCore/Assistant/CLIProgram.h"
#include "Platform/System/Path.h"

#include <functional>
#include <optional>
#include <string>
#include <string_view>

namespace lavena::CLIRunner {

/// Runs the executable with the arguments, variables and files that `program` lists, in a temporary folder of
/// its own. Returns when it has ended. `input` is its standard input. `onLine` is called on the caller's
/// thread with each line of output, without its line feed.
///
/// `searchPath` is the program's variable PATH. Without it, the program gets CLILocator::shellPath(),
/// followed by this process's own PATH. If shellPath() lacks the program's own folder, that folder comes
/// first.
///
/// Throws CLIRunError (`failed`), platform::LaunchError, platform::FileError, platform::CancellationError and
/// LineTooLong, and rethrows the exceptions of `onLine`.
void run(const platform::Path& executable, const CLIProgram& program, std::string_view input,
         const std::optional<std::string>& searchPath, const std::function<void(std::string_view)>& onLine);

} // namespace lavena::CLIRunner
