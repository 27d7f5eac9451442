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
    void poll(double until, const std::vector<AudioClientActivity>& activities) {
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

TEST_F(CallDetectorTests, CallLastsWhileItsProcessPlaysSound) {
    poll(10, {process(1, true, true)});
    poll(16, {process(1, false, true), process(2, false, true)});
    EXPECT_EQ(detector.activeCall(), "zoom");
    poll(40, {process(2, false, true)});
    EXPECT_EQ(events, "+zoom@4 -zoom@26 ");
    EXPECT_EQ(detector.activeCall(), std::nullopt);
}

TEST_F(CallDetectorTests, FilmInABrowserDoesNotContinueTheCall) {
    const std::string browser = "com.google.Chrome";
    poll(10, {process(1, true, true, browser)});
    poll(20, {process(1, false, true, browser)});
    poll(22, {});
    poll(40, {process(1, false, true, browser)});
    now += 20; // a sound server that was slow to answer
    poll(70, {process(1, false, true, browser)});
    EXPECT_EQ(events, "+browser@4 ") << "muted";
    poll(74, {});
    poll(100, {process(1, false, true, browser)});
    EXPECT_EQ(events, "+browser@4 -browser@80 ");
}

TEST_F(CallDetectorTests, AProcessThatTakesOverTheMicrophoneJoinsTheCall) {
    poll(10, {process(1, true, false)});
    poll(16, {process(2, true, false)});
    poll(30, {process(2, false, true)});
    poll(60, {});
    EXPECT_EQ(events, "+zoom@4 -zoom@40 ");
}

TEST_F(CallDetectorTests, OnePollWithoutTheMicrophoneRestartsTheDelay) {
    poll(2, {process(1, true, false)});
    poll(4, {process(1, false, true)});
    poll(8, {process(1, true, false)});
    EXPECT_EQ(events, "");
    poll(10, {process(1, true, false)});
    EXPECT_EQ(events, "+zoom@10 ");
}

TEST_F(CallDetectorTests, TheApplicationThatWaitedLongestWins) {
    const auto teams = process(2, true, false, "com.microsoft.teams2");
    poll(0, {process(1, true, false)});
    poll(4, {teams, process(1, true, false)});
    EXPECT_EQ(events, "+zoom@4 ");

    detector = CallDetector(3, 10);
    poll(10, {process(1, true, false), teams});
    EXPECT_EQ(events, "+zoom@4 +teams@10 ");
}

TEST_F(CallDetectorTests, OnlyChosenApplicationsCount) {
    AudioClientActivity talk = process(3, true, false, "talk-helper");
    poll(10, {process(1, true, false, "com.hnc.Discord"), talk});
    EXPECT_EQ(events, "");
    talk.appBundleID = "org.example.Talk";
    poll(16, {talk});
    // Without a process id, a process is identified by its name.
    talk.pid = std::nullopt;
    poll(22, {talk});
    talk.input = false, talk.output = true;
    poll(60, {talk});
    EXPECT_EQ(events, "+org.example.Talk@16 ");
}

} // namespace
