#include "LavenaCore/Support/DiagnosticsInfo.h"

#include <fmt/format.h>

namespace lavena {

std::string DiagnosticsInfo::report() const {
    const auto state = [](bool isOn) { return isOn ? "on" : "off"; };
    std::string text = fmt::format("Lavena {} ({})\n"
                                   "{}, {}\n"
                                   "Speech model: {} [{}], language: {}\n"
                                   "Permissions: microphone {}, system audio {}\n"
                                   "Automatic transcription: {} ({} apps)\n"
                                   "Speaker identification: {}\n"
                                   "Chat: {}, API key: {}",
                                   appVersion, build, macOS, hardware, speechModel, modelStatus, language,
                                   microphone, systemAudio, state(autoRecord), autoAppsCount,
                                   state(identifySpeakers), chatEngine, hasAPIKey ? "set" : "not set");
    if (lastError && !lastError->empty()) text += "\nLast error: " + *lastError;
    return text;
}

} // namespace lavena
