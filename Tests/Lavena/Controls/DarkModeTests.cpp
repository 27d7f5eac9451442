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
    constexpr guint32 noPreference = 0, preferDark = 1, preferLight = 2;
    std::optional<guint32> preference = preferDark; // the desktop's answer; if empty, it hangs
    int requestsStartingTheDesktopService = 0;      // those that would start it if it weren't running
    test::BusService portal("org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop",
                            [&](std::string_view method, GVariant* arguments) -> GVariant* {
                                const char *space = nullptr, *key = nullptr;
                                g_variant_get(arguments, "(&s&s)", &space, &key);
                                EXPECT_EQ(std::string(method) + " " + space + " " + key,
                                          "Read org.freedesktop.appearance color-scheme");
                                if (portal.callMayStartService) ++requestsStartingTheDesktopService;
                                if (!preference) return nullptr;
                                return g_variant_new(
                                    "(v)", g_variant_new_variant(g_variant_new_uint32(*preference)));
                            });
    EXPECT_EQ(DarkMode::wanted(), true);
    preference = preferLight;
    EXPECT_EQ(DarkMode::wanted(), false);
    preference = noPreference;
    EXPECT_EQ(DarkMode::wanted(), std::nullopt);

    // watch() doesn't know the preference yet, so it asks the desktop for it.
    std::vector<bool> reported;
    preference = preferDark;
    DarkMode::watch(/*preference=*/std::nullopt, [&](bool isDark) { reported.push_back(isDark); });
    while (reported.empty()) application.processEvents(QEventLoop::WaitForMoreEvents);

    // It asks again whenever the window becomes active, and reports only changes. Unlike wanted(), it mustn't
    // start the desktop's service: the window may become active at logout, after the service has ended.
    for (const guint32 answer :
         {/*unchanged*/ preferDark, /*changed*/ noPreference, /*unchanged*/ noPreference}) {
        preference = answer;
        requestsStartingTheDesktopService = 0;
        application.applicationStateChanged(Qt::ApplicationActive);
        DarkMode::wanted(); // answered after the watcher's query
        application.processEvents();
        EXPECT_EQ(requestsStartingTheDesktopService, 1) << "only that of wanted()";
    }
    EXPECT_THAT(reported, testing::ElementsAre(true, false)) << "without a preference, windows are light";

    // The desktop tells when the preference changes while the window stays in front.
    preference = preferDark;
    portal.emitSignal("SettingChanged",
                      g_variant_new("(ssv)", "org.freedesktop.appearance", "color-scheme",
                                    g_variant_new_uint32(preferDark)),
                      "org.freedesktop.portal.Settings");
    while (reported.size() < 3) application.processEvents(QEventLoop::WaitForMoreEvents);
    EXPECT_TRUE(reported.back());

    preference.reset(); // the desktop hangs
    EXPECT_EQ(DarkMode::wanted(), std::nullopt);
}

} // namespace
