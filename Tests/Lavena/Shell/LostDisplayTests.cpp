#include "Lavena/Shell/LostDisplay.h"

#include "Tests/Lavena/OffscreenApplication.h"
#include "Tests/Support/InstalledProgram.h"

#include <glib.h>
#include <gmock/gmock.h>

using namespace lavena;

/// After these messages GTK ends the program. Lavena must save the last words of a call before that.
TEST(LostDisplayTests, RecognisesGtksMessages) {
    test::offscreenApplication();
    const auto isLostAfter = [](const char* line) {
        bool isLost = false;
        whenDisplayIsLost([&] { isLost = true; });
        g_log("Gdk", G_LOG_LEVEL_MESSAGE, "%s", line);
        whenDisplayIsLost(nullptr);
        return isLost;
    };
    EXPECT_TRUE(isLostAfter("Error reading events from display: Broken pipe"));
    EXPECT_TRUE(isLostAfter("Error flushing display: Broken pipe"));
    EXPECT_TRUE(isLostAfter("Error 32 (Broken pipe) dispatching to Wayland display."));
    EXPECT_TRUE(isLostAfter("Lost connection to Wayland compositor."));
    EXPECT_FALSE(isLostAfter("Error writing selection data: Broken pipe"));
}

TEST(LostDisplayTests, ReportsAMissingDisplay) {
    test::InstalledProgram lavena{LAVENA};
    lavena.environment = {{"DISPLAY", ""}, {"WAYLAND_DISPLAY", ""}, {"QT_QPA_PLATFORM", ""}};
    const auto ended = lavena.run({});
    EXPECT_EQ(ended.exit, (platform::ChildProcess::Exit{1, 0}));
    EXPECT_THAT(ended.errors, testing::HasSubstr("Lavena needs a display."));
}
