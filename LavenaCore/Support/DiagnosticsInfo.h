#pragma once

#include <optional>
#include <string>

namespace lavena {

/// Facts about an installation that support staff need. All texts are ready to print.
struct DiagnosticsInfo {
    std::string appVersion, build, macOS, hardware; ///< `macOS` names the operating system, whichever it is
    std::string speechModel, modelStatus, language;
    std::string microphone, systemAudio; ///< states of the permissions
    bool autoRecord = false;
    int autoAppsCount = 0;
    bool identifySpeakers = false;
    std::string chatEngine;
    bool hasAPIKey = false;
    std::optional<std::string> lastError;

    bool operator==(const DiagnosticsInfo&) const = default;

    std::string report() const;
};

} // namespace lavena
