#pragma once

#include "Platform/System/Path.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace platform {

/// A program as its user knows it, with the identifier of its desktop entry ("org.gnome.SoundRecorder")
/// unless the caller knows another.
struct Application {
    std::string identifier;
    std::string name;

    bool operator==(const Application&) const = default;
};

/// The caller's own: the application that an executable, a desktop entry or a package of this name belongs
/// to.
using KnownApplications = std::function<std::optional<Application>(const std::string& name)>;

/// The application that a process, or an executable, belongs to; absent for what is neither known nor has a
/// desktop entry. Reads files: keep the answer. Never fails; any thread.
std::optional<Application> applicationOfProcess(std::int32_t pid, const KnownApplications& known);
std::optional<Application> applicationOfExecutable(const Path& path,
                                                   const std::vector<std::string>& arguments,
                                                   const KnownApplications& known);

/// Identifiers of the known ones that have a desktop entry here. Reads many files. Never fails; any thread.
std::set<std::string> installedApplications(const KnownApplications& known);

/// The file that a process runs; only its name where the process hides the rest; empty when there is none.
Path executableOfProcess(std::int32_t pid);

} // namespace platform
