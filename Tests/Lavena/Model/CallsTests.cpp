#include "Platform/Text/WhiteSpace.h"
#include "Tests/Lavena/Model/ScriptedApplication.h"

using namespace lavena;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

/// Calls that are recorded automatically. The simulated time begins at midnight.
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

    // A call begins once a program has used the microphone for 3 s, and ends 10 s after the program has hung
    // up. The application looks only every 2 s, so it gets 4 s more to notice. `aWhile` is longer than both.
    static constexpr double untilBeginIsNoticed = 3 + 4, untilEndIsNoticed = 10 + 4, aWhile = 20;
    // If the user is muted and the others say nothing for five minutes, the call is over.
    static constexpr int silenceThatEndsACall = 300, shortSilence = 200, longSilence = 400;

    void recordOnlyFrom8To17() {
        change([](LavenaSettings& settings) {
            settings.limitHours = true;
            settings.activeFrom = 8 * 60;
            settings.activeTo = 17 * 60;
        });
    }
    /// Starts the application at this time of day.
    void startAt(int hour, int minute) {
        loop.advance(hour * 3600 + minute * 60);
        start();
    }
    /// Lets time pass until this time of day.
    void advanceUntil(int hour, int minute) {
        const double secondsSinceMidnight = loop.steadySeconds();
        letTimePass(hour * 3600 + minute * 60 - secondsSinceMidnight);
    }
    /// Lets time pass until the condition is met, for work that takes real time.
    void advanceUntil(const std::function<bool()>& condition) {
        while (!loop.runUntil(condition, 0.05)) loop.advance(2);
    }
    void talkWhileRecording() {
        ASSERT_TRUE(state().recording.isRecording());
        microphone->speak();
        callSound->speak();
    }

    /// Returns what has been recorded, as in "Call Zoom 08:00, 10 minutes".
    std::vector<std::string> recordings() const {
        const std::string today = platform::calendar::format(loop.start, " yyyy-MM-dd");
        std::vector<std::string> recordings;
        for (const Meeting& meeting : state().meetings) {
            const auto minutes = std::lround(seconds(meeting) / 60);
            recordings.push_back(platform::text::replacing(meeting.title, today, "") + ", " +
                                 std::to_string(minutes) + " minutes");
        }
        return recordings;
    }
    std::vector<std::string> notificationTitles() const {
        std::vector<std::string> titles;
        for (const auto& notification : notifications->posted()) titles.push_back(notification.title);
        return titles;
    }
};

TEST_F(CallsTests, RecordsACallThatBeginsTooEarlyFromEightOClock) {
    recordOnlyFrom8To17();
    startAt(7, 58);
    startCall(zoom);
    advanceUntil(8, 0);
    advanceUntil(8, 1); // in this minute, the recording begins
    talkWhileRecording();
    EXPECT_TRUE(wakeLock.expired()) << "the call's own program keeps the computer awake";
    advanceUntil(8, 10);
    hangUp();
    advanceUntil(8, 11);
    EXPECT_TRUE(state().recording.isIdle());
    EXPECT_THAT(recordings(), ElementsAre("Call Zoom 08:00, 10 minutes"));
    EXPECT_THAT(notificationTitles(), ElementsAre("Transcribing call: Zoom", "Call ended: Zoom"));
    EXPECT_EQ(transcriptFiles().size(), 1u);
}

TEST_F(CallsTests, RecordsACallUntilItsEndButNoneThatBeginsAfterFiveOClock) {
    recordOnlyFrom8To17();
    startAt(16, 55);
    startCall(zoom);
    advanceUntil(17, 5);
    talkWhileRecording();
    hangUp();
    advanceUntil(17, 10);
    startCall(zoom);
    advanceUntil(18, 0);
    EXPECT_THAT(recordings(), ElementsAre("Call Zoom 16:55, 10 minutes"));
    EXPECT_THAT(notificationTitles(), ElementsAre("Transcribing call: Zoom", "Call ended: Zoom"));
    EXPECT_EQ(transcriptFiles().size(), 1u);
}

TEST_F(CallsTests, OffersAnUnknownProgramThatUsesTheMicrophone) {
    startAt(9, 0);
    startCall(teams);
    startCall("org.example.talk");
    advanceUntil(9, 30);
    talkWhileRecording();
    EXPECT_EQ(
        app->callAppChoices().back(),
        (CallAppChoice{.key = "org.example.talk", .name = "App org.example.talk", .isDiscovered = true}));
    EXPECT_THAT(app->callAppChoices(), Contains(CallAppChoice{.key = "teams", .name = "Microsoft Teams"}))
        << "not installed, but used";
    hangUp(teams);
    advanceUntil(10, 0);
    EXPECT_THAT(recordings(), ElementsAre("Call Microsoft Teams 09:00, 30 minutes"))
        << "the unknown program still uses the microphone, but isn't recorded";
    EXPECT_THAT(notificationTitles(),
                ElementsAre("Transcribing call: Microsoft Teams", "Call ended: Microsoft Teams"));
    EXPECT_EQ(transcriptFiles().size(), 1u);
}

