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
    const auto expected = UnorderedElementsAre(
        AudioClientActivity{"talk", "org.example.Talk", "Talk", talk->pid(), true, false},
        AudioClientActivity{"us.zoom.xos", "us.zoom.xos", "Zoom", zoom->pid(), true, false},
        AudioClientActivity{"com.google.Chrome", "com.google.Chrome", "Chromium", chromium->pid(), true,
                            false},
        AudioClientActivity{"tool", {}, {}, tool->pid(), true, false});
    EXPECT_THAT(AudioActivityMonitor::snapshot(), expected);
    EXPECT_THAT(AudioActivityMonitor::snapshot(), expected) << "as remembered";
}

TEST(AudioActivityMonitorTests, DetectsTheStartAndEndOfACall) {
    test::PrivateSoundServer server;
    const auto microphone = server.plugInMicrophone();
    CallDetector detector(3, 1);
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
    EXPECT_GE(steadySeconds() - begun, 3);
    zoom.reset();
    EXPECT_EQ(nextEvent(), (CallDetector::Event{CallDetector::Event::Kind::ended, "zoom"}));
}

} // namespace
