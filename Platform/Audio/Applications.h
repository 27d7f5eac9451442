#pragma once

#include "Platform/System/Path.h"

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace platform {

/// A program as its user knows it. Call applications and browsers carry the identifier by which the system
/// knows them on every desktop ("us.zoom.xos"); others that of their desktop entry
/// ("org.gnome.SoundRecorder").
struct Application {
    std::string identifier;
    std::string name;

    bool operator==(const Application&) const = default;
};

/// The application that a process, or an executable, belongs to; absent for what has no desktop entry and is
/// no known call application. Reads files: keep the answer. Never fails; any thread.
std::optional<Application> applicationOfProcess(std::int32_t pid);
std::optional<Application> applicationOfExecutable(const Path& path,
                                                   const std::vector<std::string>& arguments = {});

/// Identifiers of the call applications and browsers that have a desktop entry here. Reads many files. Never
/// fails; any thread.
std::set<std::string> installedApplications();

/// The file that a process runs; only its name where the process hides the rest; empty when there is none.
Path executableOfProcess(std::int32_t pid);

} // namespace platform
