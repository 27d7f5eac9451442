#include "Tests/Platform/Desktop/BusService.h" // before Qt, for which "signals" is a keyword

#include "Lavena/Shell/LogoutWarning.h"
#include "LavenaCore/Storage/Database.h"
#include "Tests/Lavena/Model/ScriptedApplication.h"
#include "Tests/Lavena/OffscreenApplication.h"
#include "Tests/Support/PrivateSessionBus.h"
#include "Tests/Support/Server.h"

using namespace lavena;

namespace {

class LogoutWarningTests : public ScriptedApplication {
protected:
    GVariant* answer(std::string_view method, GVariant* arguments) {
        const std::lock_guard lock(mutex);
        if (method == "Inhibit") {
            const char *entry = nullptr, *reason = nullptr;
            guint32 window = 0, what = 0;
            g_variant_get(arguments, "(&su&su)", &entry, &window, &reason, &what);
            EXPECT_EQ(entry, std::string("local.lavena.Lavena")) << "else GNOME's question leaves it out";
            EXPECT_EQ(what, 1u) << "a logout, not the computer's sleep";
            shown[++warnings] = reason;
            return g_variant_new("(u)", warnings);
        }
        EXPECT_EQ(method, "Uninhibit");
        guint32 number = 0;
        g_variant_get(arguments, "(u)", &number);
        EXPECT_EQ(shown.erase(number), 1u);
        return nullptr;
    }
    /// Until there have been so many warnings, and the user would read this one, or none.
    void waitFor(guint32 count, const std::string& reason) {
        test::waitUntil(reason, [&] {
            application.processEvents();
            const std::lock_guard lock(mutex);
            return warnings == count &&
                   (shown.empty() ? reason.empty() : shown.size() == 1 && shown.begin()->second == reason);
        });
    }

    std::mutex mutex;
    guint32 warnings = 0;
    std::map<guint32, std::string> shown; ///< by the number that takes it back
    const test::PrivateSessionBus bus;
    QApplication& application = test::offscreenApplication();
    const test::BusService manager{"org.gnome.SessionManager", "/org/gnome/SessionManager",
                                   [this](auto... call) { return answer(call...); }};
};

TEST_F(LogoutWarningTests, IsGivenForAsLongAsSomethingWouldBeLost) {
    start();
    const LogoutWarning warning(*model);
    record();
    waitFor(1, "Transcription in progress");
    stop();
    waitFor(1, "");

    record();
    stop(); // before the desktop has answered
    waitFor(2, "");

    record();
    Database disk(services.databasePath, false);
    disk.execute("CREATE TRIGGER full BEFORE INSERT ON segments BEGIN SELECT RAISE(FAIL, 'full'); END");
    microphone->say();
    stop();
    waitFor(4, "Not everything is saved");
}

} // namespace
