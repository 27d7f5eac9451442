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

/// Feeds the sound in pieces of random length.
void stream(SlidingWindowAsrManager& recognizer, std::span<const float> samples) {
    std::mt19937 random(3);
    while (!samples.empty()) {
        const std::size_t count = std::min<std::size_t>(samples.size(), random() % 20000);
        recognizer.streamAudio(bufferOf(samples.first(count)));
        samples = samples.subspan(count);
    }
}

template<class T>
std::vector<T> remaining(platform::Stream<T> values) {
    std::vector<T> list;
    while (auto value = values.next()) list.push_back(std::move(*value));
    return list;
}

constexpr int yes = 5, no = 6, blank = 1024;

/// Networks that hear only what the test puts into `transducer.answers`: tokens and their durations in
/// frames.
struct ScriptedNetworks {
    ScriptedTransducer transducer;
    std::function<void()> onWindow = [] {}; ///< called before each window is decoded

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
                .vocabulary = {{yes, "▁yes"}, {no, "▁no"}},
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
        const auto texts = remaining(updates);
        EXPECT_EQ(texts.back().volatileTranscript, recognizer.volatileTranscript());
        EXPECT_TRUE(texts.back().isConfirmed);
        std::vector<TokenTiming> tokens;
        const auto revisions = remaining(tokenUpdates);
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
    // A window has 11 s of new sound, and 2 s of context before and after it. If there are less than 2 s
    // after it, the window ends with its new sound. If the last window has less new sound, it begins earlier,
    // to last 13 s if possible.
    struct Case {
        double seconds;
        std::vector<std::pair<double, double>> windows;
    };
    for (const Case& c : {Case{35, {{0, 13}, {9, 24}, {20, 35}, {22, 35}}}, // new sound until 11, 22, 33, 35
                          {23.5, {{0, 13}, {9, 22}, {10.5, 23.5}}},         // until 11, 22, 23.5
                          {13, {{0, 13}, {0, 13}}},                         // until 11, 13
                          {5, {{0, 5}}}}) {
        ScriptedNetworks networks;
        SlidingWindowAsrManager recognizer({});
        recognizer.loadModels(networks.models());
        const auto updates = recognizer.tokenUpdates();
        recognizer.startStreaming(AudioSource::microphone);
        stream(recognizer, std::vector<float>(std::size_t(c.seconds * 16000)));
        EXPECT_EQ(recognizer.finish(), "");
        std::vector<std::pair<double, double>> windows;
        for (const SlidingWindowTokenUpdate& update : remaining(updates))
            if (const SampleRange window = update.revision.window; !update.revision.isTerminal)
                windows.emplace_back(double(window.begin) / 16000, double(window.end) / 16000);
        EXPECT_EQ(windows, c.windows) << c.seconds;
    }
}

TEST(SlidingWindowAsrManager, ContinuesAfterAFailure) {
    ScriptedNetworks networks;
    std::atomic<int> windows = 0;
    networks.onWindow = [&] {
        ++windows;
        if (windows == 1) networks.transducer.answers = {{yes, /*duration=*/4}};
        if (windows == 2) throw std::runtime_error("broken");
        if (windows == 3) networks.transducer.answers = {{no, /*duration=*/4}};
    };
    SlidingWindowAsrManager recognizer({});
    recognizer.loadModels(networks.models());
    auto tokens = recognizer.tokenUpdates();
    auto replacedUpdates = recognizer.transcriptionUpdates();
    const auto updates = recognizer.transcriptionUpdates();
    EXPECT_EQ(replacedUpdates.next(), std::nullopt) << "only the latest subscriber gets updates";
    recognizer.startStreaming(AudioSource::microphone);
    stream(recognizer, std::vector<float>(40 * 16000));
    EXPECT_EQ(recognizer.finish(), "yes no");
    EXPECT_EQ(updates.pendingCount(), std::size_t(windows - 1)); // none for the failed window
    EXPECT_NE(tokens.next(), std::nullopt);
    EXPECT_THROW(tokens.next(), std::runtime_error) << "these updates end with the first failure";
}

TEST(SlidingWindowAsrManager, FailsIfEveryWindowFails) {
    ScriptedNetworks networks;
    SlidingWindowAsrManager recognizer({});
    recognizer.loadModels(networks.models());
    const std::vector<float> sound(20 * 16000);
    recognizer.startStreaming(AudioSource::microphone);
    stream(recognizer, sound);
    EXPECT_EQ(recognizer.finish(), ""); // this success doesn't count for the next stream
    networks.onWindow = [] { throw std::runtime_error("broken"); };
    recognizer.startStreaming(AudioSource::microphone);
    stream(recognizer, sound);
    try {
        recognizer.finish();
        ADD_FAILURE() << "finished without a text";
    } catch (const SlidingWindowAsrError& error) {
        EXPECT_EQ(error.kind, SlidingWindowAsrError::Case::modelProcessingFailed);
        EXPECT_STREQ(error.what(), "Model processing failed: broken");
    }
}

