#include "VantorAudio/SlidingWindow/SlidingWindowAsrManager.h"

#include "Tests/VantorAudio/SoundBuffer.h"
#include "Tests/VantorAudio/TrainedSpeech.h"
#include "Tests/VantorAudio/Transducer/ScriptedTransducer.h"
#include "VantorAudio/Recognition/ASRError.h"

#include <gmock/gmock.h>

#include <atomic>
#include <random>

using namespace vantor;

namespace {

void stream(SlidingWindowAsrManager& recognizer, std::span<const float> samples) {
    std::mt19937 random(3);
    while (!samples.empty()) {
        const std::size_t count = std::min<std::size_t>(samples.size(), random() % 20000);
        recognizer.streamAudio(bufferOf(samples.first(count)));
        samples = samples.subspan(count);
    }
}

template<class T>
std::vector<T> all(platform::Stream<T> values) {
    std::vector<T> list;
    while (auto value = values.next()) list.push_back(std::move(*value));
    return list;
}

/// Networks that hear nothing, or fail.
struct SilentNetworks {
    ScriptedTransducer transducer;
    std::function<void()> onWindow = [] {};

    AsrModels models() {
        return {.encoder = platform::MLModel(
                    {},
                    [](const auto&, const auto*, const auto&) {
                        return scripted::features({{"encoder", ScriptedTransducer::frames(188)},
                                                   {"encoder_length", scripted::Array::ofInts({1}, {188})}});
                    }),
                .preprocessor =
                    platform::MLModel({},
                                      [this](const auto&, const auto*, const auto&) {
                                          onWindow();
                                          return scripted::features(
                                              {{"mel", scripted::Array({1, 128, 1501}, scripted::float32)},
                                               {"mel_length", scripted::Array::ofInts({1}, {1501})}});
                                      }),
                .decoder = transducer.decoder(),
                .joint = transducer.joint(),
                .vocabulary = {{5, "▁yes"}, {6, "▁no"}},
                .version = AsrModelVersion::v2};
    }
};

} // namespace

TEST(SlidingWindowAsrManager, TranscribesLongRecordingsLive) {
    const AsrModels models = trainedSpeech::models();
    for (const char* name : {"en-long.flac", "pl-long.flac"}) {
        SlidingWindowAsrManager recognizer({});
        recognizer.loadModels(models);
        auto updates = recognizer.transcriptionUpdates();
        const auto tokenUpdates = recognizer.tokenUpdates();
        const std::vector<float> samples = trainedSpeech::recording(name);
        recognizer.startStreaming(AudioSource::system);
        stream(recognizer, samples);
        const std::string text = recognizer.finish();
        EXPECT_EQ(text, trainedSpeech::spoken(name));

        // In the end, the text on a display and the text from the token updates are the same.
        EXPECT_EQ(recognizer.confirmedTranscript() + " " + recognizer.volatileTranscript(), text);
        updates.finish();
        const auto texts = all(updates);
        EXPECT_EQ(texts.back().volatileTranscript, recognizer.volatileTranscript());
        EXPECT_TRUE(texts.back().isConfirmed);
        std::vector<TokenTiming> tokens;
        const auto revisions = all(tokenUpdates);
        for (const SlidingWindowTokenUpdate& update : revisions) {
            ASSERT_EQ(int(tokens.size()), update.revision.previousTokenCount);
            tokens.resize(std::size_t(update.revision.retainedTokenCount));
            tokens.insert(tokens.end(), update.tokens.begin(), update.tokens.end());
        }
        EXPECT_TRUE(revisions.back().revision.isTerminal);
        std::string read;
        for (const TokenTiming& token : tokens) read += token.token;
        EXPECT_EQ(read, " " + text);
    }
}

