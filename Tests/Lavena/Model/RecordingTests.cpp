#include "Lavena/Texts/L.h"
#include "LavenaAudio/AudioCaptureError.h"
#include "Platform/Models/MLModel.h"
#include "Platform/System/Host.h"
#include "Tests/Lavena/Model/ScriptedApplication.h"
#include "Tests/Platform/Models/ModelFolder.h"

using namespace lavena;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Pair;

namespace {

using Phase = WhisperTranscriber::Phase;
using Status = ModelStatus::Case;

class RecordingTests : public ScriptedApplication {
protected:
    std::vector<double> utteranceStarts() const {
        std::vector<double> starts;
        for (const Segment& segment : state().segments) starts.push_back(segment.start);
        return starts;
    }
    std::int64_t storedUtterances() const {
        return TranscriptStore(services.databasePath, /*readOnly=*/true)
            .segmentCount(state().recording.meeting);
    }
    std::string transcriptFileText() const { return platform::files::read(transcriptFiles().front()); }

    static constexpr double tenMinutes = 600, halfAnHour = 1800, hour = 3600;
};

TEST_F(RecordingTests, ReportsWhatPreventsAStart) {
    Gate downloadGate; // never opened
    const auto succeed = [](const auto&) {};
    const auto download = [&](const WhisperTranscriber::PhaseCallback& onPhase) {
        onPhase({Phase::Kind::downloading, 1.3}); // 130 % count as 100 %
        downloadGate.wait();
    };
    const auto fail = [](const auto&) { throw platform::Error("no network"); };
    const struct {
        PermissionState microphone = PermissionState::granted;
        std::function<void(const WhisperTranscriber::PhaseCallback&)> loadModel; ///< empty without a model
        Status modelStatus;
        const Text& message;
    } cases[] = {
        {.microphone = PermissionState::denied,
         .loadModel = succeed,
         .modelStatus = Status::ready,
         .message = L::blockedPermissions},
        {.loadModel = nullptr, .modelStatus = Status::missing, .message = L::blockedModelMissing},
        {.loadModel = download, .modelStatus = Status::downloading, .message = L::blockedModelPreparing},
        {.loadModel = fail, .modelStatus = Status::failed, .message = L::blockedModelFailed},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.message());
        services.microphone = each.microphone;
        app = std::make_unique<AppModel>(services);
        app->setSetupPane(SetupPane::files);
        if (each.loadModel) {
            recogniser->load = each.loadModel;
            app->prepareModel();
        }
        waitFor([&] { return state().modelStatus.kind == each.modelStatus; });
        EXPECT_LE(state().modelStatus.fraction, 1);
        app->startMeeting();
        EXPECT_TRUE(state().recording.isIdle());
        EXPECT_EQ(state().banner->message, each.message());
        EXPECT_EQ(state().selection, SidebarItem::setup());
        EXPECT_EQ(state().setupPane, SetupPane::general);
        EXPECT_THAT(state().meetings, IsEmpty());
    }
    recogniser->load = succeed;
    app->prepareModel();
    settle();
    EXPECT_FALSE(state().banner) << "the message no longer applies";
}

TEST_F(RecordingTests, FailedStartLeavesNoMeeting) {
    start();
    openCallSound = [] { throw AudioCaptureError(AudioCaptureError::Case::engine, "no sound server"); };
    app->startMeeting();
    EXPECT_EQ(state().recording.kind, RecordingState::Case::starting);
    app->startMeeting(); // does nothing, as one is already starting
    settle();
    EXPECT_TRUE(state().recording.isIdle());
    EXPECT_EQ(state().banner->message, "Audio error: no sound server");
    EXPECT_THAT(storedMeetings(), IsEmpty());
}

TEST_F(RecordingTests, FailedStartDeselectsItsMeeting) {
    start();
    Gate failureGate;
    openCallSound = [&] {
        failureGate.wait();
        throw platform::Error("no sound server");
    };
    app->startMeeting();
    refreshMeetings();
    waitFor([&] { return !state().meetings.empty(); });
    app->setSelection(SidebarItem{state().meetings.front().id});
    EXPECT_TRUE(state().meeting);
    failureGate.open();
    settle();
    EXPECT_FALSE(state().meeting);
    EXPECT_EQ(state().selection, SidebarItem::setup());
}

TEST_F(RecordingTests, WordsSaidBeforeAFailedStartNeedNotBeSaved) {
    start();
    refuseUtterances();
    openCallSound = [this] {
        microphone->speak();
        throw platform::Error("no sound server");
    };
    app->startMeeting();
    waitFor([&] { return !state().unsavedReason.empty(); });
    settle();
    EXPECT_EQ(state().unsavedReason, "") << "the meeting is gone, and nothing is left to save";
}

