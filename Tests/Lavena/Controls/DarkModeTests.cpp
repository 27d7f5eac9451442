#include "Lavena/Controls/DarkMode.h"

#include "Tests/Platform/Desktop/BusService.h" // before Qt, which defines "signals" as a macro
#include "Tests/Support/PrivateSessionBus.h"

#include "Tests/Lavena/OffscreenApplication.h"

#include <gmock/gmock.h>

using namespace lavena;

namespace {

TEST(DarkModeTests, FollowsTheDesktopsSetting) {
    const test::PrivateSessionBus bus;
    QApplication& application = test::offscreenApplication();
    std::optional<guint32> scheme = 1;
    int starts = 0;
    test::BusService portal("org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop",
                            [&](std::string_view method, GVariant* arguments) -> GVariant* {
                                const char *space = nullptr, *key = nullptr;
                                g_variant_get(arguments, "(&s&s)", &space, &key);
                                EXPECT_EQ(std::string(method) + " " + space + " " + key,
                                          "Read org.freedesktop.appearance color-scheme");
                                starts += portal.starts;
                                if (!scheme) return nullptr;
                                return g_variant_new("(v)",
                                                     g_variant_new_variant(g_variant_new_uint32(*scheme)));
                            });
    EXPECT_EQ(DarkMode::wanted(), true);
    scheme = 2;
    EXPECT_EQ(DarkMode::wanted(), false);
    scheme = 0;
    EXPECT_EQ(DarkMode::wanted(), std::nullopt);

    std::vector<bool> reported;
    scheme = 1; // the service started too late for the first query
    DarkMode::watch(std::nullopt, [&](bool isDark) { reported.push_back(isDark); });
    while (reported.empty()) application.processEvents(QEventLoop::WaitForMoreEvents);
    for (const guint32 now : {1, 0, 0}) {
        scheme = now;
        starts = 0;
        application.applicationStateChanged(Qt::ApplicationActive);
        DarkMode::wanted(); // answered after the watcher's query
        application.processEvents();
        EXPECT_EQ(starts, 1) << "wanted() alone may: at logout the service would come up anew";
    }
    EXPECT_THAT(reported, testing::ElementsAre(true, false)) << "no wish any more: light again";

    scheme = 1; // changed while the window stays in front
    portal.emitSignal(
        "SettingChanged",
        g_variant_new("(ssv)", "org.freedesktop.appearance", "color-scheme", g_variant_new_uint32(1)),
        "org.freedesktop.portal.Settings");
    while (reported.size() < 3) application.processEvents(QEventLoop::WaitForMoreEvents);
    EXPECT_TRUE(reported.back());

    scheme.reset(); // a desktop that hangs
    EXPECT_EQ(DarkMode::wanted(), std::nullopt);
}

} // namespace