TEST(SlidingWindowAsrManager, CutsTheStreamIntoWindows) {
    struct Case {
        double seconds;
        std::vector<std::pair<double, double>> windows;
    };
    for (const Case& c : {Case{5, {{0, 5}}},
                          {13, {{0, 13}, {0, 13}}},
                          {23.5, {{0, 13}, {9, 22}, {10.5, 23.5}}},
                          {45.3, {{0, 13}, {9, 24}, {20, 35}, {31, 44}, {32.3, 45.3}}}}) {
        SilentNetworks networks;
        SlidingWindowAsrManager recognizer({});
        recognizer.loadModels(networks.models());
        const auto updates = recognizer.tokenUpdates();
        recognizer.startStreaming(AudioSource::microphone);
        stream(recognizer, std::vector<float>(std::size_t(c.seconds * 16000)));
        EXPECT_EQ(recognizer.finish(), "");
        std::vector<std::pair<double, double>> windows;
        for (const SlidingWindowTokenUpdate& update : all(updates))
            if (const SampleRange window = update.revision.window; !update.revision.isTerminal)
                windows.emplace_back(double(window.begin) / 16000, double(window.end) / 16000);
        EXPECT_EQ(windows, c.windows) << c.seconds;
    }
}

TEST(SlidingWindowAsrManager, ContinuesAfterAFailure) {
    SilentNetworks networks;
    std::atomic<int> windows = 0;
    networks.onWindow = [&] {
        if (++windows == 2) throw std::runtime_error("broken");
        if (windows != 4) networks.transducer.answers = {{windows == 1 ? 5 : 6, 4}};
    };
    SlidingWindowAsrManager recognizer({});
    recognizer.loadModels(networks.models());
    auto tokens = recognizer.tokenUpdates();
    auto replaced = recognizer.transcriptionUpdates();
    const auto updates = recognizer.transcriptionUpdates();
    EXPECT_EQ(replaced.next(), std::nullopt);
    recognizer.startStreaming(AudioSource::microphone);
    stream(recognizer, std::vector<float>(40 * 16000));
    EXPECT_EQ(recognizer.finish(), "yes no");
    EXPECT_EQ(updates.pendingCount(), std::size_t(windows - 1));
    EXPECT_NE(tokens.next(), std::nullopt);
    EXPECT_THROW(tokens.next(), std::runtime_error);

    // If every window fails, so does the stream.
    networks.onWindow = [] { throw std::runtime_error("broken"); };
    recognizer.reset();
    recognizer.startStreaming(AudioSource::microphone);
    stream(recognizer, std::vector<float>(20 * 16000));
    try {
        recognizer.finish();
        ADD_FAILURE() << "finished without a text";
    } catch (const SlidingWindowAsrError& error) {
        EXPECT_EQ(error.kind, SlidingWindowAsrError::Case::modelProcessingFailed);
        EXPECT_STREQ(error.what(), "Model processing failed: broken");
    }
}

TEST(SlidingWindowAsrManager, TranscribesOneStreamAfterAnother) {
    SilentNetworks networks;
    networks.onWindow = [&] { networks.transducer.answers = {{5, 4}}; };
    SlidingWindowAsrManager recognizer({});
    const std::vector<float> sound(5 * 16000);
    EXPECT_THROW(recognizer.startStreaming(AudioSource::microphone), ASRError);
    recognizer.loadModels(networks.models());
    for (int i = 0; i < 3; ++i) {
        stream(recognizer, sound); // even before the start
        recognizer.startStreaming(AudioSource::microphone);
        EXPECT_EQ(recognizer.finish(), "yes") << i;
        recognizer.reset();
        EXPECT_EQ(recognizer.volatileTranscript(), "");
    }
    // A new start replaces the running stream. Sound that was pushed before is still heard.
    recognizer.startStreaming(AudioSource::microphone);
    stream(recognizer, sound);
    recognizer.startStreaming(AudioSource::system);
    EXPECT_EQ(recognizer.finish(), "yes");

    // Cancelling ends a stream without a text, and also ends the wait for it.
    recognizer.reset();
    recognizer.startStreaming(AudioSource::system);
    std::atomic<bool> isWorking = false;
    networks.onWindow = [&] {
        isWorking = true;
        platform::sleepSeconds(60);
    };
    stream(recognizer, sound);
    const platform::Task<std::string> finishing([&] { return recognizer.finish(); });
    while (!isWorking) platform::sleepSeconds(0.001);
    recognizer.cancel();
    EXPECT_THROW(finishing.value(), platform::CancellationError);

    // Sound that it hasn't decoded isn't left for the next stream.
    std::atomic<int> windows = 0;
    networks.onWindow = [&] { ++windows; };
    recognizer.startStreaming(AudioSource::system);
    EXPECT_EQ(recognizer.finish(), "");
    EXPECT_EQ(windows, 0);
}

