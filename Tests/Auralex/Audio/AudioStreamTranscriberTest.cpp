#include "Auralex/Audio/AudioStreamTranscriber.h"

#include "Auralex/Models/WhisperError.h"
#include "Platform/Tasks/Task.h"
#include "Tests/Auralex/LogRecorder.h"
#include "Tests/Auralex/Text/ScriptedDecoder.h"
#include "Tests/Auralex/Text/SpeechMini.h"
#include "Tests/Support/PrivateSoundServer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <condition_variable>
#include <mutex>

using namespace auralex;
using testing::ElementsAre;
using State = AudioStreamTranscriber::State;

namespace {

/// A recording that the test speaks into.
class TestRecording : public AudioProcessor {
public:
    void speak(double seconds, float energy = 1) {
        while (!isRecording) platform::sleepSeconds(0.01);
        SampleCallback heard;
        {
            const std::lock_guard lock(mutex_);
            samples_.resize(samples_.size() + static_cast<std::size_t>(seconds * 16'000), 0.5f);
            energy_.resize(samples_.size() / 1'600, energy);
            heard = callback_;
        }
        heard({});
    }

    std::vector<float> audioSamples(std::size_t from) const override {
        const std::lock_guard lock(mutex_);
        return {samples_.begin() + static_cast<std::ptrdiff_t>(from), samples_.end()};
    }
    std::size_t audioSampleCount() const override {
        const std::lock_guard lock(mutex_);
        return samples_.size();
    }
    std::vector<float> relativeEnergy() const override {
        const std::lock_guard lock(mutex_);
        return energy_;
    }
    bool requestRecordPermission() override { return isAllowed; }
    void startRecordingLive(std::optional<DeviceId>, SampleCallback callback) override {
        if (failure) throw WhisperError(WhisperError::Case::audioProcessingFailed, failure);
        const std::lock_guard lock(mutex_);
        samples_.clear();
        energy_.clear();
        callback_ = std::move(callback);
        isRecording = true;
    }
    void stopRecording() override { isRecording = false; }

    bool isAllowed = true;
    const char* failure = nullptr;
    std::atomic<bool> isRecording = false;

private:
    mutable std::mutex mutex_;
    std::vector<float> samples_, energy_;
    SampleCallback callback_;
};

struct ScriptedEncoder : AudioEncoder {
    std::optional<AudioEncoderOutputType> encodeFeatures(const FeatureExtractorOutputType&) override {
        return scriptedWindow();
    }
};

/// Collects the changes of state, and can wait for a state.
class Changes {
public:
    AudioStreamTranscriber::StateChangeCallback callback() {
        return [this](const State& before, const State& after) {
            const std::lock_guard lock(mutex_);
            EXPECT_TRUE(states_.empty() || states_.back() == before) << "a change was lost";
            states_.push_back(after);
            changed_.notify_all();
        };
    }
    template<class Condition>
    bool waitFor(Condition&& condition) {
        std::unique_lock lock(mutex_);
        return changed_.wait_for(lock, std::chrono::seconds(60),
                                 [&] { return !states_.empty() && condition(states_.back()); });
    }
    std::vector<State> states() {
        const std::lock_guard lock(mutex_);
        return states_;
    }

private:
    std::mutex mutex_;
    std::condition_variable changed_;
    std::vector<State> states_;
};

struct AudioStreamTranscriberTest : testing::Test {
    AudioStreamTranscriber make(std::shared_ptr<TextDecoding> decoder,
                                AudioStreamTranscriber::Settings settings = {},
                                std::shared_ptr<AudioProcessing> processor = nullptr,
                                AudioStreamTranscriber::StateChangeCallback callback = {}) {
        const auto& model = SpeechMini::shared();
        return {
            model.audioEncoder,
            model.featureExtractor,
            std::make_shared<SegmentSeeker>(),
            decoder ? decoder : model.textDecoder,
            model.tokenizer,
            processor ? processor : recording,
            DecodingOptions{.temperatureFallbackCount = 0, .detectLanguage = true, .skipSpecialTokens = true},
            settings,
            callback ? callback : changes.callback()};
    }

    std::shared_ptr<TestRecording> recording = std::make_shared<TestRecording>();
    Changes changes;
};

/// Recognises three words in every window, each half a second long.
std::shared_ptr<TextDecoding> threeWords() {
    const auto tokenizer = SpeechMini::shared().tokenizer;
    return scriptedDecoder(tokenizer, [=](int position, int) {
        const SpecialTokens& special = tokenizer->specialTokens();
        const int time = special.timeTokenBegin;
        const std::vector said{time, 40, time + 25, time + 25, 41, time + 50, time + 50, 42, time + 75};
        const auto next = static_cast<std::size_t>(std::max(position - 2, 0));
        return Step{next < said.size() ? said[next] : special.endToken};
    });
}

} // namespace

TEST_F(AudioStreamTranscriberTest, ConfirmsAllButTheNewestSegments) {
    AudioStreamTranscriber transcriber = make(threeWords());
    const platform::Task<> run([&] { transcriber.startStreamTranscription(); });
    ASSERT_TRUE(
        changes.waitFor([](const State& state) { return state.currentText == "Waiting for speech..."; }));
    recording->speak(1); // it takes more than a second
    platform::sleepSeconds(0.2);
    EXPECT_EQ(changes.states().back().lastBufferSize, 0u);
    recording->speak(0.5);
    ASSERT_TRUE(changes.waitFor([](const State& state) { return state.confirmedSegments.size() == 1; }));
    State latest = changes.states().back();
    EXPECT_EQ(latest.lastBufferSize, 24'000u);
    EXPECT_EQ(latest.lastConfirmedSegmentEndSeconds, 0.5f);
    EXPECT_EQ(latest.unconfirmedSegments.size(), 2u);

    recording->speak(1.1);
    ASSERT_TRUE(changes.waitFor([](const State& state) { return state.confirmedSegments.size() == 2; }));
    latest = changes.states().back();
    EXPECT_EQ(latest.confirmedSegments.back().start, 0.5f) << "where the last confirmed one ended";
    EXPECT_EQ(latest.unconfirmedSegments.back().end, 2);
    EXPECT_EQ(latest.bufferEnergy.size(), 26u);

    transcriber.startStreamTranscription(); // is running already
    transcriber.stopStreamTranscription();
    run.value();
    EXPECT_FALSE(changes.states().back().isRecording);
    EXPECT_FALSE(recording->isRecording);

    // A second recording is transcribed from its start.
    const platform::Task<> again([&] { transcriber.startStreamTranscription(); });
    recording->speak(1.5);
    EXPECT_TRUE(changes.waitFor([](const State& now) { return now.lastBufferSize == 24'000; }));
    transcriber.stopStreamTranscription();
    again.value();
    EXPECT_EQ(changes.states().back().confirmedSegments.size(), 2u);
}

TEST_F(AudioStreamTranscriberTest, WaitsForAVoice) {
    const LogRecorder log;
    AudioStreamTranscriber transcriber = make(threeWords());
    const platform::Task<> run([&] { transcriber.startStreamTranscription(); });
    recording->speak(3, 0.1f);
    while (!log.has("No voice detected, skipping transcribe")) platform::sleepSeconds(0.01);
    EXPECT_EQ(changes.states().back().lastBufferSize, 0u);
    recording->speak(2); // the newest second doesn't count
    EXPECT_TRUE(changes.waitFor([](const State& state) { return !state.unconfirmedSegments.empty(); }));
    transcriber.stopStreamTranscription();
    run.value();
}

TEST_F(AudioStreamTranscriberTest, SlowCallbackSkipsToTheNewestState) {
    std::atomic<bool> isBusy = true;
    std::vector<State> heard;
    const AudioStreamTranscriber::StateChangeCallback slow = [&](const State& before, const State& after) {
        while (isBusy) platform::sleepSeconds(0.001);
        EXPECT_TRUE(heard.empty() || heard.back() == before);
        heard.push_back(after);
    };
    AudioStreamTranscriber transcriber = make(threeWords(), {}, nullptr, slow);
    const platform::Task<> run([&] { transcriber.startStreamTranscription(); });
    for (int i = 0; i < 50; ++i) recording->speak(0.01); // too little to be transcribed
    transcriber.stopStreamTranscription();
    isBusy = false;
    run.value();
    EXPECT_LT(heard.size(), 10u);
    EXPECT_FALSE(heard.back().isRecording);
}

TEST_F(AudioStreamTranscriberTest, StopsDecodingIfTheTextRepeatsItself) {
    std::atomic<int> furthest = 0;
    const auto decoder = scriptedDecoder(SpeechMini::shared().tokenizer, [&](int position, int) {
        furthest = std::max<int>(furthest, position);
        platform::sleepSeconds(0.01);
        return Step{40};
    });
    AudioStreamTranscriber transcriber = make(decoder, {.compressionCheckWindow = 20});
    const platform::Task<> run([&] { transcriber.startStreamTranscription(); });
    recording->speak(2);
    EXPECT_TRUE(changes.waitFor([](const State& state) { return !state.unconfirmedSegments.empty(); }));
    EXPECT_GE(furthest, 19);
    EXPECT_LT(furthest, 150);
    transcriber.stopStreamTranscription();
    run.value();
}

TEST_F(AudioStreamTranscriberTest, ReportsDeniedAccessAndErrors) {
    const LogRecorder log(tensyl::Logging::LogLevel::error);
    recording->isAllowed = false;
    AudioStreamTranscriber transcriber = make(threeWords());
    transcriber.startStreamTranscription();
    EXPECT_THAT(log.texts(), ElementsAre("Microphone access was not granted."));
    EXPECT_TRUE(changes.states().empty());

    recording->isAllowed = true;
    recording->failure = "no microphone";
    EXPECT_THROW(transcriber.startStreamTranscription(), WhisperError);
    EXPECT_FALSE(changes.states().back().isRecording);

    recording->failure = nullptr;
    AudioStreamTranscriber broken = make(std::make_shared<TextDecoder>());
    const platform::Task<> run([&] { broken.startStreamTranscription(); });
    recording->speak(2);
    run.value();
    EXPECT_FALSE(recording->isRecording);
    EXPECT_THAT(log.texts().back(), testing::StartsWith("Error: "));
}

TEST_F(AudioStreamTranscriberTest, TranscribesAMicrophone) {
    ::test::PrivateSoundServer server;
    const auto microphone = server.plugInMicrophone("desk", 16'000);
    AudioStreamTranscriber transcriber = make(nullptr, {}, std::make_shared<AudioProcessor>());
    const platform::Task<> run([&] { transcriber.startStreamTranscription(); });
    ASSERT_TRUE(changes.waitFor([](const State& state) { return !state.bufferEnergy.empty(); }));
    microphone->feed(samplesOf("en-call.wav"));
    EXPECT_TRUE(changes.waitFor([](const State& state) {
        std::string text;
        for (const auto* segments : {&state.confirmedSegments, &state.unconfirmedSegments})
            for (const auto& segment : *segments) text += segment.text;
        return text == " Anna will call you on Saturday.";
    }));
    server.crash();
    run.value();
    EXPECT_FALSE(changes.states().back().isRecording);
}
