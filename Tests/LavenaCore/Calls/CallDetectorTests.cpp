#include "LavenaCore/Calls/CallDetector.h"

#include <gmock/gmock.h>

using namespace lavena;
using Kind = CallDetector::Event::Kind;

namespace {

AudioClientActivity process(int pid, bool input, bool output, std::string bundleID = "us.zoom.xos") {
    return {std::move(bundleID), {}, {}, pid, input, output};
}

/// Updates the detector every two seconds, as the application does, and records its events.
class CallDetectorTests : public testing::Test {
protected:
    void look(double until, const std::vector<AudioClientActivity>& activities) {
        for (; now <= until; now += 2)
            if (const auto event =
                    detector.update(activities, {"zoom", "teams", "browser", "org.example.Talk"}, now))
                events += (event->kind == Kind::started ? "+" : "-") + event->appId + "@" +
                          std::to_string(int(now)) + " ";
    }

    CallDetector detector{3, 10};
    double now = 0;
    std::string events;
};

TEST_F(CallDetectorTests, OutputOfACallsProcessKeepsItAlive) {
    look(10, {process(1, true, true)});
    look(16, {process(1, false, true), process(2, false, true)});
    EXPECT_EQ(detector.activeCall(), "zoom");
    look(40, {process(2, false, true)});
    EXPECT_EQ(events, "+zoom@4 -zoom@26 ");
    EXPECT_EQ(detector.activeCall(), std::nullopt);
}

TEST_F(CallDetectorTests, AFilmInABrowserAfterACallIsNoPartOfIt) {
    const std::string browser = "com.google.Chrome";
    look(10, {process(1, true, true, browser)});
    look(20, {process(1, false, true, browser)});
    look(22, {});
    look(40, {process(1, false, true, browser)});
    now += 20; // a sound server that was slow to answer
    look(70, {process(1, false, true, browser)});
    EXPECT_EQ(events, "+browser@4 ") << "muted";
    look(74, {});
    look(100, {process(1, false, true, browser)});
    EXPECT_EQ(events, "+browser@4 -browser@80 ");
}

TEST_F(CallDetectorTests, AProcessThatTakesOverTheMicrophoneJoinsTheCall) {
    look(10, {process(1, true, false)});
    look(16, {process(2, true, false)});
    look(30, {process(2, false, true)});
    look(60, {});
    EXPECT_EQ(events, "+zoom@4 -zoom@40 ");
}

TEST_F(CallDetectorTests, OneLookWithoutTheMicrophoneStartsTheWaitAnew) {
    look(2, {process(1, true, false)});
    look(4, {process(1, false, true)});
    look(8, {process(1, true, false)});
    EXPECT_EQ(events, "");
    look(10, {process(1, true, false)});
    EXPECT_EQ(events, "+zoom@10 ");
}

TEST_F(CallDetectorTests, TheApplicationThatWaitedLongestWins) {
    const auto teams = process(2, true, false, "com.microsoft.teams2");
    look(0, {process(1, true, false)});
    look(4, {teams, process(1, true, false)});
    EXPECT_EQ(events, "+zoom@4 ");

    detector = CallDetector(3, 10);
    look(10, {process(1, true, false), teams});
    EXPECT_EQ(events, "+zoom@4 +teams@10 ");
}

TEST_F(CallDetectorTests, OnlyChosenApplicationsCount) {
    AudioClientActivity talk = process(3, true, false, "talk-helper");
    look(10, {process(1, true, false, "com.hnc.Discord"), talk});
    EXPECT_EQ(events, "");
    talk.appBundleID = "org.example.Talk";
    look(16, {talk});
    // Without a process id, a process is identified by its name.
    talk.pid = std::nullopt;
    look(22, {talk});
    talk.input = false, talk.output = true;
    look(60, {talk});
    EXPECT_EQ(events, "+org.example.Talk@16 ");
}

} // namespace
