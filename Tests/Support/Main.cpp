#include "Platform/System/Environment.h"
#include "Platform/System/Files.h"
#include "Platform/Tasks/Task.h"
#include "Tests/Support/Disturbance.h"

#include <gmock/gmock.h>

#include <chrono>
#include <cstdio>
#include <latch>
#include <optional>
#include <set>
#include <string>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

/// A variable that marks an isolated environment. If a test restarts its own program, the mark is already
/// there, and the new process keeps the environment that the test has chosen.
constexpr const char* isolatedMark = "LAVENA_TESTS";

/// Hides what belongs to the person who runs the tests: their files and settings, desktop and sound, proxies,
/// tokens and programs. Processes that the tests start inherit this.
void isolateEnvironment(const platform::Path& home) {
    namespace environment = platform::environment;
    const std::set<std::string> kept{"TMPDIR", "FONTCONFIG_FILE", "TZ"}; // suites may have set a time zone
    for (const auto& [name, value] : environment::all())
        if (!kept.contains(name) && !name.ends_with("SAN_OPTIONS")) environment::set(name, std::nullopt);
    // The private servers put their sockets in TMPDIR, and the address of a socket can't contain a space.
    if (environment::get("TMPDIR").value_or("").find(' ') != std::string::npos)
        environment::set("TMPDIR", std::nullopt);
    for (const char* folder : {"HOME", "XDG_RUNTIME_DIR"}) environment::set(folder, home.string());
    environment::set("LANG", "C.UTF-8");
    environment::set("GSETTINGS_BACKEND", "memory");
    environment::set("PATH", LAVENA_SOUND_SERVER ":/usr/sbin:/usr/bin:/sbin:/bin");
    for (const char* bus : {"DBUS_SESSION_BUS_ADDRESS", "DBUS_SYSTEM_BUS_ADDRESS"})
        environment::set(bus, "disabled:");
    environment::set(isolatedMark, "");
}

/// Notices when the whole machine stalls, as shared ones do now and then. Its clock doesn't stop meanwhile,
/// so sound is lost and timeouts expire. Even the busiest machine wakes a sleeping thread within a few
/// hundredths of a second.
class StallWatch {
public:
    /// Waits until the thread runs. While it starts, it may hold the allocator's lock; if a test forked at
    /// that moment, the child process would wait for the lock forever.
    StallWatch() { begun_.wait(); }

private:
    std::latch begun_{1};
    std::jthread thread_{[this](const std::stop_token& stop) {
        using namespace std::chrono;
        begun_.count_down();
        while (!stop.stop_requested()) {
            const auto begun = steady_clock::now();
            std::this_thread::sleep_for(20ms);
            if (steady_clock::now() - begun > 150ms) test::isDisturbed = true;
        }
    }};
};

} // namespace

/// Starts and ends like the real programs: no task outlives main. A test that failed while it was disturbed
/// gets up to two more tries, if it ran alone. Of several tests, it isn't known which one was disturbed.
int main(int argc, char** argv) {
    namespace environment = platform::environment;
    constexpr const char* triesLeft = "LAVENA_TESTS_TRIES_LEFT";
    const std::vector<char*> arguments(argv, argv + argc + 1);
    const int tries = std::stoi(environment::get(triesLeft).value_or("2"));
    testing::InitGoogleMock(&argc, argv);
    std::optional<platform::TemporaryFolder> home;
    if (!environment::get(isolatedMark)) isolateEnvironment(home.emplace("home").path());
    platform::ignoreBrokenPipes();
    std::optional<StallWatch> watch(std::in_place);
    const int status = RUN_ALL_TESTS();
    watch.reset();
    platform::waitForAllTasks();
    if (status != 0 && test::isDisturbed && home && tries > 0 &&
        testing::UnitTest::GetInstance()->test_to_run_count() == 1) {
        std::puts("The machine stood still in the meantime, or a server crashed. Once more:");
        std::fflush(nullptr);
        home.reset();
        environment::set(isolatedMark, std::nullopt);
        environment::set(triesLeft, std::to_string(tries - 1));
        execv("/proc/self/exe", arguments.data());
    }
    return status;
}
