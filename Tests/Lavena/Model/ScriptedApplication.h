#pragma once

#include "Lavena/Model/AppModel.h"
#include "LavenaAudio/AudioSource.h"
#include "LavenaCore/Settings/SettingsStore.h"
#include "LavenaCore/Storage/Database.h"
#include "LavenaCore/Storage/TranscriptStore.h"
#include "LavenaSpeakers/DiarizationEngine.h"
#include "LavenaTranscription/WhisperTranscriber.h"
#include "Platform/Net/Http.h"
#include "Platform/System/Files.h"
#include "Platform/Tasks/MainLoop.h"
#include "Platform/Tasks/Stream.h"
#include "Platform/Tasks/Task.h"
#include "Tests/LavenaTranscription/ScriptedMeeting.h"
#include "Tests/Support/Desktop.h"
#include "Tests/Support/Environment.h"

#include <gmock/gmock.h>

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

/// Lavena without its windows. Time is simulated and passes as fast as possible. Database, settings, files
/// and chats are real, while sound, speech recognition and desktop do what the test says.
///
/// Looking for calls, opening a microphone, identifying speakers and keeping the computer awake may take
/// long. So a test fails if the main loop's thread does any of these itself.
class ScriptedApplication : public testing::Test {
protected:
    ScriptedApplication() : home_("HOME", folder.path().string()), language_("en_US.UTF-8"), services(loop) {
        using namespace lavena;
        services.databasePath = folder / "data/lavena.sqlite";
        services.transcriptServer = "/usr/bin/lavena-mcp";
        services.keyring = keyring;
        services.autostart = autostart;
        services.notifications = notifications;
        services.opener = opener;
        services.installedCallApps = [] { return std::set<std::string>{"us.zoom.xos"}; };
        services.stayAwake = [this] {
            expectNotTheLoopThread();
            const auto held = std::make_shared<int>();
            wakeLock = held;
            return held;
        };
        services.transcriber = recogniser;
        services.diarization =
            std::make_shared<DiarizationEngine>([this](const auto&, DiarizationEngine::Cache&) {
                expectNotTheLoopThread();
                beforeIdentifying();
                return identifiedTurns;
            });
        services.audioActivity = [this] {
            expectNotTheLoopThread();
            const std::lock_guard lock(mutex_);
            return activity_;
        };
        services.audioSources = [this]() -> std::vector<std::shared_ptr<AudioSource>> {
            expectNotTheLoopThread();
            microphone = std::make_shared<ManualSource>(Speaker::me, openMicrophone);
            callSound = std::make_shared<ManualSource>(Speaker::others, openCallSound);
            return {microphone, callSound};
        };
        services.requestMicrophone = [] { return PermissionState::granted; };
        services.findProgram = [](ChatEngine) { return std::nullopt; };
        services.updateTransport = [](const platform::HttpRequest&) -> platform::HttpResponse {
            throw platform::Error("no network in tests");
        };
        change([&](LavenaSettings& settings) {
            settings.onboardingDone = true;
            settings.echoSuppression = false; // it delays utterances by seconds
            settings.transcriptFolder = (folder / "transcripts").string();
        });
    }
    ~ScriptedApplication() override {
        app.reset();
        platform::waitForAllTasks();
    }

    /// Changes the saved settings, which the application reads when it starts.
    void change(const std::function<void(lavena::LavenaSettings&)>& change) const {
        lavena::SettingsStore store(folder / "data/settings.json");
        auto settings = store.load();
        change(settings);
        store.save(settings);
    }
    /// Starts the application, with its speech model loaded.
    void start() {
        app = std::make_unique<lavena::AppModel>(services);
        app->prepareModel();
        settle();
    }
    /// Runs the loop until nothing is left in the background but a recording.
    void settle() {
        ASSERT_TRUE(loop.runUntil([this] { return !app->isBusy(); }));
        loop.runDue();
    }
    /// Lets time pass. At first, the application can react every two seconds, as often as it looks for calls.
    /// After half a minute, it can do so only once a minute, because that makes the tests faster.
    void letTimePass(double seconds) {
        for (double passed = 0; passed < seconds;) {
            const double step = std::min(seconds - passed, passed < 30 ? 2.0 : 60.0);
            loop.advance(step);
            settle();
            passed += step;
        }
    }
    void waitFor(const std::function<bool()>& condition) { ASSERT_TRUE(loop.runUntil(condition)); }
    /// Waits until the shown meeting has this many utterances.
    void waitForUtterances(std::size_t count) {
        waitFor([&] { return state().segments.size() == count; });
    }

    void record() {
        app->startMeeting();
        settle();
        ASSERT_TRUE(state().recording.isRecording());
    }
    void stop() {
        app->stopMeeting(lavena::AppModel::StopReason::manual);
        settle();
        ASSERT_TRUE(state().recording.isIdle());
    }

