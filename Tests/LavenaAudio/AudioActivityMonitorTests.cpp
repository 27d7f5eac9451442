#include "LavenaAudio/AudioActivityMonitor.h"

#include "LavenaCore/Calls/CallDetector.h"
#include "Platform/System/Date.h"
#include "Platform/System/Files.h"
#include "Tests/Support/Environment.h"
#include "Tests/Support/PrivateSoundServer.h"

#include <gmock/gmock.h>

#include <chrono>
#include <thread>

using namespace lavena;
using platform::clocks::steadySeconds;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

namespace {

TEST(AudioActivityMonitorTests, NamesTheApplicationsOfProcesses) {
    const platform::TemporaryFolder data;
    platform::files::createFolder(data / "applications");
    platform::files::write(data.path() / "applications/org.example.Talk.desktop",
                           "[Desktop Entry]\nName=\u200e Talk\u200b \nExec=talk\n");
    const test::ScopedEnvironment shared("XDG_DATA_DIRS", data.path().string());
    test::PrivateSoundServer server;
    EXPECT_THAT(AudioActivityMonitor::snapshot(), IsEmpty());

    const auto microphone = server.plugInMicrophone();
    const auto talk = server.record("talk"), zoom = server.record("zoom"), tool = server.record("tool"),
               chromium = server.record("Chromium");
    const auto recording = [](const auto& program, const char* bundleID,
                              std::optional<std::string> appBundleID, std::optional<std::string> appName) {
        return AudioClientActivity{bundleID, std::move(appBundleID), std::move(appName), program->pid(),
                                   /*input=*/true};
    };
    const auto expected = UnorderedElementsAre(recording(talk, "talk", "org.example.Talk", "Talk"),
                                               recording(zoom, "us.zoom.xos", "us.zoom.xos", "Zoom"),
                                               recording(chromium, "com.google.Chrome", "com.google.Chrome",
                                                         "Chromium"), // shares the ID of a related browser
                                               recording(tool, "tool", {}, {}));
    EXPECT_THAT(AudioActivityMonitor::snapshot(), expected);
    EXPECT_THAT(AudioActivityMonitor::snapshot(), expected) << "now it remembers the applications";
}

TEST(AudioActivityMonitorTests, DetectsTheStartAndEndOfACall) {
    test::PrivateSoundServer server;
    const auto microphone = server.plugInMicrophone();
    constexpr double startDelay = 3, endDelay = 1; // seconds
    CallDetector detector(startDelay, endDelay);
    const auto nextEvent = [&]() -> CallDetector::Event {
        for (int look = 0; look < 300; ++look) {
            const double now = steadySeconds();
            if (const auto event = detector.update(AudioActivityMonitor::snapshot(), {"zoom"}, now))
                return *event;
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
        }
        return {CallDetector::Event::Kind::ended, "never"};
    };
    const auto recorder = server.record("recorder");
    auto zoom = server.record("zoom");
    const double begun = steadySeconds();
    EXPECT_EQ(nextEvent(), (CallDetector::Event{CallDetector::Event::Kind::started, "zoom"}));
    EXPECT_GE(steadySeconds() - begun, startDelay);
    zoom.reset();
    EXPECT_EQ(nextEvent(), (CallDetector::Event{CallDetector::Event::Kind::ended, "zoom"}));
}

} // namespace