TEST(SlidingWindowAsrManager, TranscribesSpeechAfterSilence) {
    const std::vector<float> speech = trainedSpeech::recording("pl-four.wav");
    for (const double silence : {11.0, 11.2, 11.4}) {
        SlidingWindowAsrManager recognizer({.leftContextSeconds = 0.5, .rightContextSeconds = 0.5});
        recognizer.loadModels(trainedSpeech::models());
        recognizer.startStreaming(AudioSource::microphone);
        stream(recognizer, std::vector<float>(std::size_t(silence * 16000)));
        stream(recognizer, speech);
        EXPECT_EQ(recognizer.finish(), trainedSpeech::spoken("pl-four.wav")) << silence;
    }
}

TEST(SlidingWindowAsrManager, ResetTakesEffectBetweenTwoWindows) {
    SilentNetworks networks;
    for (const std::size_t buffers : {1, 100}) {
        SlidingWindowAsrManager recognizer({});
        recognizer.loadModels(networks.models());
        std::atomic<int> windows = 0;
        networks.onWindow = [&] {
            ++windows;
            platform::sleepSeconds(0.02);
        };
        recognizer.startStreaming(AudioSource::microphone);
        const auto sound = bufferOf(std::vector<float>(100 / buffers * 11 * 16000));
        for (std::size_t i = 0; i < buffers; ++i) recognizer.streamAudio(sound);
        while (windows == 0) platform::sleepSeconds(0.001);
        recognizer.reset();
        EXPECT_EQ(recognizer.finish(), "");
        EXPECT_LT(windows, 99);
    }
}

TEST(SlidingWindowAsrManager, TokenTimesNeverDecrease) {
    SilentNetworks networks;
    int windows = 0;
    // The second window hears "yes" six frames earlier, and "no" right after it.
    networks.onWindow = [&] {
        auto& answers = networks.transducer.answers;
        const int frame = ++windows == 1 ? 147 : 141 - 9 * 16000 / 1280;
        answers.assign(std::size_t(frame), {1024, 1});
        answers.push_back({5, 4});
        if (windows == 2) answers.push_back({6, 0});
    };
    SlidingWindowAsrManager recognizer({});
    recognizer.loadModels(networks.models());
    const auto updates = recognizer.tokenUpdates();
    recognizer.startStreaming(AudioSource::microphone);
    stream(recognizer, std::vector<float>(22 * 16000));
    EXPECT_EQ(recognizer.finish(), "yes no");
    std::vector<double> times;
    for (const SlidingWindowTokenUpdate& update : all(updates))
        for (const TokenTiming& token : update.tokens) times.push_back(token.startTime);
    EXPECT_TRUE(std::ranges::is_sorted(times)) << times.front() << " " << times.back();
}

TEST(SlidingWindowAsrManager, KeepsItsModelsThroughAStream) {
    SilentNetworks networks;
    std::atomic<int> windows = 0;
    networks.onWindow = [&] { networks.transducer.answers = {{++windows % 2 == 1 ? 5 : 6, 4}}; };
    SlidingWindowAsrManager recognizer({});
    recognizer.loadModels(networks.models());
    AsrModels others = networks.models();
    others.vocabulary = {{5, "▁tak"}, {6, "▁nie"}};
    for (const char* text : {"yes no", "tak nie"}) {
        auto updates = recognizer.transcriptionUpdates();
        recognizer.startStreaming(AudioSource::microphone);
        stream(recognizer, std::vector<float>(15 * 16000));
        updates.next();
        recognizer.loadModels(others);
        EXPECT_EQ(recognizer.finish(), text);
        recognizer.reset();
    }
}

