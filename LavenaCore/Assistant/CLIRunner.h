#pragma once

#include "LavenaCore/Assistant/CLIProgram.h"
#include "Platform/System/Path.h"

#include <functional>
#include <optional>
#include <string>
#include <string_view>

namespace lavena::CLIRunner {

/// Runs a program to its end in an empty folder of its own. Writes `input` to it and calls `onLine` on the
/// caller's thread with each line of its output as it arrives, without the line feed. `path` is the program's
/// PATH, by default CLILocator::shellPath(), preceded by the program's folder if that isn't in it.
///
/// Throws CLIRunError, `failed`, for any exit status but 0; platform::LaunchError or platform::FileError if
/// it can't start. Cancelling the task asks the program to end, waits until it has, and throws
/// platform::CancellationError.
void run(const platform::Path& executable, const CLIProgram& program, std::string_view input,
         const std::optional<std::string>& path, const std::function<void(std::string_view)>& onLine);

} // namespace lavena::CLIRunner