TEST(SlidingWindowAsrManager, TranscribesOneStreamAfterAnother) {
    ScriptedNetworks networks;
    networks.onWindow = [&] { networks.transducer.answers = {{yes, /*duration=*/4}}; };
    SlidingWindowAsrManager recognizer({});
    const std::vector<float> sound(5 * 16000);
    EXPECT_THROW(recognizer.startStreaming(AudioSource::microphone), ASRError);
    recognizer.loadModels(networks.models());
    for (int i = 0; i < 3; ++i) {
        stream(recognizer, sound); // may arrive before the start
        recognizer.startStreaming(AudioSource::microphone);
        EXPECT_EQ(recognizer.finish(), "yes") << i;
        recognizer.reset();
        EXPECT_EQ(recognizer.volatileTranscript(), "");
    }
    // A new stream replaces the running one, and continues with the old stream's sound.
    recognizer.startStreaming(AudioSource::microphone);
    stream(recognizer, sound);
    recognizer.startStreaming(AudioSource::system);
    EXPECT_EQ(recognizer.finish(), "yes");
}

TEST(SlidingWindowAsrManager, CancellingEndsAStreamWithoutAText) {
    ScriptedNetworks networks;
    SlidingWindowAsrManager recognizer({});
    recognizer.loadModels(networks.models());
    recognizer.startStreaming(AudioSource::system);
    std::atomic<bool> isWorking = false;
    networks.onWindow = [&] {
        isWorking = true;
        platform::sleepSeconds(60);
    };
    stream(recognizer, std::vector<float>(5 * 16000));
    const platform::Task<std::string> finishing([&] { return recognizer.finish(); });
    while (!isWorking) platform::sleepSeconds(0.001);
    recognizer.cancel();
    EXPECT_THROW(finishing.value(), platform::CancellationError);

    // The next stream doesn't get the sound that the cancelled one had left.
    std::atomic<int> windows = 0;
    networks.onWindow = [&] { ++windows; };
    recognizer.startStreaming(AudioSource::system);
    EXPECT_EQ(recognizer.finish(), "");
    EXPECT_EQ(windows, 0);
}

TEST(SlidingWindowAsrManager, TranscribesSpeechAfterSilence) {
    const std::vector<float> speech = trainedSpeech::recording("pl-four.wav");
    // The first window ends after 11.5 s, so it hears only the beginning of the speech.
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
    ScriptedNetworks networks;
    constexpr int windowCount = 100, windowSamples = 11 * 16000;
    for (const int buffers : {1, windowCount}) {
        SlidingWindowAsrManager recognizer({});
        recognizer.loadModels(networks.models());
        std::atomic<int> windows = 0;
        networks.onWindow = [&] {
            ++windows;
            platform::sleepSeconds(0.02);
        };
        recognizer.startStreaming(AudioSource::microphone);
        const auto sound = bufferOf(std::vector<float>(std::size_t(windowCount / buffers * windowSamples)));
        for (int i = 0; i < buffers; ++i) recognizer.streamAudio(sound);
        while (windows == 0) platform::sleepSeconds(0.001);
        recognizer.reset();
        EXPECT_EQ(recognizer.finish(), "");
        EXPECT_LT(windows, windowCount - 1);
    }
}

TEST(SlidingWindowAsrManager, TokenTimesNeverDecrease) {
    ScriptedNetworks networks;
    int windows = 0;
    // The first window hears "yes" in frame 147 of the stream. The second one, which begins after 9 s, hears
    // it in frame 141, and "no" right after it.
    networks.onWindow = [&] {
        constexpr int secondWindowStart = 9 * 16000 / 1280;
        const int framesBefore = ++windows == 1 ? 147 : 141 - secondWindowStart;
        auto& answers = networks.transducer.answers;
        answers.assign(std::size_t(framesBefore), {blank, /*duration=*/1});
        answers.push_back({yes, /*duration=*/4});
        if (windows == 2) answers.push_back({no, /*duration=*/0});
    };
    SlidingWindowAsrManager recognizer({});
    recognizer.loadModels(networks.models());
    const auto updates = recognizer.tokenUpdates();
    recognizer.startStreaming(AudioSource::microphone);
    stream(recognizer, std::vector<float>(22 * 16000));
    EXPECT_EQ(recognizer.finish(), "yes no");
    std::vector<double> times;
    for (const SlidingWindowTokenUpdate& update : remaining(updates))
        for (const TokenTiming& token : update.tokens) times.push_back(token.startTime);
    EXPECT_TRUE(std::ranges::is_sorted(times)) << times.front() << " " << times.back();
}

