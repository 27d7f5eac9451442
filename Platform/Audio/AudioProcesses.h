#pragma once

#include "Platform/System/Path.h"

#include <cstdint>
#include <optional>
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

/// A process that holds sound streams now.
struct AudioProcess {
    std::optional<std::int32_t> pid; ///< absent where the sound server doesn't know it
    std::string
        identifier;      ///< as for Application; empty when the process belongs to none known by its streams
    bool input = false;  ///< records from a microphone; a level meter on an output doesn't count
    bool output = false; ///< plays, and is not paused

    bool operator==(const AudioProcess&) const = default;
};

/// All of them, ordered by when they came to the sound server. What cannot be asked is missing or false;
/// never fails. Any thread; takes a few milliseconds.
std::vector<AudioProcess> audioProcesses();

/// The application that a process, or an executable, belongs to; absent for what has no desktop entry and is
/// no known call application. Reads files: keep the answer. Never fails; any thread.
std::optional<Application> applicationOfProcess(std::int32_t pid);
std::optional<Application> applicationOfExecutable(const Path& path);

} // namespace platform
