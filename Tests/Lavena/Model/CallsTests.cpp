#include "Tests/Lavena/Model/ScriptedApplication.h"

using namespace lavena;
using testing::Contains;
using testing::ElementsAre;

namespace {

class CallsTests : public ScriptedApplication {
protected:
    CallsTests() {
        auto midnight = platform::calendar::local(platform::Date::now());
        midnight.hour = midnight.minute = 0;
        midnight.second = 0;
        loop.start = platform::calendar::fromLocal(midnight);
        change([](LavenaSettings& settings) { settings.autoRecord = true; });
    }
    const test::ScopedTimeZone zone{"UTC"}; // without daylight saving time

    /// Lets time pass until this time of day.
    void advanceUntil(int hour, int minute) { pass(hour * 3600 + minute * 60 - loop.steadySeconds()); }
    /// Lets time pass until the condition is met, for work that takes real time.
    void advanceUntil(const std::function<bool()>& condition) {
        while (!loop.runUntil(condition, 0.05)) loop.advance(2);
    }
    std::string day(const std::string& title) const {
        return title.substr(0, title.find('*')) + platform::calendar::format(loop.start, "yyyy-MM-dd") +
               title.substr(title.find('*') + 1);
    }
};

TEST_F(CallsTests, RecordsTheCallsOfADay) {
    change([](LavenaSettings& settings) {
        settings.limitHours = true;
        settings.activeFrom = 8 * 60;
        settings.activeTo = 17 * 60;
    });
    loop.advance(7 * 3600 + 50 * 60);
    start();
    const auto talk = [&] {
        ASSERT_TRUE(state().recording.isRecording());
        microphone->speak();
        others->speak();
    };

    advanceUntil(7, 58); // too early: recorded once the allowed hours begin
    call({"us.zoom.xos"});
    advanceUntil(8, 0);
    advanceUntil(8, 1);
    talk();
    EXPECT_TRUE(awake.expired()) << "the call's own program keeps the computer awake";
    advanceUntil(8, 10);
    call({});
    advanceUntil(8, 11);
    EXPECT_TRUE(state().recording.isIdle());

    advanceUntil(9, 0); // another application, and an unknown one
    call({"com.microsoft.teams2", "org.example.talk"});
    advanceUntil(9, 30);
    talk();
    EXPECT_EQ(model->callAppChoices().back(),
              (CallAppChoice{"org.example.talk", "App org.example.talk", false, true}));
    EXPECT_THAT(model->callAppChoices(), Contains(CallAppChoice{"teams", "Microsoft Teams", false, false}))
        << "not installed, but used";
    call({"org.example.talk"});

    advanceUntil(10, 0); // a call during a manual recording belongs to that, even afterwards
    record();
    advanceUntil(10, 5);
    call({"us.zoom.xos"});
    advanceUntil(10, 20);
    talk();
    stop();
    advanceUntil(10, 40);
    call({});

    advanceUntil(12, 0); // stopped by hand: the rest of the call isn't recorded
    call({"com.tinyspeck.slackmacgap"});
    advanceUntil(12, 10);
    stop();
    advanceUntil(12, 20);
    EXPECT_EQ(state().activeCallApp, "slack");
    call({});

    advanceUntil(16, 55); // goes on past the allowed hours; the next call is too late
    call({"us.zoom.xos"});
    advanceUntil(17, 5);
    talk();
    call({});
    advanceUntil(17, 10);
    call({"us.zoom.xos"});
    advanceUntil(18, 0);

    EXPECT_THAT(titles(),
                ElementsAre(day("Call Zoom * 16:55"), day("Call Slack * 12:00"), day("Meeting * 10:00"),
                            day("Call Microsoft Teams * 09:00"), day("Call Zoom * 08:00")));
    std::vector<double> minutes;
    for (const Meeting& meeting : state().meetings)
        minutes.push_back(std::round((*meeting.endedAt - meeting.startedAt) / 60));
    EXPECT_THAT(minutes, ElementsAre(10, 10, 20, 30, 10));
    EXPECT_EQ(platform::files::list(folder / "transcripts").size(), 4u); // nobody spoke in one of them
    std::vector<std::string> notes;
    for (const auto& note : notifications->posted()) notes.push_back(note.title);
    EXPECT_THAT(notes,
                ElementsAre("Transcribing call: Zoom", "Call ended: Zoom",
                            "Transcribing call: Microsoft Teams", "Call ended: Microsoft Teams",
                            "Transcribing call: Slack", "Transcribing call: Zoom", "Call ended: Zoom"));
}

TEST_F(CallsTests, CallMayEndWhileItsRecordingStarts) {
    platform::Stream<bool> mayStart;
    startOthers = [&] { mayStart.next(); };
    loop.advance(12 * 3600);
    start();
    call({"us.zoom.xos"});
    advanceUntil([&] { return !state().recording.isIdle(); });
    call({});
    advanceUntil([&] { return !state().activeCallApp; });
    EXPECT_EQ(state().recording.kind, RecordingState::Case::starting);
    mayStart.finish();
    settle();
    EXPECT_TRUE(state().recording.isIdle());
    EXPECT_THAT(notifications->posted(), testing::SizeIs(2));
}

TEST_F(CallsTests, NotifiesOfACallThatCannotBeRecorded) {
    startOthers = [] { throw platform::Error("no server"); };
    loop.advance(12 * 3600);
    start();
    call({"us.zoom.xos"});
    advanceUntil([&] { return state().banner.has_value(); });
    ASSERT_THAT(notifications->posted(), testing::SizeIs(1));
    EXPECT_EQ(notifications->posted()[0].title, "Call not being transcribed: Zoom");
    EXPECT_EQ(notifications->posted()[0].body, state().banner->message);
}

TEST_F(CallsTests, RecordsTheNextMeetingWhileEarlierOnesAreTranscribed) {
    platform::Stream<bool> first, rest;
    std::atomic<int> heard = 0;
    recogniser->before = [&] { (++heard == 1 ? first : rest).next(); };
    loop.advance(12 * 3600);
    start();
    call({"us.zoom.xos"});
    advanceUntil([&] { return state().recording.isRecording(); });
    const auto zoom = state().recording.meeting;
    microphone->speak();
    waitFor([&] { return heard == 1; });
    call({"com.microsoft.teams2"});
    advanceUntil([&] { return state().autoRecordingApp == "teams"; });
    const auto teams = state().recording.meeting;
    EXPECT_THAT(state().recording.finishing, ElementsAre(zoom));
    microphone->speak();
    others->speak();
    call({});
    advanceUntil([&] { return state().recording.finishing.size() == 2; });
    EXPECT_EQ(model->recordingMeeting()->id, teams);

    startOthers = [] { throw platform::Error("no server"); };
    model->startMeeting();
    advanceUntil([&] { return state().recording.mayStart(); });
    EXPECT_THAT(state().recording.finishing, ElementsAre(zoom, teams));
    startOthers = [] {};
    model->startMeeting();
    advanceUntil([&] { return state().recording.isRecording(); });
    const auto byHand = state().recording.meeting;
    model->deleteMeeting(zoom);
    loop.advance(1800);

    rest.finish(); // the later meeting may be finished first
    waitFor([&] { return !state().recording.isProcessing(teams); });
    EXPECT_THAT(state().recording.finishing, ElementsAre(zoom));
    EXPECT_EQ(state().recording.meeting, byHand);
    microphone->speak();
    model->stopMeeting(Model::StopReason::manual);
    first.finish();
    settle();
    EXPECT_TRUE(state().recording.isIdle());
    EXPECT_THAT(state().backlog, testing::IsEmpty());

    const std::map<std::int64_t, int> utterances = {{zoom, 1}, {teams, 2}, {byHand, 1}};
    ASSERT_EQ(state().meetings.size(), utterances.size());
    for (const Meeting& meeting : state().meetings) {
        EXPECT_EQ(state().segmentCounts.at(meeting.id), utterances.at(meeting.id));
        EXPECT_EQ(*meeting.endedAt - meeting.startedAt < 60, meeting.id != byHand)
            << "it ends when it is over";
    }
    EXPECT_EQ(platform::files::list(folder / "transcripts").size(), 3u);
    EXPECT_EQ(notifications->posted().size(), 4u);
}

TEST_F(CallsTests, RecordingEndsWithItsCallAfterAutoRecordIsTurnedOff) {
    start();
    call({"us.zoom.xos"});
    pass(6);
    ASSERT_TRUE(state().recording.isRecording());
    model->update([](LavenaSettings& settings) { settings.autoRecord = false; });
    pass(20);
    EXPECT_TRUE(state().recording.isRecording());
    call({});
    pass(14);
    EXPECT_TRUE(state().recording.isIdle());
    call({"us.zoom.xos"});
    pass(6);
    EXPECT_TRUE(state().recording.isIdle());
    EXPECT_FALSE(state().activeCallApp);
}

TEST_F(CallsTests, LongSilenceEndsACall) {
    start();
    call({"us.zoom.xos"});
    pass(6);
    ASSERT_TRUE(state().recording.isRecording());
    call({"us.zoom.xos"}, false);
    const std::vector<float> silence(16'000 * 200);
    for (int pause = 0; pause < 2; ++pause) {
        others->speak();
        others->deliver(silence);
        pass(200);
        ASSERT_TRUE(state().recording.isRecording()) << "the user may be muted, and the others read";
    }
    others->deliver(silence);
    pass(200);
    EXPECT_TRUE(state().recording.isIdle());
}

TEST_F(CallsTests, RecordsTheNextCallAfterAManualStop) {
    start();
    call({"us.zoom.xos"});
    pass(400);
    stop();
    call({"us.zoom.xos"}, false);
    pass(200);
    call({"us.zoom.xos"});
    pass(20);
    EXPECT_TRUE(state().recording.isIdle()) << "the same call";
    call({"us.zoom.xos"}, false);
    pass(400);
    call({"us.zoom.xos"});
    pass(20);
    EXPECT_TRUE(state().recording.isRecording());
}

TEST_F(CallsTests, MutingAfterALongTalkDoesNotEndTheCall) {
    start();
    call({"us.zoom.xos"});
    pass(6);
    others->deliver(std::vector<float>(16'000 * 400));
    pass(400);
    call({"us.zoom.xos"}, false); // muted for the others' questions
    pass(20);
    ASSERT_TRUE(state().recording.isRecording());
    others->speak();
    pass(280);
    others->speak();
    pass(100);
    stop();
    pass(20);
    call({"us.zoom.xos"});
    pass(20);
    EXPECT_TRUE(state().recording.isIdle()) << "the same call";
}

TEST_F(CallsTests, MutingRightAfterTheStartDoesNotEndTheCall) {
    change([](LavenaSettings& settings) {
        settings.limitHours = true;
        settings.activeFrom = 8 * 60;
        settings.activeTo = 17 * 60;
    });
    loop.advance(8 * 3600 - 60);
    start();
    call({"us.zoom.xos"});
    advanceUntil([&] { return state().activeCallApp.has_value(); });
    call({"us.zoom.xos"}, false);
    advanceUntil(8, 1);
    EXPECT_TRUE(state().recording.isRecording());
}

/// A clock that is set back must not prolong the recording after a call. One that jumps ahead, as after
/// sleep, must not end it early.
TEST_F(CallsTests, ClockChangesDoNotAffectCalls) {
    start();
    for (const double change : {-3600, 9 * 3600}) {
        SCOPED_TRACE(change);
        call({"us.zoom.xos"});
        pass(6);
        loop.adjustClock(change);
        pass(20);
        ASSERT_TRUE(state().recording.isRecording());
        loop.adjustClock(change);
        call({});
        pass(14);
        ASSERT_TRUE(state().recording.isIdle());
        EXPECT_NEAR(*state().meeting->endedAt - state().meeting->startedAt, 32, 4);
    }
}

} // namespace