TEST_F(CallsTests, CallDuringAManualRecordingGetsNoRecordingOfItsOwn) {
    startAt(10, 0);
    record();
    advanceUntil(10, 5);
    startCall(zoom);
    advanceUntil(10, 20);
    talkWhileRecording();
    stop();
    advanceUntil(10, 40); // the call goes on
    hangUp();
    advanceUntil(10, 50); // by then, the application has noticed the end of the call
    EXPECT_THAT(recordings(), ElementsAre("Meeting 10:00, 20 minutes"));
    EXPECT_THAT(notificationTitles(), IsEmpty());
    EXPECT_EQ(transcriptFiles().size(), 1u);
}

TEST_F(CallsTests, AfterAManualStopTheRestOfTheCallIsNotRecorded) {
    startAt(12, 0);
    startCall(slack);
    advanceUntil(12, 10);
    stop();
    advanceUntil(12, 20);
    EXPECT_EQ(state().activeCallApp, "slack");
    hangUp(slack);
    advanceUntil(12, 30);
    EXPECT_THAT(recordings(), ElementsAre("Call Slack 12:00, 10 minutes"));
    EXPECT_THAT(notificationTitles(), ElementsAre("Transcribing call: Slack"))
        << "the user has stopped the recording, and needn't be told of its end";
    EXPECT_FALSE(platform::files::exists(folder / "transcripts")) << "nobody has spoken";
}

TEST_F(CallsTests, CallMayEndWhileItsRecordingStarts) {
    Gate startGate;
    openCallSound = [&] { startGate.wait(); };
    startAt(12, 0);
    startCall(zoom);
    advanceUntil([&] { return !state().recording.isIdle(); });
    hangUp();
    advanceUntil([&] { return !state().activeCallApp; });
    EXPECT_EQ(state().recording.kind, RecordingState::Case::starting);
    startGate.open();
    settle();
    EXPECT_TRUE(state().recording.isIdle());
    EXPECT_THAT(notifications->posted(), testing::SizeIs(2)) << "of the beginning and the end";
}

TEST_F(CallsTests, NotifiesOfACallThatCannotBeRecorded) {
    openCallSound = [] { throw platform::Error("no sound server"); };
    startAt(12, 0);
    startCall(zoom);
    advanceUntil([&] { return state().banner.has_value(); });
    ASSERT_THAT(notifications->posted(), testing::SizeIs(1));
    EXPECT_EQ(notifications->posted()[0].title, "Call not being transcribed: Zoom");
    EXPECT_EQ(notifications->posted()[0].body, state().banner->message);
}

TEST_F(CallsTests, RecordsTheNextMeetingWhileEarlierOnesAreTranscribed) {
    // Speech recognition hangs: at the only utterance on Zoom until the first gate opens, and at all later
    // ones until the second does.
    Gate zoomGate, teamsGate;
    std::atomic<int> utterancesHeard = 0;
    recogniser->beforeEach = [&] { (++utterancesHeard == 1 ? zoomGate : teamsGate).wait(); };
    startAt(12, 0);
    startCall(zoom);
    advanceUntil([&] { return state().recording.isRecording(); });
    const auto onZoom = state().recording.meeting;
    microphone->speak();
    waitFor([&] { return utterancesHeard == 1; });
    hangUp(zoom);
    startCall(teams);
    advanceUntil([&] { return state().autoRecordingApp == "teams"; });
    const auto onTeams = state().recording.meeting;
    EXPECT_THAT(state().recording.finishing, ElementsAre(onZoom));
    microphone->speak();
    callSound->speak();
    hangUp(teams);
    advanceUntil([&] { return state().recording.finishing.size() == 2; });
    EXPECT_EQ(app->recordingMeeting()->id, onTeams)
        << "if nothing is being recorded, this is the latest meeting that is still being transcribed";

    // The user starts a recording, which fails, and then another.
    openCallSound = [] { throw platform::Error("no sound server"); };
    app->startMeeting();
    advanceUntil([&] { return state().recording.mayStart(); });
    EXPECT_THAT(state().recording.finishing, ElementsAre(onZoom, onTeams));
    openCallSound = [] {};
    app->startMeeting();
    advanceUntil([&] { return state().recording.isRecording(); });
    const auto byHand = state().recording.meeting;
    app->deleteMeeting(onZoom); // does nothing, as it is still being transcribed
    constexpr double halfAnHour = 1800;
    loop.advance(halfAnHour); // the calls don't get longer while they are transcribed

    teamsGate.open(); // the later call may be finished first
    waitFor([&] { return !state().recording.isProcessing(onTeams); });
    EXPECT_THAT(state().recording.finishing, ElementsAre(onZoom));
    EXPECT_EQ(state().recording.meeting, byHand);
    microphone->speak();
    app->stopMeeting(AppModel::StopReason::manual);
    zoomGate.open();
    settle();
    EXPECT_TRUE(state().recording.isIdle());
    EXPECT_THAT(state().backlog, IsEmpty());

    const std::map<std::int64_t, int> utterances = {{onZoom, 1}, {onTeams, 2}, {byHand, 1}};
    ASSERT_EQ(state().meetings.size(), utterances.size());
    for (const Meeting& meeting : state().meetings) {
        EXPECT_EQ(state().segmentCounts.at(meeting.id), utterances.at(meeting.id));
        if (meeting.id == byHand)
            EXPECT_GE(seconds(meeting), 60);
        else
            EXPECT_LT(seconds(meeting), 60) << "the time for transcribing doesn't count";
    }
    EXPECT_EQ(transcriptFiles().size(), 3u);
    EXPECT_EQ(notifications->posted().size(), 4u)
        << "one for the beginning and one for the end of each call, but none for the manual recording";
}

