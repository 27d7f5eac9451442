#pragma once

#include "Platform/System/Path.h"

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace lavena::CLIRunner {

/// What a program finds beside its input, and what it leaves.
struct Surroundings {
    std::map<std::string, std::string> environment; ///< goes before this process's own
    std::map<std::string, std::string> files;       ///< the texts, by their paths in its folder
    /// Removes what it keeps elsewhere of its work in that folder, which is gone by then. Never throws.
    std::function<void(const platform::Path& workFolder)> removeTraces;
};

/// Runs a program to its end in an empty folder of its own, writes `input` to it and hands on each line of
/// its output, without the line feed, as it arrives, on the caller's thread. Without `path` the program gets
/// CLILocator::shellPath(), behind its own folder if that isn't there.
///
/// Throws CLIRunError, `failed`, for any exit status but 0; platform::LaunchError and platform::FileError
/// when it can't start. A cancelled task asks the program to end, waits until it has, and gets
/// platform::CancellationError.
void run(const platform::Path& executable, const std::vector<std::string>& arguments, std::string_view input,
         const std::optional<std::string>& path, const std::function<void(std::string_view)>& onLine,
         const Surroundings& surroundings = {});

} // namespace lavena::CLIRunner
