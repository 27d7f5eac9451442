#pragma once

#include "Platform/System/Path.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace platform {

/// An application as the user knows it. The identifier is that of its desktop entry
/// ("org.gnome.SoundRecorder"), unless the caller supplies another.
struct Application {
    std::string identifier;
    std::string name;

    bool operator==(const Application&) const = default;
};

/// Supplied by the caller: returns the application that an executable, a desktop entry or a package of this
/// name belongs to.
using KnownApplications = std::function<std::optional<Application>(const std::string& name)>;

/// Returns the application that a process or an executable belongs to, or nullopt if it's neither known nor
/// has a desktop entry. Reads files, so keep the result. Never fails. Thread-safe.
std::optional<Application> applicationOfProcess(std::int32_t pid, const KnownApplications& known);
std::optional<Application> applicationOfExecutable(const Path& path,
                                                   const std::vector<std::string>& arguments,
                                                   const KnownApplications& known);

/// Identifiers of the known applications with a desktop entry. Reads many files. Never fails. Thread-safe.
std::set<std::string> installedApplications(const KnownApplications& known);

/// Returns the file that a process runs: only its name if the path is hidden, empty without such a process.
Path executableOfProcess(std::int32_t pid);

} // namespace platform
