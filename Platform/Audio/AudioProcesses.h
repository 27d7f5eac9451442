#pragma once

#include "Platform/Audio/Applications.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace platform {

/// A process that holds sound streams now.
struct AudioProcess {
    std::optional<std::int32_t> pid; ///< absent where the sound server doesn't know it
    /// That of a known application, else what the process says of itself: an identifier or its executable's
    /// name.
    std::string identifier;
    bool input = false;  ///< records from a microphone; a level meter doesn't count
    bool output = false; ///< plays, and is not paused

    bool operator==(const AudioProcess&) const = default;
};

/// All of them, by process id. What cannot be asked is missing or false; never fails. Any thread but a
/// window's: it takes a few milliseconds, and half a minute where the sound server hangs.
std::vector<AudioProcess> audioProcesses(const KnownApplications& known);

} // namespace platform
