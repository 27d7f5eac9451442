#include "Platform/Desktop/Notifications.h"

#include "Platform/System/Date.h"
#include "Platform/Tasks/Cancellation.h"
#include "Tests/Platform/Desktop/BusService.h"
#include "Tests/Support/PrivateSessionBus.h"
#include "Tests/Support/Server.h"

#include <gmock/gmock.h>

#include <atomic>
#include <mutex>

using platform::SessionNotifications;
using testing::ElementsAre;

namespace {

constexpr const char* service = "org.freedesktop.Notifications";
constexpr const char* path = "/org/freedesktop/Notifications";

/// A list of texts that several threads may use.
class Texts {
public:
    void add(std::string text) {
        std::lock_guard lock(mutex_);
        texts_.push_back(std::move(text));
    }
    std::vector<std::string> all() const {
        std::lock_guard lock(mutex_);
        return texts_;
    }

private:
    mutable std::mutex mutex_;
    std::vector<std::string> texts_;
};

TEST(Notifications, ShowPlainTextAndReportClicks) {
    test::PrivateSessionBus bus;
    constexpr guint32 firstId = 11, secondId = 12, otherProgramsId = 99;
    Texts shown, clicked;
    bool supportsMarkup = true;
    test::BusService desktop(service, path, [&](std::string_view method, GVariant* arguments) {
        if (method == "GetCapabilities")
            return supportsMarkup ? g_variant_new_parsed("(['body', 'body-markup'],)")
                                  : g_variant_new_parsed("(['body'],)");
        const char *application, *icon, *title, *body;
        guint32 replaced;
        g_variant_get(arguments, "(&su&s&s&sasa{sv}i)", &application, &replaced, &icon, &title, &body,
                      nullptr, nullptr, nullptr);
        GVariant* hints = g_variant_get_child_value(arguments, 6);
        gboolean isSilent = FALSE;
        EXPECT_TRUE(g_variant_lookup(hints, "suppress-sound", "b", &isSilent) && isSilent);
        g_variant_unref(hints);
        shown.add(std::string(application) + "|" + title + "|" + body);
        return g_variant_new("(u)", shown.all().size() == 1 ? firstId : secondId);
    });

    SessionNotifications notifications("Lavena", "local.lavena.Lavena");
    notifications.setClickHandler(
        [&](const std::string& target, const std::string& token) { clicked.add(target + "|" + token); });
    notifications.post({"Call <b>", "1 < 2 & 3", "first"});
    test::waitUntil("a notification", [&] { return shown.all().size() == 1; });
    supportsMarkup = false;
    notifications.post({"Rozmowa zakończona", "1 < 2 & 3", "second"});
    test::waitUntil("the next", [&] { return shown.all().size() == 2; });
    EXPECT_THAT(shown.all(),
                ElementsAre("Lavena|Call <b>|1 &lt; 2 &amp; 3", "Lavena|Rozmowa zakończona|1 < 2 & 3"));

    desktop.emitSignal("ActionInvoked", g_variant_new("(us)", otherProgramsId, "default"));
    desktop.emitSignal("ActivationToken", g_variant_new("(us)", secondId, "token"));
    desktop.emitSignal("ActionInvoked", g_variant_new("(us)", secondId, "default"));
    desktop.emitSignal("NotificationClosed", g_variant_new("(uu)", firstId, 1));
    desktop.emitSignal("ActionInvoked", g_variant_new("(us)", firstId, "default")); // too late
    desktop.emitSignal("ActionInvoked", g_variant_new("(us)", secondId, "default"));
    test::waitUntil("the clicks", [&] { return clicked.all().size() == 2; });
    EXPECT_THAT(clicked.all(), ElementsAre("second|token", "second|"));
}

/// A desktop without notifications, or whose service hangs, delays neither the caller nor the program's exit.
TEST(Notifications, NeverBlockTheProgram) {
    const auto secondsToPost = [](int count) {
        const double start = platform::clocks::steadySeconds();
        {
            SessionNotifications notifications("Lavena", "local.lavena.Lavena");
            while (count-- > 0) notifications.post({"title", "body", ""});
        }
        return platform::clocks::steadySeconds() - start;
    };
    constexpr double maxSeconds = 4; // less than the time after which an answer is overdue
    test::PrivateSessionBus bus;
    EXPECT_LT(secondsToPost(100), maxSeconds) << "without a service";
    test::BusService silent(service, path, [](auto...) { return nullptr; });
    EXPECT_LT(secondsToPost(100), maxSeconds) << "with a service that hangs";
}

/// At login, the desktop may start later than the program.
TEST(Notifications, WaitForTheirService) {
    test::PrivateSessionBus bus;
    SessionNotifications notifications("Lavena", "local.lavena.Lavena");
    notifications.post({"title", "body", ""});
    platform::sleepSeconds(0.2); // by now it has found no service
    std::atomic<bool> isShown = false;
    test::BusService desktop(service, path, [&](std::string_view method, GVariant*) {
        isShown = method == "Notify";
        return isShown ? g_variant_new("(u)", 1) : g_variant_new_parsed("(@as [],)");
    });
    test::waitUntil("the notification", [&] { return isShown.load(); });
}

/// A notification that is posted as the program ends still appears.
TEST(Notifications, AreSentEvenIfTheProgramEnds) {
    test::PrivateSessionBus bus;
    Texts shown;
    test::BusService desktop(service, path, [&](std::string_view method, GVariant*) {
        shown.add(std::string(method));
        return method == "Notify" ? g_variant_new("(u)", 1) : g_variant_new_parsed("(@as [],)");
    });
    SessionNotifications("Lavena", "local.lavena.Lavena").post({"title", "body", ""});
    EXPECT_THAT(shown.all(), ElementsAre("GetCapabilities", "Notify"));
}

} // namespace
