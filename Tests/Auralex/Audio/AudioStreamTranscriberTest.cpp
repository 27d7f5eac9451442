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

/// Records the sound that a test adds, instead of a microphone's.
class TestRecorder : public AudioProcessor {
public:
    /// Adds sound of this length and loudness, once the recording has begun.
    void recordSeconds(double seconds, float energy = 1) {
        while (!isRecording) platform::sleepSeconds(0.01);
        SampleCallback callback;
        {
            const std::lock_guard lock(mutex_);
            samples_.resize(samples_.size() + static_cast<std::size_t>(seconds * 16'000), 0.5f);
            energy_.resize(samples_.size() / minBufferLength, energy);
            callback = callback_;
        }
        callback({}); // the transcriber needs only the call, not the samples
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

/// Collects the states that a transcriber reports.
class ReportedStates {
public:
    AudioStreamTranscriber::StateChangeCallback callback() {
        return [this](const State& before, const State& after) {
            const std::lock_guard lock(mutex_);
            EXPECT_TRUE(states_.empty() || states_.back() == before) << "a change was lost";
            states_.push_back(after);
            changed_.notify_all();
        };
    }
    /// Waits until the latest state meets the condition. Returns false after a minute.
    template<class Condition>
    bool waitFor(Condition&& condition) {
        std::unique_lock lock(mutex_);
        return changed_.wait_for(lock, std::chrono::seconds(60),
                                 [&] { return !states_.empty() && condition(states_.back()); });
    }
    State latest() {
        const std::lock_guard lock(mutex_);
        return states_.back();
    }
    bool isEmpty() {
        const std::lock_guard lock(mutex_);
        return states_.empty();
    }

private:
    std::mutex mutex_;
    std::condition_variable changed_;
    std::vector<State> states_;
};

/// What every window says: three segments, each half a second long.
const char* const threeSegments = "<|0.00|> one<|0.50|><|0.50|> two<|1.00|><|1.00|> three<|1.50|>";

/// The parts of a transcriber in which the tests differ.
struct Parts {
    std::shared_ptr<TextDecoding> decoder = scriptedDecoder(writing(threeSegments));
    AudioStreamTranscriber::Settings settings = {};
    std::shared_ptr<AudioProcessing> processor = nullptr;      ///< by default the fixture's `recorder`
    AudioStreamTranscriber::StateChangeCallback callback = {}; ///< by default fills the fixture's `reported`
};

struct AudioStreamTranscriberTest : testing::Test {
    AudioStreamTranscriber transcriberWith(const Parts& parts) {
        const auto& model = SpeechMini::shared();
        return {
            model.audioEncoder,
            model.featureExtractor,
            std::make_shared<SegmentSeeker>(),
            parts.decoder,
            model.tokenizer,
            parts.processor ? parts.processor : recorder,
            DecodingOptions{.temperatureFallbackCount = 0, .detectLanguage = true, .skipSpecialTokens = true},
            parts.settings,
            parts.callback ? parts.callback : reported.callback()};
    }

    std::shared_ptr<TestRecorder> recorder = std::make_shared<TestRecorder>();
    ReportedStates reported;
};

} // namespace

TEST_F(AudioStreamTranscriberTest, ConfirmsAllButTheNewestSegments) {
    AudioStreamTranscriber transcriber = transcriberWith({});
    const platform::Task<> run([&] { transcriber.startStreamTranscription(); });
    ASSERT_TRUE(
        reported.waitFor([](const State& state) { return state.currentText == "Waiting for speech..."; }));
    recorder->recordSeconds(1);
    platform::sleepSeconds(0.2);
    EXPECT_EQ(reported.latest().lastBufferSize, 0u) << "only more than a second is transcribed";
    recorder->recordSeconds(0.5);
    ASSERT_TRUE(reported.waitFor([](const State& state) { return state.confirmedSegments.size() == 1; }));
    State latest = reported.latest();
    EXPECT_EQ(latest.lastBufferSize, 1.5 * 16'000);
    EXPECT_EQ(latest.lastConfirmedSegmentEndSeconds, 0.5f);
    EXPECT_EQ(latest.unconfirmedSegments.size(), 2u) << "the other two of the window's three segments";

    recorder->recordSeconds(1.1);
    ASSERT_TRUE(reported.waitFor([](const State& state) { return state.confirmedSegments.size() == 2; }));
    latest = reported.latest();
    EXPECT_EQ(latest.confirmedSegments.back().start, 0.5f) << "where the last confirmed one ended";
    EXPECT_EQ(latest.unconfirmedSegments.back().end, 0.5f + 3 * 0.5f)
        << "a new window has three segments of 0.5 s";
    EXPECT_EQ(latest.bufferEnergy.size(), 26u) << "one value for each 0.1 s of 1 + 0.5 + 1.1 s";

    transcriber.startStreamTranscription(); // is running already
    transcriber.stopStreamTranscription();
    run.value();
    EXPECT_FALSE(reported.latest().isRecording);
    EXPECT_FALSE(recorder->isRecording);

    // A second recording is transcribed from its start.
    const platform::Task<> again([&] { transcriber.startStreamTranscription(); });
    recorder->recordSeconds(1.5);
    EXPECT_TRUE(reported.waitFor([](const State& now) { return now.lastBufferSize == 1.5 * 16'000; }));
    transcriber.stopStreamTranscription();
    again.value();
    EXPECT_EQ(reported.latest().confirmedSegments.size(), 2u)
        << "a segment like one of the first recording isn't added";
}

TEST_F(AudioStreamTranscriberTest, WaitsForAVoice) {
    const LogRecorder log;
    AudioStreamTranscriber transcriber = transcriberWith({});
    const platform::Task<> run([&] { transcriber.startStreamTranscription(); });
    recorder->recordSeconds(3, /*energy=*/0.1f);
    while (!log.has("No voice detected, skipping transcribe")) platform::sleepSeconds(0.01);
    EXPECT_EQ(reported.latest().lastBufferSize, 0u);
    recorder->recordSeconds(2); // the search for a voice ignores the newest second
    EXPECT_TRUE(reported.waitFor([](const State& state) { return !state.unconfirmedSegments.empty(); }));
    transcriber.stopStreamTranscription();
    run.value();
}

TEST_F(AudioStreamTranscriberTest, SlowCallbackSkipsToTheNewestState) {
    std::atomic<bool> isBusy = true;
    std::vector<State> received;
    const AudioStreamTranscriber::StateChangeCallback slow = [&](const State& before, const State& after) {
        while (isBusy) platform::sleepSeconds(0.001);
        EXPECT_TRUE(received.empty() || received.back() == before);
        received.push_back(after);
    };
    AudioStreamTranscriber transcriber = transcriberWith({.callback = slow});
    const platform::Task<> run([&] { transcriber.startStreamTranscription(); });
    for (int i = 0; i < 50; ++i) recorder->recordSeconds(0.01); // too little to be transcribed
    transcriber.stopStreamTranscription();
    isBusy = false;
    run.value();
    EXPECT_LT(received.size(), 10u) << "there were more than 50 changes";
    EXPECT_FALSE(received.back().isRecording);
}

TEST_F(AudioStreamTranscriberTest, StopsDecodingIfTheTextRepeatsItself) {
    std::atomic<int> lastPosition = 0;
    const auto decoder = scriptedDecoder(repeatingOneWord([&](int position) {
        lastPosition = std::max<int>(lastPosition, position);
        platform::sleepSeconds(0.01);
    }));
    AudioStreamTranscriber transcriber =
        transcriberWith({.decoder = decoder, .settings = {.compressionCheckWindow = 20}});
    const platform::Task<> run([&] { transcriber.startStreamTranscription(); });
    recorder->recordSeconds(2);
    EXPECT_TRUE(reported.waitFor([](const State& state) { return !state.unconfirmedSegments.empty(); }));
    EXPECT_GE(lastPosition, 19) << "before that, there aren't 20 tokens to check";
    EXPECT_LT(lastPosition, 150) << "otherwise, the decoder stops only at 224";
    transcriber.stopStreamTranscription();
    run.value();
}

TEST_F(AudioStreamTranscriberTest, ReportsDeniedAccessAndErrors) {
    const LogRecorder log(tensyl::Logging::LogLevel::error);
    recorder->isAllowed = false;
    AudioStreamTranscriber transcriber = transcriberWith({});
    transcriber.startStreamTranscription();
    EXPECT_THAT(log.texts(), ElementsAre("Microphone access was not granted."));
    EXPECT_TRUE(reported.isEmpty());

    recorder->isAllowed = true;
    recorder->failure = "no microphone";
    EXPECT_THROW(transcriber.startStreamTranscription(), WhisperError);
    EXPECT_FALSE(reported.latest().isRecording);

    recorder->failure = nullptr;
    AudioStreamTranscriber broken = transcriberWith({.decoder = std::make_shared<TextDecoder>()});
    const platform::Task<> run([&] { broken.startStreamTranscription(); });
    recorder->recordSeconds(2);
    run.value();
    EXPECT_FALSE(recorder->isRecording);
    EXPECT_THAT(log.texts().back(), testing::StartsWith("Error: "));
}

TEST_F(AudioStreamTranscriberTest, TranscribesAMicrophone) {
    ::test::PrivateSoundServer server;
    const auto microphone = server.plugInMicrophone("desk", 16'000);
    AudioStreamTranscriber transcriber = transcriberWith(
        {.decoder = SpeechMini::shared().textDecoder, .processor = std::make_shared<AudioProcessor>()});
    const platform::Task<> run([&] { transcriber.startStreamTranscription(); });
    ASSERT_TRUE(reported.waitFor([](const State& state) { return !state.bufferEnergy.empty(); }));
    microphone->feed(samplesOf("en-call.wav"));
    EXPECT_TRUE(reported.waitFor([](const State& state) {
        std::string text;
        for (const auto* segments : {&state.confirmedSegments, &state.unconfirmedSegments})
            for (const auto& segment : *segments) text += segment.text;
        return text == " Anna will call you on Saturday.";
    }));
    server.crash();
    run.value();
    EXPECT_FALSE(reported.latest().isRecording);
}
