#include "Lavena/Shell/Quitting.h"

#include "LavenaCore/Storage/Database.h"
#include "Tests/Lavena/Model/ScriptedApplication.h"

using namespace lavena;

namespace {

class QuittingTests : public ScriptedApplication {
protected:
    void quitAsUser(bool isConfirmed) {
        duringQuestion = [isConfirmed] { return isConfirmed; };
        quitting.emplace(
            *model, loop, [this] { return ++questions, duringQuestion(); }, [this] { ++ends; });
        quitting->request(Quitting::By::user);
    }
    ~QuittingTests() override { quitting.reset(); }

    std::optional<Quitting> quitting;
    std::function<bool()> duringQuestion;
    int questions = 0, ends = 0;
};

TEST_F(QuittingTests, AnIdleProgramEndsAtOnce) {
    start();
    quitAsUser(false);
    EXPECT_EQ(questions, 0);
    EXPECT_EQ(ends, 1);
}

TEST_F(QuittingTests, SavesTheWholeRecordingOnceConfirmed) {
    platform::Stream<bool> mayRecognise, mayFind;
    recogniser->before = [&] { mayRecognise.next(); };
    findSpeakers = [&] { mayFind.next(); };
    turns = {{0, 2, 1}};
    start();
    record();
    const auto id = state().recording.meeting;
    others->speak();

    quitAsUser(false);
    EXPECT_EQ(questions, 1);
    EXPECT_TRUE(state().recording.isRecording());

    duringQuestion = [&] { return quitting->request(Quitting::By::user), true; };
    quitting->request(Quitting::By::user);
    quitting->request(Quitting::By::user);
    EXPECT_EQ(questions, 2) << "one at a time, and one is enough";
    EXPECT_THAT(state().recording.finishing, testing::ElementsAre(id));
    model->startMeeting();
    EXPECT_THAT(state().recording.kind, RecordingState::Case::idle) << "the end would never come";

    mayRecognise.finish();
    waitFor([&] { return state().recording.isIdle(); });
    EXPECT_EQ(TranscriptStore(services.databasePath).segmentCount(id), 1);
    EXPECT_EQ(ends, 0) << "who spoke is still being found out";
    mayFind.finish();
    settle();
    EXPECT_EQ(ends, 1);
    EXPECT_TRUE(state().speakers.isIdentified());
}

TEST_F(QuittingTests, DiscardsUnsavedUtterancesOnlyIfConfirmed) {
    start();
    record();
    microphone->speak();
    Database disk(services.databasePath, false);
    const auto fill = [&] {
        disk.execute("CREATE TRIGGER full BEFORE INSERT ON segments BEGIN SELECT RAISE(FAIL, 'full'); END");
        microphone->speak();
    };
    quitAsUser(false);
    duringQuestion = [&] {
        const bool isAllSaved = state().unsavedReason.empty();
        if (isAllSaved) fill();
        return isAllSaved;
    };
    quitting->request(Quitting::By::user);
    settle();
    EXPECT_EQ(questions, 3) << "the second promised that all would be saved";
    EXPECT_TRUE(state().recording.isIdle());
    EXPECT_FALSE(quitting->isUnderWay());

    quitting->request(Quitting::By::user);
    EXPECT_FALSE(quitting->isUnderWay()) << "it still waits";
    disk.execute("DROP TRIGGER full");
    pass(20);
    EXPECT_EQ(state().unsavedReason, "");
    EXPECT_EQ(ends, 0);
    quitting->request(Quitting::By::user);
    EXPECT_EQ(questions, 4);
    EXPECT_EQ(ends, 1);

    quitting.reset();
    start();
    record();
    fill();
    waitFor([&] { return !state().unsavedReason.empty(); });
    quitAsUser(true);
    settle();
    EXPECT_EQ(questions, 5) << "he knew";
    EXPECT_EQ(ends, 2);
}

TEST_F(QuittingTests, SystemRequestIsNotConfirmedAndTimesOut) {
    platform::Stream<bool> mayStart, mayFind;
    startOthers = [&] { mayStart.next(); };
    findSpeakers = [&] { mayFind.next(); };
    change([](LavenaSettings& settings) { settings.autoRecord = true; });
    start();
    model->startMeeting();
    quitAsUser(false);
    duringQuestion = [&] { return quitting->request(Quitting::By::system), false; };
    quitting->request(Quitting::By::user);
    EXPECT_TRUE(quitting->isUnderWay()) << "the system came first";
    EXPECT_FALSE(quitting->tryCancel());
    quitting->request(Quitting::By::restart);
    EXPECT_FALSE(quitting->isRestart()) << "it would start in a session that has ended";

    EXPECT_EQ(state().recording.kind, RecordingState::Case::starting);
    mayStart.finish();
    waitFor([&] { return state().recording.kind != RecordingState::Case::starting; });
    others->speak();
    waitFor([&] { return state().recording.isIdle(); });
    ASSERT_FALSE(state().identifyingSpeakers.empty());
    loop.advance(Quitting::speakersLimitSeconds - 1);
    EXPECT_EQ(ends, 0);
    loop.advance(2);
    EXPECT_EQ(ends, 1);
    mayFind.finish();
    call({"us.zoom.xos"});
    pass(10);
    EXPECT_EQ(ends, 1);
    EXPECT_EQ(state().meetings.size(), 1u) << "a call was recorded that began meanwhile";
}

TEST_F(QuittingTests, StartingAgainCancelsQuitting) {
    platform::Stream<bool> mayRecognise, mayFind;
    recogniser->before = [&] { mayRecognise.next(); };
    findSpeakers = [&] { mayFind.next(); };
    turns = {{0, 2, 1}};
    change([](LavenaSettings& settings) { settings.autoRecord = true; });
    start();
    call({"us.zoom.xos"});
    pass(10);
    others->speak();
    quitAsUser(true);
    EXPECT_TRUE(quitting->tryCancel());
    EXPECT_FALSE(quitting->isUnderWay());
    loop.advance(2);
    waitFor([&] { return state().recording.isRecording(); }); // the call goes on
    others->speak();

    model->update([](LavenaSettings& settings) { settings.autoRecord = false; });
    quitting->request(Quitting::By::restart);
    mayRecognise.finish();
    waitFor([&] { return state().recording.isIdle(); });
    EXPECT_FALSE(quitting->tryCancel()) << "all is written, and a new version may wait";
    loop.advance(Quitting::speakersLimitSeconds / 2);
    EXPECT_TRUE(quitting->tryCancel());
    loop.advance(Quitting::speakersLimitSeconds);
    EXPECT_EQ(ends, 0);
    mayFind.finish();
    settle();
    quitting->request(Quitting::By::user);
    EXPECT_EQ(ends, 1);
    EXPECT_FALSE(quitting->isRestart());
}

} // namespace