TEST_F(RecordingTests, MicrophoneCountsAsAllowedUntilTheSystemRefusesIt) {
    start();
    openMicrophone = [] { throw AudioCaptureError(AudioCaptureError::Case::microphoneDenied); };
    app->startMeeting();
    settle();
    EXPECT_EQ(app->startBlocker(), StartBlocker::permissions);
    app->grantNextPermission();
    settle();
    EXPECT_EQ(app->startBlocker(), std::nullopt);
}

TEST_F(RecordingTests, KeepsErrorsReportedWhileStarting) {
    start();
    app->showError("old");
    openCallSound = [&] { callSound->onError(std::make_exception_ptr(platform::Error("lost"))); };
    record();
    EXPECT_EQ(state().banner->message, L::systemAudioStopped());
    stop();
    openCallSound = [] {};
    record();
    EXPECT_FALSE(state().banner) << "a new recording begins without old errors";
}

TEST_F(RecordingTests, HidesTheMicrophoneErrorOnceTheUserIsHeardAgain) {
    Gate recognitionGate;
    start();
    record();
    recogniser->beforeEach = [&] { recognitionGate.wait(); };
    microphone->speak();
    loop.advance(5);
    microphone->onError(std::make_exception_ptr(
        AudioCaptureError(AudioCaptureError::Case::deviceChangeFailed, "no input device")));
    waitFor([&] { return bool(state().banner); });
    recognitionGate.open();
    waitForUtterances(1);
    EXPECT_TRUE(state().banner) << "the user said this before the error";
    deliverSilence(*microphone, 10); // so that the next utterance has a later time than the error
    microphone->speak();
    waitForUtterances(2);
    EXPECT_FALSE(state().banner);
}

TEST_F(RecordingTests, UtterancesAppearInTheOrderOfTheirTimes) {
    struct Observer : AppObserver {
        void segmentsReplaced() override { insertedAt.clear(); }
        void segmentInserted(std::size_t index) override { insertedAt.push_back(index); }
        std::vector<std::size_t> insertedAt;
    } observer;
    start();
    record();
    app->addObserver(observer);
    deliverSilence(*callSound, 10); // so that the others speak after the user, but are transcribed first
    callSound->speak();
    waitForUtterances(1);
    microphone->speak();
    waitForUtterances(2);
    EXPECT_TRUE(std::ranges::is_sorted(utteranceStarts()));
    EXPECT_THAT(observer.insertedAt, ElementsAre(0, 0));
}

/// An utterance is stored, but the main loop hasn't heard of it yet. If the user returns to the meeting in
/// this moment, the utterance is read from the database, and then also reported to the loop.
TEST_F(RecordingTests, UtterancesAppearOnlyOnce) {
    start();
    record();
    const auto id = state().recording.meeting;
    refreshMeetings(); // runs in the background, and mustn't count the next utterance a second time
    microphone->speak();
    while (storedUtterances() < 1) std::this_thread::yield();
    const auto other = TranscriptStore(services.databasePath).createMeeting("Other", loop.start - 60).id;
    app->setSelection(SidebarItem{other});
    app->setSelection(SidebarItem{id});
    EXPECT_EQ(state().segments.size(), 1u);
    settle();
    waitFor([&] { return state().backlog.at(id) == 0; });
    EXPECT_EQ(state().segments.size(), 1u);
    EXPECT_EQ(state().segmentCounts.at(id), 1);
}

TEST_F(RecordingTests, EndsWhenTheLastWordIsStored) {
    Gate recognitionGate;
    start();
    record();
    const auto id = state().recording.meeting;
    recogniser->beforeEach = [&] { recognitionGate.wait(); };
    microphone->speak();
    callSound->speak();
    app->stopMeeting(AppModel::StopReason::manual);
    app->deleteMeeting(id); // does nothing, as it is still being transcribed
    waitFor([&] { return state().backlog.at(id) == 2; });
    EXPECT_THAT(state().recording.finishing, ElementsAre(id));
    EXPECT_EQ(app->recordingMeeting()->id, id);
    loop.advance(halfAnHour);
    recognitionGate.open();
    settle();
    EXPECT_TRUE(state().recording.isIdle());
    EXPECT_EQ(state().segments.size(), 2u);
    EXPECT_LT(seconds(*state().meeting), 60) << "the half hour for transcribing doesn't count";
    EXPECT_THAT(state().segmentCounts, ElementsAre(Pair(id, 2)));
}

