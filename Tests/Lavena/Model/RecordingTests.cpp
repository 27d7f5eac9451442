#include "Lavena/Texts/L.h"
#include "LavenaAudio/AudioCaptureError.h"
#include "LavenaCore/Storage/Database.h"
#include "Platform/Models/MLModel.h"
#include "Platform/System/Host.h"
#include "Tests/Lavena/Model/ScriptedApplication.h"
#include "Tests/Platform/Models/ModelFolder.h"

using namespace lavena;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

namespace {

using Phase = WhisperTranscriber::Phase;
using Status = ModelStatus::Case;

class RecordingTests : public ScriptedApplication {
protected:
    std::vector<double> starts() const {
        std::vector<double> starts;
        for (const Segment& segment : state().segments) starts.push_back(segment.start);
        return starts;
    }
    std::int64_t storedUtterances() const {
        return TranscriptStore(services.databasePath, true).segmentCount(state().recording.meeting);
    }
};

TEST_F(RecordingTests, ReportsWhatPreventsAStart) {
    platform::Stream<bool> loading; // never ends on its own
    const struct {
        PermissionState microphone;
        std::function<void(const WhisperTranscriber::PhaseCallback&)> load;
        Status status;
        const Text& message;
    } cases[] = {
        {PermissionState::denied, [](const auto&) {}, Status::ready, L::blockedPermissions},
        {PermissionState::granted, nullptr, Status::missing, L::blockedModelMissing},
        {PermissionState::granted,
         [&](const auto& onPhase) {
             onPhase({Phase::Kind::downloading, 1.3});
             loading.next();
         },
         Status::downloading, L::blockedModelPreparing},
        {PermissionState::granted, [](const auto&) { throw platform::Error("no network"); }, Status::failed,
         L::blockedModelFailed},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.message());
        services.microphone = each.microphone;
        model = std::make_unique<Model>(services);
        model->setSetupPane(SetupPane::files);
        if (each.load) {
            recogniser->load = each.load;
            model->prepareModel();
        }
        waitFor([&] { return state().modelStatus.kind == each.status; });
        EXPECT_LE(state().modelStatus.fraction, 1);
        model->startMeeting();
        EXPECT_TRUE(state().recording.isIdle());
        EXPECT_EQ(state().banner->message, each.message());
        EXPECT_EQ(state().selection, SidebarItem::setup());
        EXPECT_EQ(state().setupPane, SetupPane::general);
        EXPECT_THAT(state().meetings, IsEmpty());
    }
    recogniser->load = [](const auto&) {};
    model->prepareModel();
    settle();
    EXPECT_FALSE(state().banner); // it is no longer true
}

TEST_F(RecordingTests, FailedStartLeavesNoMeeting) {
    start();
    startOthers = [] { throw AudioCaptureError(AudioCaptureError::Case::engine, "no server"); };
    model->startMeeting();
    EXPECT_EQ(state().recording.kind, RecordingState::Case::starting);
    model->startMeeting();
    settle();
    EXPECT_TRUE(state().recording.isIdle());
    EXPECT_EQ(state().banner->message, "Audio error: no server");
    EXPECT_THAT(TranscriptStore(services.databasePath).meetings(-1), IsEmpty());

    // If the user selected the new meeting in the meantime, it doesn't stay selected.
    platform::Stream<bool> mayFail;
    startOthers = [&, fail = startOthers] {
        mayFail.next();
        fail();
    };
    model->startMeeting();
    model->deleteMeeting(-1); // makes the model read the list again
    waitFor([&] { return !state().meetings.empty(); });
    model->setSelection(SidebarItem{state().meetings.front().id});
    EXPECT_TRUE(state().meeting);
    mayFail.finish();
    settle();
    EXPECT_FALSE(state().meeting);
    EXPECT_EQ(state().selection, SidebarItem::setup());

    // Its first words, which a full disk refused, aren't kept either.
    Database(services.databasePath, false)
        .execute("CREATE TRIGGER full BEFORE INSERT ON segments BEGIN SELECT RAISE(FAIL, 'full'); END");
    startOthers = [this] {
        microphone->speak();
        throw platform::Error("no server");
    };
    model->startMeeting();
    waitFor([&] { return !state().unsavedReason.empty(); });
    settle();
    EXPECT_EQ(state().unsavedReason, "");

    // Here only this error shows that the microphone isn't allowed.
    startMicrophone = [] { throw AudioCaptureError(AudioCaptureError::Case::microphoneDenied); };
    model->startMeeting();
    settle();
    EXPECT_EQ(model->startBlocker(), StartBlocker::permissions);
    model->grantNextPermission();
    settle();
    EXPECT_EQ(model->startBlocker(), std::nullopt);
}

