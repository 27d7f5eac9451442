#include "Platform/Desktop/StayingAwake.h"

#include "Platform/Process/ChildProcess.h"
#include "Tests/Platform/Desktop/BusService.h"
#include "Tests/Support/PrivateSessionBus.h"
#include "Tests/Support/Server.h"

#include <algorithm>

namespace {

/// The desktop honours the request until the connection that made it is closed.
TEST(StayingAwake, LastsAsLongAsTheResult) {
    const test::PrivateSessionBus bus;
    const auto connections = [] {
        const auto names =
            platform::run({.program = "/usr/bin/dbus-send",
                           .arguments = {"--session", "--print-reply", "--dest=org.freedesktop.DBus", "/",
                                         "org.freedesktop.DBus.ListNames"}},
                          "")
                .output;
        return std::count(names.begin(), names.end(), ':'); // each connection has a name like ":1.5"
    };
    const auto before = connections();
    EXPECT_FALSE(platform::stayAwake("lavena", "Transcribing")) << "nobody to ask";
    std::string asked;
    const auto agree = [&](std::string_view method, GVariant* arguments) {
        const platform::desktop::Text text(g_variant_print(arguments, FALSE));
        asked = std::string(method) + text.get();
        return g_variant_new("(o)", "/request");
    };
    const test::BusService desktop("org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop",
                                   agree);
    const auto connectionsWithDesktop = before + 1;
    auto awake = platform::stayAwake("lavena", "Transcribing");
    EXPECT_TRUE(awake);
    EXPECT_EQ(asked, "Inhibit('', 4, {'reason': <'Transcribing'>})");
    test::waitUntil("the request's connection", [&] { return connections() == connectionsWithDesktop + 1; });
    awake.reset();
    test::waitUntil("the end of the request", [&] { return connections() == connectionsWithDesktop; });

    // The portal doesn't know the name of a program that was started in a terminal, and GNOME requires one.
    const test::BusService gnome("org.gnome.SessionManager", "/org/gnome/SessionManager", agree);
    EXPECT_TRUE(platform::stayAwake("lavena", "Transcribing"));
    EXPECT_EQ(asked, "Inhibit('lavena', 0, 'Transcribing', 4)");
}

} // namespace
