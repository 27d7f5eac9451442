#include "Lavena/Shell/Quitting.h"

#include "Tests/Lavena/Model/ScriptedApplication.h"

using namespace lavena;

namespace {

/// The user asks an application to quit. If it asks back whether they are sure, `answer` is their answer.
class QuittingTests : public ScriptedApplication {
protected:
    void start() {
        quitting.reset();
        ScriptedApplication::start();
        const auto askUser = [this] {
            ++timesAsked;
            whileAsking();
            return answer == yes;
        };
        quitting.emplace(*app, loop, askUser, /*end=*/[this] { ++timesEnded; });
    }
    ~QuittingTests() override { quitting.reset(); }

    void quit(Quitting::Reason reason = Quitting::Reason::user) { quitting->request(reason); }

    enum Answer { no, yes };
    Answer answer = no;
    std::function<void()> whileAsking = [] {}; ///< called while the question is open
    int timesAsked = 0, timesEnded = 0;
    std::optional<Quitting> quitting;
};

TEST_F(QuittingTests, AnIdleProgramEndsAtOnce) {
    start();
    quit();
    EXPECT_EQ(timesAsked, 0);
    EXPECT_EQ(timesEnded, 1);
}

TEST_F(QuittingTests, GoesOnRecordingIfTheUserChangesTheirMind) {
    start();
    record();
    answer = no;
    quit();
    EXPECT_EQ(timesAsked, 1);
    EXPECT_TRUE(state().recording.isRecording());
}

TEST_F(QuittingTests, SavesTheWholeRecordingBeforeTheEnd) {
    Gate recognitionGate, identificationGate;
    recogniser->beforeEach = [&] { recognitionGate.wait(); };
    beforeIdentifying = [&] { identificationGate.wait(); };
    identifiedTurns = {{.start = 0, .end = 2, .speaker = 1}};
    start();
    record();
    const auto id = state().recording.meeting;
    callSound->speak();

    answer = yes;
    whileAsking = [&] { quit(); };
    quit();
    quit();
    EXPECT_EQ(timesAsked, 1) << "one question is enough, however often the user tries to quit";
    EXPECT_THAT(state().recording.finishing, testing::ElementsAre(id));
    app->startMeeting();
    EXPECT_THAT(state().recording.kind, RecordingState::Case::idle)
        << "with a new recording, the program would never end";

    recognitionGate.open();
    waitFor([&] { return state().recording.isIdle(); });
    EXPECT_EQ(TranscriptStore(services.databasePath).segmentCount(id), 1);
    EXPECT_EQ(timesEnded, 0) << "the speakers are still being identified";
    identificationGate.open();
    settle();
    EXPECT_EQ(timesEnded, 1);
    EXPECT_TRUE(state().speakers.isIdentified());
}

/// The user agrees to quit, as everything will be saved. But while the question is open, the disk gets full.
/// So the application asks again, and warns of the loss.
TEST_F(QuittingTests, AsksAgainIfUtterancesCannotBeSaved) {
    start();
    record();
    microphone->speak();
    whileAsking = [&] {
        const bool isFirstQuestion = timesAsked == 1;
        answer = isFirstQuestion ? yes : no;
        if (!isFirstQuestion) return;
        refuseUtterances();
        microphone->speak();
    };
    quit();
    settle();
    EXPECT_EQ(timesAsked, 2);
    EXPECT_TRUE(state().recording.isIdle());
    EXPECT_FALSE(quitting->isUnderWay());

    quit(); // leads to the third question
    EXPECT_FALSE(quitting->isUnderWay());
    acceptUtterances();
    letTimePass(20); // until the application tries again to store the utterance
    EXPECT_EQ(state().unsavedReason, "");
    EXPECT_EQ(timesEnded, 0);
    quit();
    EXPECT_EQ(timesAsked, 3) << "now there is nothing to ask about";
    EXPECT_EQ(timesEnded, 1);
}

TEST_F(QuittingTests, AsksOnlyOnceIfTheUserAcceptsALoss) {
    start();
    record();
    refuseUtterances();
    microphone->speak();
    waitFor([&] { return !state().unsavedReason.empty(); });
    answer = yes;
    quit();
    settle();
    EXPECT_EQ(timesAsked, 1);
    EXPECT_EQ(timesEnded, 1);
}

TEST_F(QuittingTests, EndOfTheSessionOverridesTheUsersAnswer) {
    start();
    app->startMeeting(); // the question comes even if the recording is still starting
    whileAsking = [&] { quit(Quitting::Reason::system); };
    answer = no;
    quit();
    EXPECT_EQ(timesAsked, 1);
    EXPECT_TRUE(quitting->isUnderWay()) << "the answer comes too late";
    EXPECT_FALSE(quitting->tryCancel());
    quit(Quitting::Reason::restart);
    EXPECT_FALSE(quitting->isRestart()) << "it would start in a session that has ended";
}

TEST_F(QuittingTests, EndOfTheSessionWaitsForTheRecordingButOnlyBrieflyToIdentifySpeakers) {
    Gate startGate, identificationGate;
    openCallSound = [&] { startGate.wait(); };
    beforeIdentifying = [&] { identificationGate.wait(); };
    change([](LavenaSettings& settings) { settings.autoRecord = true; });
    start();
    app->startMeeting();
    quit(Quitting::Reason::system);
    EXPECT_EQ(state().recording.kind, RecordingState::Case::starting);
    startGate.open();
    waitFor([&] { return state().recording.kind != RecordingState::Case::starting; });
    callSound->speak();
    waitFor([&] { return state().recording.isIdle(); });
    ASSERT_FALSE(state().identifyingSpeakers.empty());
    loop.advance(Quitting::maxIdentifyingSeconds - 1);
    EXPECT_EQ(timesEnded, 0);
    loop.advance(2);
    EXPECT_EQ(timesEnded, 1);
    identificationGate.open();
    startCall(zoom);
    letTimePass(10);
    EXPECT_EQ(timesEnded, 1);
    EXPECT_EQ(state().meetings.size(), 1u) << "a call that begins now mustn't be recorded";
}

/// When the user starts the program again, the new instance calls tryCancel() in the one that is quitting.
TEST_F(QuittingTests, StartingTheProgramAgainCancelsQuitting) {
    Gate recognitionGate;
    recogniser->beforeEach = [&] { recognitionGate.wait(); };
    change([](LavenaSettings& settings) { settings.autoRecord = true; });
    start();
    startCall(zoom);
    letTimePass(10);
    callSound->speak();
    answer = yes;
    quit();
    EXPECT_TRUE(quitting->tryCancel());
    EXPECT_FALSE(quitting->isUnderWay());
    loop.advance(2);
    waitFor([&] { return state().recording.isRecording(); }); // the call goes on
    recognitionGate.open();
    settle();
}

/// Once everything is saved, the old instance only identifies the speakers. The new one usually waits for
/// that, and then opens its window.
TEST_F(QuittingTests, StartingTheProgramAgainCancelsQuittingIfIdentifyingSpeakersTakesLong) {
    Gate identificationGate;
    beforeIdentifying = [&] { identificationGate.wait(); };
    identifiedTurns = {{.start = 0, .end = 2, .speaker = 1}};
    start();
    record();
    callSound->speak();
    answer = yes;
    quit(Quitting::Reason::restart);
    waitFor([&] { return state().recording.isIdle(); });
    EXPECT_FALSE(quitting->tryCancel()) << "the new instance can soon open its window";
    loop.advance(Quitting::maxIdentifyingSeconds / 2); // over 10 s, the most that a user should wait
    EXPECT_TRUE(quitting->tryCancel()) << "the user has waited too long, and gets the old instance's window";
    loop.advance(Quitting::maxIdentifyingSeconds);
    EXPECT_EQ(timesEnded, 0);
    identificationGate.open();
    settle();
    quit();
    EXPECT_EQ(timesEnded, 1);
    EXPECT_FALSE(quitting->isRestart());
}

} // namespace
