#pragma once

#include <optional>
#include <string>

namespace lavena {

/// Facts about an installation that support staff need. All texts are ready to print.
struct DiagnosticsInfo {
    /// Despite its name, `macOS` is the name and version of any operating system.
    std::string appVersion, build, macOS, hardware;
    std::string speechModel, modelStatus, language;
    std::string microphone, systemAudio; ///< states of the permissions
    bool autoRecord = false;
    int autoAppsCount = 0; ///< number of applications whose calls are transcribed automatically
    bool identifySpeakers = false;
    std::string chatEngine;
    bool hasAPIKey = false;
    std::optional<std::string> lastError;

    bool operator==(const DiagnosticsInfo&) const = default;

    std::string report() const;
};

} // namespace lavena