TEST_F(CallsTests, RecordingEndsWithItsCallAfterAutoRecordIsTurnedOff) {
    start();
    startCall(zoom);
    letTimePass(untilBeginIsNoticed);
    ASSERT_TRUE(state().recording.isRecording());
    app->update([](LavenaSettings& settings) { settings.autoRecord = false; });
    letTimePass(aWhile);
    EXPECT_TRUE(state().recording.isRecording());
    hangUp();
    letTimePass(untilEndIsNoticed);
    EXPECT_TRUE(state().recording.isIdle());
    startCall(zoom);
    letTimePass(untilBeginIsNoticed);
    EXPECT_TRUE(state().recording.isIdle());
    EXPECT_FALSE(state().activeCallApp);
}

TEST_F(CallsTests, LongSilenceEndsACallOnWhichTheUserIsMuted) {
    start();
    startCall(zoom);
    letTimePass(untilBeginIsNoticed);
    ASSERT_TRUE(state().recording.isRecording());
    mute();
    const auto beSilent = [this] {
        deliverSilence(*callSound, shortSilence);
        letTimePass(shortSilence);
    };
    for (int pause = 0; pause < 2; ++pause) {
        callSound->speak();
        beSilent();
        ASSERT_TRUE(state().recording.isRecording()) << "perhaps everybody is reading";
    }
    beSilent(); // together with the last pause, this is more than five minutes
    EXPECT_TRUE(state().recording.isIdle());
}

TEST_F(CallsTests, RecordsTheNextCallAfterAManualStop) {
    start();
    startCall(zoom);
    letTimePass(longSilence); // doesn't end the call, as the user isn't muted
    stop();
    mute();
    letTimePass(shortSilence);
    unmute();
    letTimePass(aWhile);
    EXPECT_TRUE(state().recording.isIdle()) << "still the call whose recording the user has stopped";
    mute();
    letTimePass(longSilence); // ends the call
    unmute();                 // begins the next one
    letTimePass(aWhile);
    EXPECT_TRUE(state().recording.isRecording());
}

TEST_F(CallsTests, MutingAfterALongTalkDoesNotEndTheCall) {
    start();
    startCall(zoom);
    letTimePass(untilBeginIsNoticed);
    deliverSilence(*callSound, longSilence); // the others listen to the user
    letTimePass(longSilence);
    mute(); // for the others' questions
    letTimePass(aWhile);
    ASSERT_TRUE(state().recording.isRecording());
    callSound->speak();
    letTimePass(silenceThatEndsACall - 20);
    callSound->speak(); // just in time
    letTimePass(100);
    stop(); // ends the recording, but not the call
    letTimePass(aWhile);
    unmute();
    letTimePass(aWhile);
    EXPECT_TRUE(state().recording.isIdle()) << "still the call whose recording the user has stopped";
}

TEST_F(CallsTests, RecordsFromEightOClockEvenIfTheUserIsMutedByThen) {
    recordOnlyFrom8To17();
    startAt(7, 59);
    startCall(zoom);
    advanceUntil([&] { return state().activeCallApp.has_value(); });
    mute();
    advanceUntil(8, 1);
    EXPECT_TRUE(state().recording.isRecording());
}

/// A clock that is set back must not prolong the recording after a call. One that jumps ahead, as after
/// sleep, must not end it early.
TEST_F(CallsTests, ClockChangesDoNotAffectCalls) {
    start();
    constexpr double hour = 3600;
    for (const double change : {-hour, 9 * hour}) {
        SCOPED_TRACE(change);
        startCall(zoom);
        letTimePass(untilBeginIsNoticed);
        loop.adjustClock(change);
        letTimePass(aWhile);
        ASSERT_TRUE(state().recording.isRecording());
        loop.adjustClock(change);
        hangUp();
        letTimePass(untilEndIsNoticed);
        ASSERT_TRUE(state().recording.isIdle());
        // The recording begins about 4 s after the call's beginning, and ends about 10 s after its end.
        constexpr double callSeconds = untilBeginIsNoticed + aWhile;
        EXPECT_NEAR(seconds(*state().meeting), callSeconds - 4 + 10, 4);
    }
}

} // namespace
