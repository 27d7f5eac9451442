#pragma once

#include <optional>
#include <string>

namespace lavena {

/// What a support person needs to know of an installation. The texts come ready-worded.
struct DiagnosticsInfo {
    std::string appVersion, build, macOS, hardware;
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
