#include "LavenaCore/Calls/CallDetector.h"

#include <gmock/gmock.h>

using namespace lavena;
using Kind = CallDetector::Event::Kind;

namespace {

enum Activity { records, plays, recordsAndPlays };

AudioClientActivity process(int pid, Activity activity, std::string bundleID = "us.zoom.xos") {
    return {std::move(bundleID), {}, {}, pid, /*input=*/activity != plays, /*output=*/activity != records};
}

class CallDetectorTests : public testing::Test {
protected:
    /// Updates the detector every two seconds, as the application does, up to the time `end`.
    void pollUntil(double end, const std::vector<AudioClientActivity>& activities) {
        for (; now <= end; now += 2)
            if (const auto event =
                    detector.update(activities, {"zoom", "teams", "browser", "org.example.Talk"}, now))
                events += (event->kind == Kind::started ? "+" : "-") + event->appId + "@" +
                          std::to_string(int(now)) + " ";
    }

    static constexpr double startDelay = 3, endDelay = 10;
    CallDetector detector{startDelay, endDelay};
    double now = 0;
    std::string events; ///< "+zoom@4 -zoom@26 ": a call with Zoom began at second 4 and ended at second 26
};

TEST_F(CallDetectorTests, CallLastsWhileItsProcessPlaysSound) {
    pollUntil(10, {process(1, recordsAndPlays)});
    pollUntil(16, {process(1, plays), process(2, plays)});
    EXPECT_EQ(detector.activeCall(), "zoom");
    pollUntil(40, {process(2, plays)}); // has never used the microphone, so it doesn't belong to the call
    EXPECT_EQ(events, "+zoom@4 -zoom@26 ") << "each at the first update after its delay";
    EXPECT_EQ(detector.activeCall(), std::nullopt);
}

TEST_F(CallDetectorTests, FilmInABrowserDoesNotContinueTheCall) {
    const std::string browser = "com.google.Chrome";
    pollUntil(10, {process(1, recordsAndPlays, browser)});
    pollUntil(20, {process(1, plays, browser)});
    pollUntil(22, {}); // a single silent poll, as when a page releases a muted user's microphone
    pollUntil(40, {process(1, plays, browser)});
    now += 20; // the sound server was slow to answer
    pollUntil(70, {process(1, plays, browser)});
    EXPECT_EQ(events, "+browser@4 ") << "the call goes on";
    pollUntil(74, {});                            // two silent polls: the call may be over
    pollUntil(100, {process(1, plays, browser)}); // a film
    EXPECT_EQ(events, "+browser@4 -browser@80 ") << "it ended 10 s after its last sound, at second 70";
}

TEST_F(CallDetectorTests, AProcessThatTakesOverTheMicrophoneJoinsTheCall) {
    pollUntil(10, {process(1, records)});
    pollUntil(16, {process(2, records)});
    pollUntil(30, {process(2, plays)});
    pollUntil(60, {});
    EXPECT_EQ(events, "+zoom@4 -zoom@40 ") << "it ended 10 s after the second process's last sound";
}

TEST_F(CallDetectorTests, OnePollWithoutTheMicrophoneRestartsTheDelay) {
    pollUntil(2, {process(1, records)});
    pollUntil(4, {process(1, plays)});
    pollUntil(8, {process(1, records)});
    EXPECT_EQ(events, "");
    pollUntil(10, {process(1, records)});
    EXPECT_EQ(events, "+zoom@10 ");
}

TEST_F(CallDetectorTests, TheApplicationThatWaitedLongestWins) {
    const auto teams = process(2, records, "com.microsoft.teams2");
    pollUntil(0, {process(1, records)});
    pollUntil(4, {teams, process(1, records)});
    EXPECT_EQ(events, "+zoom@4 ");

    detector = CallDetector(startDelay, endDelay);
    pollUntil(10, {process(1, records), teams});
    // The applications' ids are "teams" and "zoom".
    EXPECT_EQ(events, "+zoom@4 +teams@10 ") << "in a tie, the first by id wins";
}

TEST_F(CallDetectorTests, OnlyChosenApplicationsCount) {
    AudioClientActivity talk = process(3, records, "talk-helper");
    pollUntil(10, {process(1, records, "com.hnc.Discord"), talk});
    EXPECT_EQ(events, "");
    talk.appBundleID = "org.example.Talk";
    pollUntil(16, {talk});
    // Without a process id, a process is identified by its name. So this one still belongs to the call, which
    // lasts while it plays sound.
    talk.pid = std::nullopt;
    pollUntil(22, {talk});
    talk.input = false;
    talk.output = true;
    pollUntil(60, {talk});
    EXPECT_EQ(events, "+org.example.Talk@16 ");
}

} // namespace
