#include "LavenaCore/Support/DiagnosticsInfo.h"

#include <gtest/gtest.h>

namespace {

TEST(DiagnosticsInfoTests, ReportsInAFewLines) {
    lavena::DiagnosticsInfo info{.appVersion = "1.2",
                                 .build = "7",
                                 .macOS = "Debian GNU/Linux 12 (bookworm)", // the system, whichever it is
                                 .hardware = "Model",
                                 .speechModel = "small",
                                 .modelStatus = "ready",
                                 .language = "pl",
                                 .microphone = "granted",
                                 .systemAudio = "denied",
                                 .autoRecord = true,
                                 .autoAppsCount = 1,
                                 .identifySpeakers = false,
                                 .chatEngine = "API",
                                 .hasAPIKey = false,
                                 .lastError = ""};
    const std::string report = "Lavena 1.2 (7)\n"
                               "Debian GNU/Linux 12 (bookworm), Model\n"
                               "Speech model: small [ready], language: pl\n"
                               "Permissions: microphone granted, system audio denied\n"
                               "Automatic transcription: on (1 apps)\n"
                               "Speaker identification: off\n"
                               "Chat: API, API key: not set";
    EXPECT_EQ(info.report(), report);
    info.lastError = "No {} disk";
    EXPECT_EQ(info.report(), report + "\nLast error: No {} disk");
}

} // namespace