TEST_F(RecordingTests, KeepsTheComputerAwake) {
    start();
    record();
    EXPECT_FALSE(wakeLock.expired());
    stop();
    waitFor([this] { return wakeLock.expired(); });
}

/// The simulated clock dates the beginning of a meeting, and the computer's own clock what is said. So
/// setting only the simulated clock is as if the user set the clock between the beginning and the first
/// words.
TEST_F(RecordingTests, ClockChangeAtTheStartDoesNotShiftUtterances) {
    start();
    for (const double change : {-hour, 9 * hour}) {
        loop.adjustClock(change);
        record();
        microphone->speak();
        waitForUtterances(1);
        EXPECT_LT(state().segments.front().end, 60) << "seconds after the beginning";
        stop();
    }
}

/// Closing the laptop after a call must not make the meeting last all night, nor may a clock that is set back
/// make it end before it began.
TEST_F(RecordingTests, ClockChangesDoNotAffectTheLengthOfAMeeting) {
    start();
    for (const double change : {9 * hour, -hour}) {
        record();
        loop.advance(tenMinutes);
        loop.adjustClock(change);
        EXPECT_NEAR(app->steadyNow() - state().meeting->startedAt, tenMinutes, 1);
        stop();
        EXPECT_NEAR(seconds(*state().meeting), tenMinutes, 1);
    }
}

TEST_F(RecordingTests, IdentifiesSpeakersDuringAndAfterTheMeeting) {
    start();
    record();
    const auto id = state().recording.meeting;
    callSound->speak();
    waitForUtterances(1);
    deliverSilence(*callSound, 60); // during a meeting, speakers are first identified after a minute
    identifiedTurns = {{.start = 0, .end = 2, .speaker = 1}};
    constexpr double secondsBetweenAttempts = 15;
    letTimePass(secondsBetweenAttempts - 1);
    EXPECT_FALSE(state().speakers.isIdentified());
    letTimePass(2);
    EXPECT_TRUE(state().speakers.isIdentified());

    Gate identificationGate;
    beforeIdentifying = [&] { identificationGate.wait(); };
    identifiedTurns.push_back({.start = 3, .end = 4, .speaker = 2});
    app->stopMeeting(AppModel::StopReason::manual);
    waitFor([&] { return state().recording.isIdle(); });
    EXPECT_THAT(state().identifyingSpeakers, ElementsAre(id));
    identificationGate.open();
    settle();
    EXPECT_THAT(state().identifyingSpeakers, IsEmpty());
    EXPECT_EQ(state().speakers.turns.size(), 2u);
    EXPECT_THAT(transcriptFileText(), HasSubstr("Speaker 1: Utterance 1."));
}

TEST_F(RecordingTests, FreesTheMemoryOfNeuralNetworksAfterwards) {
    // This network needs 64 MB, for 16 million numbers.
    constexpr int mostOfTheNetwork = 50'000'000;
    const ModelFolder files(R"(func main<ios17>(tensor<fp32, [1]> x) {
        tensor<fp32, [16000000]> many = tile(reps = tensor<int32, [1]>([16000000]), x = x);
        tensor<fp32, [1]> r = reduce_max(axes = tensor<int32, [1]>([0]), keep_dims = bool(true), x = many);
    } -> (r);)");
    const platform::MLModel network(files.path());
    const auto useNetwork = [&] {
        network.prediction(
            platform::MLDictionaryFeatureProvider({{"x", platform::MLMultiArray::ofFloats({1}, {3})}}));
    };
    recogniser->beforeEach = useNetwork;
    beforeIdentifying = [&] {
        useNetwork();
        throw platform::Error("fails, but must free its memory, too");
    };
    for (const bool identifiesSpeakers : {true, false}) {
        change([&](LavenaSettings& settings) { settings.identifySpeakers = identifiesSpeakers; });
        start();
        record();
        const auto memoryBefore = platform::host::residentMemory();
        callSound->speak();
        waitForUtterances(1);
        EXPECT_GT(platform::host::residentMemory(), memoryBefore + mostOfTheNetwork);
        stop();
        EXPECT_LT(platform::host::residentMemory(), memoryBefore + mostOfTheNetwork) << identifiesSpeakers;
    }
}

