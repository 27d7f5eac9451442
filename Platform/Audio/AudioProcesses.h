#pragma once

#include "Platform/Audio/Applications.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace platform {

/// A process that has audio streams, even if they are paused.
struct AudioProcess {
    std::optional<std::int32_t> pid; ///< nullopt if it can't be determined
    /// The identifier of a known application. For any other, it's what the process reports about itself: an
    /// identifier or the name of its executable.
    std::string identifier;
    bool input = false;  ///< records from a microphone; a level meter doesn't count
    bool output = false; ///< plays, and is not paused

    bool operator==(const AudioProcess&) const = default;
};

/// Returns all processes that have audio streams, sorted by process ID. Never fails: what can't be determined
/// is missing or false. Takes a few milliseconds, or half a minute if the sound server hangs, so don't call
/// it on the UI thread. Thread-safe.
std::vector<AudioProcess> audioProcesses(const ApplicationLookup& lookUp);

} // namespace platform
