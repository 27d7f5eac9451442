#pragma once

#include "Platform/System/Path.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace platform {

/// An application as the user knows it. Its identifier is the name of its desktop entry, the file that puts
/// it into the menu: "org.gnome.SoundRecorder", for example. ApplicationLookup may supply another identifier.
struct Application {
    std::string identifier;
    std::string name;

    bool operator==(const Application&) const = default;
};

/// Supplied by the caller: returns the application to which an executable, a desktop entry or a package of
/// this name belongs, or nullopt if it isn't known.
using ApplicationLookup = std::function<std::optional<Application>(const std::string& name)>;

/// Returns the application that a process or an executable belongs to, or nullopt if it's neither known nor
/// has a desktop entry. Reads files, so keep the result. Never fails. Thread-safe.
std::optional<Application> applicationOfProcess(std::int32_t pid, const ApplicationLookup& lookUp);
std::optional<Application> applicationOfExecutable(const Path& path,
                                                   const std::vector<std::string>& arguments,
                                                   const ApplicationLookup& lookUp);

/// Returns the identifiers of the known applications that have a desktop entry. Reads many files. Never
/// fails. Thread-safe.
std::set<std::string> installedApplications(const ApplicationLookup& lookUp);

/// Returns the program file that a process runs. If the path is hidden, returns only the first 15 bytes of
/// the file's name. Empty if there is no such process.
Path executableOfProcess(std::int32_t pid);

} // namespace platform