TEST(SlidingWindowAsrManager, RejectsCallsThatWouldDeadlock) {
    SilentNetworks networks;
    SlidingWindowAsrManager recognizer({});
    recognizer.loadModels(networks.models());
    int calls = 0;
    recognizer.configureVocabularyBoosting([&](const ASRResult&, const auto&) -> std::optional<ASRResult> {
        EXPECT_THROW(recognizer.reset(), std::logic_error);
        EXPECT_THROW(recognizer.finish(), std::logic_error);
        EXPECT_THROW(recognizer.cancel(), std::logic_error);
        EXPECT_THROW(recognizer.startStreaming(AudioSource::system), std::logic_error);
        ++calls;
        return std::nullopt;
    });
    recognizer.startStreaming(AudioSource::microphone);
    stream(recognizer, std::vector<float>(5 * 16000));
    EXPECT_EQ(recognizer.finish(), "");
    EXPECT_EQ(calls, 1);
}

TEST(SlidingWindowAsrManager, RejectsImpossibleWindows) {
    SilentNetworks networks;
    const auto refusal = [&](const SlidingWindowAsrConfig& config) -> std::string {
        SlidingWindowAsrManager recognizer(config);
        recognizer.loadModels(networks.models());
        try {
            recognizer.startStreaming(AudioSource::microphone);
        } catch (const SlidingWindowAsrError& error) {
            return error.what();
        }
        return "";
    };
    EXPECT_EQ(
        refusal({.chunkSeconds = 12}),
        "Invalid configuration: leftContextSeconds + chunkSeconds + rightContextSeconds = 16.0s (256000 "
        "samples) exceeds the model's maximum input of 15.0s (240000 samples at 16 kHz)");
    EXPECT_EQ(refusal({.leftContextSeconds = 2.00004}), "");
    for (const SlidingWindowAsrConfig& config : {SlidingWindowAsrConfig{.chunkSeconds = 0},
                                                 {.chunkSeconds = 0.00005},
                                                 {.chunkSeconds = NAN},
                                                 {.leftContextSeconds = -1},
                                                 {.rightContextSeconds = -INFINITY}})
        EXPECT_NE(refusal(config), "");
}

TEST(SlidingWindowTokenCursor, RejectsInvalidRevisions) {
    SlidingWindowTokenCursor cursor;
    const auto token = [](double start, float confidence = 1) {
        return TokenTiming{"a", 1, start, start + 0.08, confidence};
    };
    const SlidingWindowTokenRevision first{.stableTokenCount = 1, .window = {0, 200}, .center = {0, 100}};
    EXPECT_EQ(cursor.advance({token(0), token(1)}, first, true).revision.ordinal, 1);
    const SlidingWindowTokenRevision next{.previousTokenCount = 2,
                                          .retainedTokenCount = 1,
                                          .stableTokenCount = 1,
                                          .window = {50, 300},
                                          .center = {100, 200}};
    const auto with = [&](const std::function<void(SlidingWindowTokenRevision&)>& change) {
        SlidingWindowTokenRevision revision = next;
        change(revision);
        return revision;
    };
    for (const SlidingWindowTokenRevision& wrong :
         {with([](auto& r) { r.previousTokenCount = 3; }), with([](auto& r) { r.retainedTokenCount = 0; }),
          with([](auto& r) { r.stableTokenCount = 0; }), with([](auto& r) { r.stableTokenCount = 3; }),
          with([](auto& r) {
              r.center = {0, 90};
          }),
          with([](auto& r) {
              r.window = {101, 300};
          })})
        EXPECT_THROW(cursor.advance({token(2)}, wrong, false), SlidingWindowTokenStreamError);
    EXPECT_THROW(cursor.advance({token(2, 1.5f)}, next, false), SlidingWindowTokenStreamError);
    EXPECT_THROW(cursor.advance({token(3), token(2)}, next, false), SlidingWindowTokenStreamError);
    EXPECT_EQ(cursor.advance({token(2)}, next, false).revision.ordinal, 2);
    EXPECT_EQ(cursor.finish().revision.stableTokenCount, 2);
    EXPECT_THROW(cursor.finish(), SlidingWindowTokenStreamError);
}
