#pragma once

#include <optional>
#include <string>

namespace lavena {

/// What support needs to know about an installation. The caller supplies the texts ready to print.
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