    static constexpr const char *zoom = "us.zoom.xos", *teams = "com.microsoft.teams2",
                                *slack = "com.tinyspeck.slackmacgap";
    /// From now on, this application plays sound and uses the microphone, as during a call.
    void startCall(const std::string& application) {
        const std::lock_guard lock(mutex_);
        activity_.push_back({.bundleID = application,
                             .appBundleID = application,
                             .appName = "App " + application,
                             .input = true,
                             .output = true});
    }
    void hangUp(const std::string& application = zoom) {
        const std::lock_guard lock(mutex_);
        std::erase_if(activity_, [&](const auto& activity) { return activity.bundleID == application; });
    }
    /// The user mutes themselves: until unmute(), the applications only play sound.
    void mute() { useMicrophone(false); }
    void unmute() { useMicrophone(true); }
    /// Lets the source deliver silence.
    static void deliverSilence(ManualSource& source, int seconds) {
        source.deliver(std::vector<float>(std::size_t(seconds) * 16'000));
    }

    // As on a full disk, the database refuses to store utterances.
    void refuseUtterances() const {
        execute("CREATE TRIGGER full BEFORE INSERT ON segments BEGIN SELECT RAISE(FAIL, 'full'); END");
    }
    void acceptUtterances() const { execute("DROP TRIGGER full"); }
    /// Changes the database as another program would.
    void execute(const char* sql) const {
        lavena::Database(services.databasePath, /*readOnly=*/false).execute(sql);
    }

    /// Creates the folders of the speech model "small", as if it had been downloaded.
    void downloadSmallModel() const {
        const auto small = folder / "data/models/models/tensylinc/auralex-coreml/openai_whisper-small";
        for (const char* part : {"AudioEncoder.mlmodelc", "TextDecoder.mlmodelc", "MelSpectrogram.mlmodelc"})
            platform::files::createFolder(small / part);
    }
    /// Makes the application read the list of meetings from the database, as it does after every deletion.
    void refreshMeetings() {
        constexpr int noSuchMeeting = -1;
        app->deleteMeeting(noSuchMeeting);
    }
    /// Returns the meetings in the database, the newest first.
    std::vector<lavena::Meeting> storedMeetings() const {
        constexpr int noLimit = -1;
        return lavena::TranscriptStore(services.databasePath).meetings(noLimit);
    }

    /// Returns how long a finished meeting took.
    static double seconds(const lavena::Meeting& meeting) { return *meeting.endedAt - meeting.startedAt; }
    /// Returns the transcript files of all meetings. Throws if their folder doesn't exist yet.
    std::vector<platform::Path> transcriptFiles() const {
        return platform::files::list(folder / "transcripts");
    }

    const lavena::AppState& state() const { return app->state(); }
    std::vector<std::string> titles() const {
        std::vector<std::string> titles;
        for (const auto& meeting : state().meetings) titles.push_back(meeting.title);
        return titles;
    }

    void expectNotTheLoopThread() const { EXPECT_NE(std::this_thread::get_id(), loopThread_); }

    /// Holds up background work, which calls wait(), until the test calls open().
    class Gate {
    public:
        void wait() { stream_.next(); }
        void letOnePass() { stream_.push(true); }
        void open() { stream_.finish(); }

    private:
        platform::Stream<bool> stream_;
    };

    const platform::TemporaryFolder folder; ///< also the user's home

private:
    void useMicrophone(bool isUsed) {
        const std::lock_guard lock(mutex_);
        for (auto& activity : activity_) activity.input = isUsed;
    }

    const std::thread::id loopThread_ = std::this_thread::get_id();
    const test::ScopedEnvironment home_;
    const test::ScopedLanguage language_;
    std::mutex mutex_;
    std::vector<lavena::AudioClientActivity> activity_;

protected:
    /// Recognises "Utterance 1.", "Utterance 2." and so on.
    struct Recogniser : lavena::WhisperTranscriber {
        Recogniser() : WhisperTranscriber(Settings()) {}
        void prepare(const PhaseCallback& onPhase) override { load(onPhase); }
        std::string transcribe(std::span<const float>) override {
            beforeEach();
            return "Utterance " + std::to_string(++count) + ".";
        }
        lavena::RecognisedSpeech transcribeWithRoughTimes(std::span<const float> samples) override {
            return {transcribe(samples), {}};
        }
        lavena::RecognisedSpeech transcribeWords(std::span<const float> samples) override {
            const std::string text = transcribe(samples);
            return {text, {{text, 0, 1}}};
        }

        std::function<void(const PhaseCallback&)> load = [](const PhaseCallback&) {};
        std::function<void()> beforeEach = [] {}; ///< called before each utterance is recognised
        std::atomic<int> count = 0;
    };

    platform::ManualMainLoop loop;
    const std::shared_ptr<Recogniser> recogniser = std::make_shared<Recogniser>();
    std::vector<lavena::SpeakerTurn> identifiedTurns; ///< what every identification of speakers finds
    std::function<void()> beforeIdentifying = [] {};  ///< called before speakers are identified
    const std::shared_ptr<test::Keyring> keyring = std::make_shared<test::Keyring>();
    const std::shared_ptr<test::Autostart> autostart = std::make_shared<test::Autostart>();
    const std::shared_ptr<test::Notifications> notifications = std::make_shared<test::Notifications>();
    const std::shared_ptr<test::Opener> opener = std::make_shared<test::Opener>();
    std::weak_ptr<void> wakeLock; ///< expired unless Lavena keeps the computer awake
    /// Called when a recording starts to listen to the user, and to the other people in the call.
    std::function<void()> openMicrophone = [] {}, openCallSound = [] {};
    std::shared_ptr<ManualSource> microphone, callSound; ///< what the last recording listens to

    lavena::AppServices services;
    std::unique_ptr<lavena::AppModel> app;
};