TEST(SlidingWindowAsrManager, KeepsItsModelsThroughAStream) {
    ScriptedNetworks networks;
    std::atomic<int> windows = 0;
    networks.onWindow = [&] {
        const bool isFirstOfStream = ++windows % 2 == 1; // each stream has two
        networks.transducer.answers = {{isFirstOfStream ? yes : no, /*duration=*/4}};
    };
    SlidingWindowAsrManager recognizer({});
    recognizer.loadModels(networks.models());
    AsrModels others = networks.models();
    others.vocabulary = {{yes, "▁tak"}, {no, "▁nie"}};
    for (const char* text : {"yes no", "tak nie"}) {
        auto updates = recognizer.transcriptionUpdates();
        recognizer.startStreaming(AudioSource::microphone);
        stream(recognizer, std::vector<float>(15 * 16000));
        updates.next(); // after the first window
        recognizer.loadModels(others);
        EXPECT_EQ(recognizer.finish(), text);
        recognizer.reset();
    }
}

TEST(SlidingWindowAsrManager, RejectsCallsThatWouldDeadlockInItsCallback) {
    ScriptedNetworks networks;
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
    ScriptedNetworks networks;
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
    EXPECT_EQ(refusal({.leftContextSeconds = 2.00004}), "") << "a part of a sample doesn't count";
    for (const SlidingWindowAsrConfig& config : {SlidingWindowAsrConfig{.chunkSeconds = 0},
                                                 {.chunkSeconds = 0.00005},
                                                 {.chunkSeconds = NAN},
                                                 {.leftContextSeconds = -1},
                                                 {.rightContextSeconds = -INFINITY}})
        EXPECT_NE(refusal(config), "");
}

TEST(SlidingWindowTokenCursor, RejectsInvalidRevisions) {
    using Revision = SlidingWindowTokenRevision;
    SlidingWindowTokenCursor cursor;
    const auto token = [](double start, float confidence = 1) {
        return TokenTiming{"a", /*tokenId=*/1, start, /*endTime=*/start + 0.08, confidence};
    };
    /// Returns the number of the revision.
    const auto advance = [&](const std::vector<TokenTiming>& tokens, const Revision& revision) {
        return cursor.advance(tokens, revision, /*isConfirmed=*/false).revision.ordinal;
    };
    // `window` is all sound of a window, and `center` the new sound between its contexts, both in samples.
    const Revision first{.stableTokenCount = 1, .window = {0, 200}, .center = {0, 100}};
    EXPECT_EQ(advance({token(0), token(1)}, first), 1);
    const Revision next{.previousTokenCount = 2,
                        .retainedTokenCount = 1,
                        .stableTokenCount = 1,
                        .window = {50, 300},
                        .center = {100, 200}};
    const struct {
        const char* fault;
        std::function<void(Revision&)> apply;
    } cases[] = {
        {"there were only 2 tokens before", [](Revision& r) { r.previousTokenCount = 3; }},
        {"replaces a stable token", [](Revision& r) { r.retainedTokenCount = 0; }},
        {"the stable token isn't stable any more", [](Revision& r) { r.stableTokenCount = 0; }},
        {"there are only 2 tokens now", [](Revision& r) { r.stableTokenCount = 3; }},
        {"the new sound ends before the last window's", [](Revision& r) { r.center.end = 90; }},
        {"the new sound begins before the window", [](Revision& r) { r.window.begin = 101; }},
    };
    for (const auto& c : cases) {
        Revision wrong = next;
        c.apply(wrong);
        EXPECT_THROW(advance({token(2)}, wrong), SlidingWindowTokenStreamError) << c.fault;
    }
    EXPECT_THROW(advance({token(2, /*confidence=*/1.5f)}, next), SlidingWindowTokenStreamError);
    EXPECT_THROW(advance({token(3), token(2)}, next), SlidingWindowTokenStreamError)
        << "isn't sorted by time";
    EXPECT_EQ(advance({token(2)}, next), 2);
    EXPECT_EQ(cursor.finish().revision.stableTokenCount, 2);
    EXPECT_THROW(cursor.finish(), SlidingWindowTokenStreamError);
}