TEST_F(RecordingTests, KeepsErrorsReportedWhileStarting) {
    start();
    model->showError("old");
    startOthers = [&] { others->onError(std::make_exception_ptr(platform::Error("lost"))); };
    record();
    EXPECT_EQ(state().banner->message, L::systemAudioStopped());
    stop();
    startOthers = [] {};
    record();
    EXPECT_FALSE(state().banner);
}

TEST_F(RecordingTests, HidesTheMicrophoneErrorOnceTheUserIsHeardAgain) {
    platform::Stream<bool> mayRecognise;
    start();
    record();
    recogniser->before = [&] { mayRecognise.next(); };
    microphone->speak();
    loop.advance(5);
    microphone->onError(std::make_exception_ptr(
        AudioCaptureError(AudioCaptureError::Case::deviceChangeFailed, "no input device")));
    waitFor([&] { return bool(state().banner); });
    mayRecognise.finish();
    waitFor([&] { return state().segments.size() == 1; }); // what the user said before
    EXPECT_TRUE(state().banner);
    microphone->deliver(std::vector<float>(16'000 * 10, 0));
    microphone->speak();
    waitFor([&] { return state().segments.size() == 2; });
    EXPECT_FALSE(state().banner);
}

TEST_F(RecordingTests, UtterancesAppearOnceAndInOrder) {
    struct Watcher : AppObserver {
        void segmentsReplaced() override { places.clear(); }
        void segmentInserted(std::size_t place) override { places.push_back(place); }
        std::vector<std::size_t> places;
    } watcher;
    start();
    record();
    const auto id = state().recording.meeting;
    model->addObserver(watcher);
    others->deliver(std::vector<float>(16'000 * 10, 0)); // so that these utterances come later
    others->speak();
    waitFor([&] { return state().segments.size() == 1; });
    microphone->speak();
    waitFor([&] { return state().segments.size() == 2; });
    EXPECT_TRUE(std::ranges::is_sorted(starts()));
    EXPECT_THAT(watcher.places, ElementsAre(0, 0));

    // An utterance that is stored but not yet reported must not appear twice when the whole meeting is read.
    model->deleteMeeting(-1); // makes the model read the list again, in between
    microphone->speak();
    while (storedUtterances() < 3) std::this_thread::yield();
    const auto before = TranscriptStore(services.databasePath).createMeeting("Other", loop.start - 60).id;
    model->setSelection(SidebarItem{before});
    model->setSelection(SidebarItem{id});
    EXPECT_EQ(state().segments.size(), 3u);
    settle();
    waitFor([&] { return state().backlog.at(id) == 0; });
    EXPECT_EQ(state().segments.size(), 3u);
    EXPECT_EQ(state().segmentCounts.at(id), 3);
}

TEST_F(RecordingTests, EndsWhenTheLastWordIsStored) {
    platform::Stream<bool> mayRecognise;
    start();
    record();
    const auto id = state().recording.meeting;
    recogniser->before = [&] { mayRecognise.next(); };
    microphone->speak();
    others->speak();
    model->stopMeeting(Model::StopReason::manual);
    model->deleteMeeting(id);
    waitFor([&] { return state().backlog.at(id) == 2; });
    EXPECT_THAT(state().recording.finishing, ElementsAre(id));
    EXPECT_EQ(model->recordingMeeting()->id, id);
    loop.advance(1800);
    mayRecognise.finish();
    settle();
    EXPECT_TRUE(state().recording.isIdle());
    EXPECT_EQ(state().segments.size(), 2u);
    EXPECT_LT(*state().meeting->endedAt - state().meeting->startedAt, 60);
    EXPECT_THAT(state().segmentCounts, ElementsAre(Pair(id, 2)));
}

TEST_F(RecordingTests, KeepsTheComputerAwake) {
    start();
    record();
    EXPECT_FALSE(awake.expired());
    stop();
    waitFor([this] { return awake.expired(); });
}

/// Closing the laptop after a call must not make the meeting last all night, nor may a clock that is set back
/// make it end before it began.
TEST_F(RecordingTests, ClockChangesDoNotAffectTimes) {
    loop.start = loop.start - 3600; // as if set ahead right after the meeting's start
    start();
    for (const double change : {9 * 3600, -3600}) {
        record();
        microphone->speak();
        waitFor([&] { return state().segments.size() == 1; });
        EXPECT_LT(state().segments.front().end, 60);
        loop.advance(600);
        loop.adjustClock(change);
        EXPECT_NEAR(model->meetingTime() - state().meeting->startedAt, 600, 1);
        stop();
        EXPECT_NEAR(*state().meeting->endedAt - state().meeting->startedAt, 600, 1);
    }
}

TEST_F(RecordingTests, IdentifiesSpeakersDuringAndAfterTheMeeting) {
    start();
    record();
    const auto id = state().recording.meeting;
    others->speak();
    waitFor([&] { return state().segments.size() == 1; });
    others->deliver(std::vector<float>(16'000 * 60, 0));
    turns = {{0, 2, 1}};
    pass(14);
    EXPECT_FALSE(state().speakers.isIdentified());
    pass(2);
    EXPECT_TRUE(state().speakers.isIdentified());

    platform::Stream<bool> mayFind;
    findSpeakers = [&] { mayFind.next(); };
    turns = {{0, 2, 1}, {3, 4, 2}};
    model->stopMeeting(Model::StopReason::manual);
    waitFor([&] { return state().recording.isIdle(); });
    EXPECT_THAT(state().identifyingSpeakers, ElementsAre(id));
    mayFind.finish();
    settle();
    EXPECT_THAT(state().identifyingSpeakers, IsEmpty());
    EXPECT_EQ(state().speakers.turns.size(), 2u);
    EXPECT_THAT(platform::files::read(platform::files::list(folder / "transcripts").front()),
                testing::HasSubstr("Speaker 1: Utterance 1."));
}

TEST_F(RecordingTests, FreesTheNetworksMemoryAfterwards) {
    const ModelFolder files(R"(func main<ios17>(tensor<fp32, [1]> x) {
        tensor<fp32, [16000000]> many = tile(reps = tensor<int32, [1]>([16000000]), x = x);
        tensor<fp32, [1]> r = reduce_max(axes = tensor<int32, [1]>([0]), keep_dims = bool(true), x = many);
    } -> (r);)");
    const platform::MLModel network(files.path());
    const auto work = [&] {
        network.prediction(
            platform::MLDictionaryFeatureProvider({{"x", platform::MLMultiArray::ofFloats({1}, {3})}}));
    };
    recogniser->before = work;
    findSpeakers = [&] {
        work();
        throw platform::Error("a pass that fails");
    };
    for (const bool identifiesSpeakers : {true, false}) {
        change([&](LavenaSettings& settings) { settings.identifySpeakers = identifiesSpeakers; });
        start();
        record();
        const auto before = platform::host::residentMemory();
        others->speak();
        waitFor([&] { return state().segments.size() == 1; });
        EXPECT_GT(platform::host::residentMemory(), before + 50'000'000);
        stop();
        EXPECT_LT(platform::host::residentMemory(), before + 50'000'000) << identifiesSpeakers;
    }
}

TEST_F(RecordingTests, EndsMeetingsLeftOpenByACrash) {
    const auto meeting = [&](double secondsAgo, std::vector<double> ends) {
        TranscriptStore store(services.databasePath);
        const auto id = store.createMeeting("Call", loop.start - secondsAgo).id;
        for (const double end : ends) store.append({id, end - 1, end, Speaker::me, "Hello.", {}});
        return id;
    };
    const auto lengthsInSeconds = [&] {
        std::vector<double> lengths;
        for (const Meeting& each : state().meetings)
            lengths.push_back(each.endedAt ? std::round(*each.endedAt - each.startedAt) : -1);
        return lengths;
    };
    for (int old = 0; old < 4; ++old) meeting(9000 + old, {});
    meeting(2000, {754.5, 12});
    meeting(1000, {});

    services.isOnlyInstance = false; // another instance may be recording
    start();
    EXPECT_THAT(lengthsInSeconds(), ElementsAre(-1, -1, -1, -1, -1, -1));
    services.isOnlyInstance = true;
    { // a meeting that can't be updated doesn't hold up the rest
        Database database(services.databasePath, false);
        database.execute("CREATE TRIGGER broken BEFORE UPDATE ON meetings WHEN old.id = (SELECT max(id) FROM "
                         "meetings) BEGIN SELECT RAISE(FAIL, 'broken'); END");
        start();
        EXPECT_THAT(lengthsInSeconds(), ElementsAre(-1, 755, 0, 0, 0, 0));
        database.execute("DROP TRIGGER broken");
    }
    pass(60);
    EXPECT_THAT(lengthsInSeconds(), ElementsAre(0, 755, 0, 0, 0, 0));
    EXPECT_EQ(platform::files::list(folder / "transcripts").size(), 1u);
    EXPECT_EQ(notifications->posted().size(), 1u) << "what was said last is missing, and nobody would know";
}

TEST_F(RecordingTests, RetriesStoringTheEndOnAFullDisk) {
    start();
    record();
    microphone->speak();
    waitFor([&] { return state().segments.size() == 1; });
    loop.advance(600);
    Database database(services.databasePath, false);
    database.execute("CREATE TRIGGER full BEFORE UPDATE ON meetings BEGIN SELECT RAISE(FAIL, 'full'); END;"
                     "CREATE TRIGGER fuller BEFORE INSERT ON segments BEGIN SELECT RAISE(FAIL, 'full'); END");
    microphone->speak();
    stop();
    EXPECT_FALSE(state().meeting->endedAt);
    database.execute("DROP TRIGGER full");
    pass(180);
    ASSERT_TRUE(state().meeting->endedAt);
    EXPECT_EQ(state().segments.size(), 1u);
    EXPECT_TRUE(state().banner);
    database.execute("DROP TRIGGER fuller");
    while (state().banner) pass(2);
    EXPECT_EQ(state().segments.size(), 2u);
    EXPECT_NEAR(*state().meeting->endedAt - state().meeting->startedAt, 600, 1);
    EXPECT_THAT(platform::files::read(platform::files::list(folder / "transcripts").front()),
                testing::HasSubstr("Utterance 2."))
        << "who is told that all is saved may quit";
}

TEST_F(RecordingTests, NextStartCompletesAFileLeftByAFullDisk) {
    change([](LavenaSettings& settings) { settings.identifySpeakers = false; });
    start();
    record();
    microphone->speak();
    waitFor([&] { return state().segments.size() == 1; });
    Database database(services.databasePath, false);
    database.execute("CREATE TRIGGER full BEFORE INSERT ON segments BEGIN SELECT RAISE(FAIL, 'full'); END");
    microphone->speak();
    stop();
    database.execute("DROP TRIGGER full");
    model.reset();
    loop.advance(10); // drops what is still queued
    platform::waitForAllTasks();
    start();
    EXPECT_THAT(platform::files::read(platform::files::list(folder / "transcripts").front()),
                testing::HasSubstr("Utterance 2."));
}

TEST_F(RecordingTests, StoresTheRecordingWhenTheApplicationEnds) {
    start();
    record();
    microphone->speak();
    loop.adjustClock(9 * 3600);
    loop.advance(600);
    model.reset();
    platform::waitForAllTasks();
    const auto stored = TranscriptStore(services.databasePath).meetings(-1);
    ASSERT_EQ(stored.size(), 1u);
    ASSERT_TRUE(stored.front().endedAt);
    EXPECT_NEAR(*stored.front().endedAt - stored.front().startedAt, 600, 1);
    EXPECT_EQ(TranscriptStore(services.databasePath).segmentCount(stored.front().id), 1);
    start();
    EXPECT_EQ(platform::files::list(folder / "transcripts").size(), 1u);
}

} // namespace
