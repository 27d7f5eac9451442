#include "Platform/System/Environment.h"
#include "Platform/System/Files.h"
#include "Platform/Tasks/Task.h"

#include <gmock/gmock.h>

#include <optional>
#include <set>
#include <string>

namespace {

/// A test that starts its own program anew decides what that finds.
constexpr const char* mark = "LAVENA_TESTS";

/// Takes away what whoever runs the tests has of his own: his files and settings, his desktop and its sound,
/// his proxies, tokens and programs. What the tests start inherits that.
void leaveTheUser(const platform::Path& home) {
    namespace environment = platform::environment;
    const std::set<std::string> kept{"TMPDIR", "FONTCONFIG_FILE", "TZ"}; // some suites have set a time zone
    for (const auto& [name, value] : environment::all())
        if (!kept.contains(name) && !name.ends_with("SAN_OPTIONS")) environment::set(name, std::nullopt);
    // The addresses of the private servers, whose sockets lie there, end at a space.
    if (environment::get("TMPDIR").value_or("").find(' ') != std::string::npos)
        environment::set("TMPDIR", std::nullopt);
    for (const char* folder : {"HOME", "XDG_RUNTIME_DIR"}) environment::set(folder, home.string());
    environment::set("LANG", "C.UTF-8");
    environment::set("GSETTINGS_BACKEND", "memory");
    environment::set("PATH", LAVENA_SOUND_SERVER ":/usr/sbin:/usr/bin:/sbin:/bin");
    for (const char* bus : {"DBUS_SESSION_BUS_ADDRESS", "DBUS_SYSTEM_BUS_ADDRESS"})
        environment::set(bus, "disabled:");
    environment::set(mark, "");
}

} // namespace

/// Every test program starts and ends like the real ones: no task outlives main.
int main(int argc, char** argv) {
    testing::InitGoogleMock(&argc, argv);
    std::optional<platform::TemporaryFolder> home;
    if (!platform::environment::get(mark)) leaveTheUser(home.emplace("home").path());
    platform::ignoreBrokenPipes();
    const int status = RUN_ALL_TESTS();
    platform::waitForAllTasks();
    return status;
}
