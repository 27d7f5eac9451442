#pragma once

#include "LavenaCore/Assistant/CLIProgram.h"
#include "Platform/System/Path.h"

#include <functional>
#include <optional>
#include <string>
#include <string_view>

namespace lavena::CLIRunner {

/// Runs a program to its end in an empty folder of its own, writes `input` to it and hands on each line of
/// its output, without the line feed, as it arrives, on the caller's thread. Without `path` the program gets
/// CLILocator::shellPath(), behind its own folder if that isn't there.
///
/// Throws CLIRunError, `failed`, for any exit status but 0; platform::LaunchError and platform::FileError
/// when it can't start. A cancelled task asks the program to end, waits until it has, and gets
/// platform::CancellationError.
void run(const platform::Path& executable, const CLIProgram& program, std::string_view input,
         const std::optional<std::string>& path, const std::function<void(std::string_view)>& onLine);

} // namespace lavena::CLIRunner