/// A meeting that a crash has left open ends with its last utterance.
TEST_F(RecordingTests, EndsMeetingsLeftOpenByACrash) {
    const auto addOpenMeeting = [&](double secondsAgo, const std::vector<double>& utteranceEnds = {}) {
        TranscriptStore store(services.databasePath);
        const auto id = store.createMeeting("Call", loop.start - secondsAgo).id;
        for (const double end : utteranceEnds) store.append({id, end - 1, end, Speaker::me, "Hello.", {}});
    };
    constexpr double open = -1;
    const auto lengthsInSeconds = [&] { // the newest meeting first
        std::vector<double> lengths;
        for (const Meeting& each : state().meetings)
            lengths.push_back(each.endedAt ? std::round(seconds(each)) : open);
        return lengths;
    };
    // There may be many such meetings, and all of them must be ended, not only the newest.
    for (int hoursAgo = 6; hoursAgo > 2; --hoursAgo) addOpenMeeting(hoursAgo * hour);
    addOpenMeeting(2 * hour, /*utteranceEnds=*/{750, 12}); // the later one was transcribed first
    addOpenMeeting(1 * hour);

    services.isOnlyInstance = false; // a second Lavena is running, and may be recording these meetings
    start();
    EXPECT_THAT(lengthsInSeconds(), ElementsAre(open, open, open, open, open, open));
    services.isOnlyInstance = true;

    // The newest meeting can't be updated at first, but doesn't hold up the rest.
    execute("CREATE TRIGGER broken BEFORE UPDATE ON meetings WHEN old.id = (SELECT max(id) FROM meetings) "
            "BEGIN SELECT RAISE(FAIL, 'broken'); END");
    start();
    EXPECT_THAT(lengthsInSeconds(), ElementsAre(open, 750, 0, 0, 0, 0));
    execute("DROP TRIGGER broken");
    letTimePass(60); // Lavena tries again every minute to end meetings that a crash has left open
    EXPECT_THAT(lengthsInSeconds(), ElementsAre(0, 750, 0, 0, 0, 0));
    EXPECT_EQ(transcriptFiles().size(), 1u) << "of the only one with utterances";
    EXPECT_EQ(notifications->posted().size(), 1u) << "the user must learn that the end of a call is missing";
}

TEST_F(RecordingTests, RetriesStoringTheEndOnAFullDisk) {
    start();
    record();
    microphone->speak();
    waitForUtterances(1);
    loop.advance(tenMinutes);
    refuseUtterances();
    execute("CREATE TRIGGER noEnd BEFORE UPDATE ON meetings BEGIN SELECT RAISE(FAIL, 'full'); END");
    microphone->speak();
    stop();
    EXPECT_FALSE(state().meeting->endedAt);
    execute("DROP TRIGGER noEnd"); // there is room for the meeting's end, but not for its last words
    letTimePass(180);              // several attempts: after a recording, Lavena tries every ten seconds
    ASSERT_TRUE(state().meeting->endedAt);
    EXPECT_EQ(state().segments.size(), 1u);
    EXPECT_TRUE(state().banner);
    acceptUtterances();
    while (state().banner) letTimePass(2);
    EXPECT_EQ(state().segments.size(), 2u);
    EXPECT_NEAR(seconds(*state().meeting), tenMinutes, 1);
    EXPECT_THAT(transcriptFileText(), HasSubstr("Utterance 2."))
        << "without the banner, the user believes that everything is saved, and may quit";
}

TEST_F(RecordingTests, NextStartCompletesAFileLeftByAFullDisk) {
    change([](LavenaSettings& settings) { settings.identifySpeakers = false; });
    start();
    record();
    microphone->speak();
    waitForUtterances(1);
    refuseUtterances();
    microphone->speak();
    stop();
    acceptUtterances();
    app.reset();
    loop.advance(10); // the next attempt to store the rest would be due, but the application has ended
    platform::waitForAllTasks();
    start();
    EXPECT_THAT(transcriptFileText(), HasSubstr("Utterance 2."));
}

TEST_F(RecordingTests, StoresTheRecordingWhenTheApplicationEnds) {
    start();
    record();
    microphone->speak();
    loop.adjustClock(9 * hour); // must not make the meeting longer
    loop.advance(tenMinutes);
    app.reset();
    platform::waitForAllTasks();
    const auto stored = storedMeetings();
    ASSERT_EQ(stored.size(), 1u);
    ASSERT_TRUE(stored.front().endedAt);
    EXPECT_NEAR(seconds(stored.front()), tenMinutes, 1);
    EXPECT_EQ(TranscriptStore(services.databasePath).segmentCount(stored.front().id), 1);
    start();
    EXPECT_EQ(transcriptFiles().size(), 1u);
}

} // namespace
