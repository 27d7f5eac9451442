#include "LavenaCore/Support/DiagnosticsInfo.h"

#include <gtest/gtest.h>

namespace {

TEST(DiagnosticsInfoTests, ReportsInAFewLines) {
    lavena::DiagnosticsInfo info{"1.2",   "7",       "Debian GNU/Linux 12 (bookworm)",
                                 "Model", "small",   "ready",
                                 "pl",    "granted", "denied",
                                 true,    1,         false,
                                 "API",   false,     ""};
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
