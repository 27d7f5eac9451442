#pragma once

#include "Platform/Audio/Applications.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace platform {

/// A process that currently has audio streams.
struct AudioProcess {
    std::optional<std::int32_t> pid; ///< nullopt if the sound server doesn't know it
    /// That of a known application, otherwise what the process reports: an identifier or the name of its
    /// executable.
    std::string identifier;
    bool input = false;  ///< records from a microphone; a level meter doesn't count
    bool output = false; ///< plays, and is not paused

    bool operator==(const AudioProcess&) const = default;
};

/// Returns them sorted by process ID. What cannot be determined is missing or false; never fails. Not for the
/// UI thread: takes a few milliseconds, or half a minute if the sound server hangs. Thread-safe.
std::vector<AudioProcess> audioProcesses(const KnownApplications& known);

} // namespace platform
