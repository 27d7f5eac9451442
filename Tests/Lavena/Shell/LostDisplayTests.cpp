#include "Lavena/Shell/LostDisplay.h"

#include "Tests/Lavena/OffscreenApplication.h"

#include <glib.h>
#include <gtest/gtest.h>

using namespace lavena;

/// After these words it ends the program, and with it what was just said.
TEST(LostDisplayTests, GtkOnWaylandOnlyWritesALine) {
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
