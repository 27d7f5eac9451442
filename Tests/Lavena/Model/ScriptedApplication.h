#pragma once

#include "Lavena/Model/AppModel.h"
#include "LavenaAudio/AudioSource.h"
#include "LavenaCore/Settings/SettingsStore.h"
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

/// An application whose time passes as fast as possible. Its database, settings, files and chats are real;
/// sound, speech recognition and desktop do what the test says. These may block, so a test fails if the
/// loop's thread watches or opens the sound, identifies speakers or keeps the computer awake.
class ScriptedApplication : public testing::Test {
protected:
    using Model = lavena::AppModel;

    ScriptedApplication() : home_("HOME", folder.path().string()), language_("en_US.UTF-8"), services(loop) {
        using namespace lavena;
        services.databasePath = folder / "data/lavena.sqlite";
        services.transcriptServer = "/usr/bin/lavena-mcp";
        services.keyring = keyring;
        services.autostart = autostart;
        services.notifications = notifications;
        services.opener = opener;
        services.installedApplications = [] { return std::set<std::string>{"us.zoom.xos"}; };
        services.stayAwake = [this] {
            expectNotTheLoopThread();
            const auto held = std::make_shared<int>();
            awake = held;
            return held;
        };
        services.transcriber = recogniser;
        services.diarization =
            std::make_shared<DiarizationEngine>([this](const auto&, DiarizationEngine::Cache&) {
                expectNotTheLoopThread();
                findSpeakers();
                return turns;
            });
        services.audioActivity = [this] {
            expectNotTheLoopThread();
            const std::lock_guard lock(mutex_);
            return activity_;
        };
        services.audioSources = [this]() -> std::vector<std::shared_ptr<AudioSource>> {
            expectNotTheLoopThread();
            microphone = std::make_shared<ManualSource>(Speaker::me, startMicrophone);
            others = std::make_shared<ManualSource>(Speaker::others, startOthers);
            return {microphone, others};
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
        model.reset();
        platform::waitForAllTasks();
    }

    /// Changes the settings with which the application will start.
    void change(const std::function<void(lavena::LavenaSettings&)>& change) const {
        lavena::SettingsStore store(folder / "data/settings.json");
        auto settings = store.load();
        change(settings);
        store.save(settings);
    }
    /// Starts the application, with its speech model loaded.
    void start() {
        model = std::make_unique<Model>(services);
        model->prepareModel();
        settle();
    }
    /// Runs the loop until nothing is left in the background but a recording.
    void settle() {
        ASSERT_TRUE(loop.runUntil([this] { return !model->isBusy(); }));
        loop.runDue();
    }
    /// Lets time pass: at first in the steps in which the application looks for calls, then in minutes, as on
    /// a busy computer.
    void pass(double seconds) {
        for (double passed = 0; passed < seconds;) {
            const double step = std::min(seconds - passed, passed < 30 ? 2.0 : 60.0);
            loop.advance(step);
            settle();
            passed += step;
        }
    }
    void waitFor(const std::function<bool()>& condition) { ASSERT_TRUE(loop.runUntil(condition)); }

    void record() {
        model->startMeeting();
        settle();
        ASSERT_TRUE(state().recording.isRecording());
    }
    void stop() {
        model->stopMeeting(Model::StopReason::manual);
        settle();
        ASSERT_TRUE(state().recording.isIdle());
    }

    /// From now on these applications play sound and, by default, use the microphone.
    void call(const std::vector<std::string>& identifiers, bool holdMicrophone = true) {
        const std::lock_guard lock(mutex_);
        activity_.clear();
        for (const std::string& identifier : identifiers)
            activity_.push_back({identifier, identifier, "App " + identifier, {}, holdMicrophone, true});
    }

    const lavena::AppState& state() const { return model->state(); }
    std::vector<std::string> titles() const {
        std::vector<std::string> titles;
        for (const auto& meeting : state().meetings) titles.push_back(meeting.title);
        return titles;
    }

    void expectNotTheLoopThread() const { EXPECT_NE(std::this_thread::get_id(), loopThread_); }

    const platform::TemporaryFolder folder;

private:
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
            before();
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
        std::function<void()> before = [] {}; ///< called before each utterance
        std::atomic<int> count = 0;
    };

    platform::ManualMainLoop loop;
    const std::shared_ptr<Recogniser> recogniser = std::make_shared<Recogniser>();
    std::vector<lavena::SpeakerTurn> turns;     ///< what every speaker pass finds
    std::function<void()> findSpeakers = [] {}; ///< called before it finds them
    const std::shared_ptr<test::Keyring> keyring = std::make_shared<test::Keyring>();
    const std::shared_ptr<test::Autostart> autostart = std::make_shared<test::Autostart>();
    const std::shared_ptr<test::Notifications> notifications = std::make_shared<test::Notifications>();
    const std::shared_ptr<test::Opener> opener = std::make_shared<test::Opener>();
    std::weak_ptr<void> awake; ///< held while the computer must stay awake
    std::function<void()> startMicrophone = [] {}, startOthers = [] {};
    std::shared_ptr<ManualSource> microphone, others; ///< of the last recording

    lavena::AppServices services;
    std::unique_ptr<Model> model;
};
