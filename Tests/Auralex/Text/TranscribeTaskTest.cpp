#include "Auralex/Text/TranscribeTask.h"

#include "Auralex/Text/GreedyTokenSampler.h"
#include "Platform/Json/Json.h"
#include "Platform/System/Files.h"
#include "Platform/System/Host.h"
#include "Platform/Tasks/Outcome.h"
#include "Tests/Auralex/Text/ScriptedDecoder.h"
#include "Tests/Auralex/Text/SpeechMini.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <limits>

using namespace auralex;
using platform::Json;
using testing::ElementsAre;
using testing::FloatNear;
using testing::Pair;
using Tokens = std::vector<int>;

namespace {

std::shared_ptr<WhisperTokenizer> tokenizer() { return SpeechMini::shared().tokenizer; }
int timeToken(int place) { return tokenizer()->specialTokens().timeTokenBegin + place; }

struct NoFeatures : FeatureExtracting {
    std::optional<std::int64_t> melCount() const override { return 1; }
    std::optional<std::int64_t> windowSamples() const override { return std::nullopt; }
    std::optional<FeatureExtractorOutputType>
    logMelSpectrogram(const AudioProcessorOutputType& audio) override {
        return audio;
    }
};

struct NoEncoder : AudioEncoding {
    std::optional<std::int64_t> embedSize() const override { return 2; }
    std::optional<AudioEncoderOutputType> encodeFeatures(const FeatureExtractorOutputType&) override {
        return scriptedWindow();
    }
};

/// Records how each attempt begins.
struct ObservedDecoder : TextDecoder {
    DecodingResult decodeText(const AudioEncoderOutputType& window, DecodingInputs& inputs,
                              TokenSampling& sampler, const DecodingOptions& options,
                              const TranscriptionCallback& callback) override {
        temperatures.push_back(static_cast<float>(dynamic_cast<GreedyTokenSampler&>(sampler).temperature));
        const auto mask = inputs.kvCacheUpdateMask.toInts();
        isFresh = isFresh && mask.front() == 1 && std::count(mask.begin(), mask.end(), 1) == 1;
        return TextDecoder::decodeText(window, inputs, sampler, options, callback);
    }
    std::vector<float> temperatures;
    bool isFresh = true;
};

/// Records the first sample and the length of each window.
struct ObservedTask : TranscribeTask {
    using TranscribeTask::TranscribeTask;
    void windowPreprocess(const AudioProcessorOutputType&, std::int64_t seek, std::int64_t size) override {
        windows.emplace_back(seek, size);
    }
    std::vector<TranscriptionSegment> windowPostProcess(std::int64_t, std::int64_t,
                                                        std::vector<TranscriptionSegment> segments) override {
        for (auto& segment : segments) segment.text += "!";
        return segments;
    }
    std::vector<std::pair<std::int64_t, std::int64_t>> windows;
};

ObservedTask scriptedTask(std::shared_ptr<TextDecoding> decoder) {
    return {TranscriptionTimings(),
            std::nullopt,
            std::make_shared<AudioProcessor>(),
            std::make_shared<NoEncoder>(),
            std::make_shared<NoFeatures>(),
            std::make_shared<SegmentSeeker>(),
            std::move(decoder),
            tokenizer()};
}

/// Returns these tokens in every window, after the forced prompt of four tokens.
Script scriptOf(Tokens tokens, float score = 20) {
    return [=](int position, int) {
        const auto next = static_cast<std::size_t>(std::max(position - 3, 0));
        return Step{next < tokens.size() ? tokens[next] : tokenizer()->specialTokens().endToken, score};
    };
}

std::vector<float> silence(double seconds) {
    return std::vector<float>(static_cast<std::size_t>(seconds * 16'000));
}

} // namespace

TEST(TranscribeTaskTest, RecognisesTheRecordings) {
    const Json expected = Json::parse(platform::files::read(speechMini / "speech" / "expected.json"));
    for (const auto& [recording, entry] : *expected.object()) {
        SCOPED_TRACE(recording);
        const Json& decoded = *entry.find("decoded");
        const auto result = SpeechMini::shared().task().run(
            samplesOf(recording), DecodingOptions{.detectLanguage = true, .skipSpecialTokens = true});
        EXPECT_EQ(result->text.get(), *decoded.find("text")->string());
        EXPECT_EQ(result->language.get(), *decoded.find("language")->string());
        const auto segments = result->segments.get();
        const auto& wanted = *decoded.find("segments")->array();
        ASSERT_EQ(segments.size(), wanted.size());
        for (std::size_t i = 0; i < segments.size(); ++i) {
            EXPECT_EQ(segments[i].text, *wanted[i].find("text")->string());
            EXPECT_NEAR(segments[i].start, *wanted[i].find("start")->number(), 0.1);
            EXPECT_NEAR(segments[i].end, *wanted[i].find("end")->number(), 0.1);
        }
    }
}

TEST(TranscribeTaskTest, SilenceDoesNotChangeTheLanguage) {
    std::vector<float> samples = samplesOf("pl-call.wav");
    for (const auto& more : {samplesOf("pl-number.wav"), silence(3)})
        samples.insert(samples.end(), more.begin(), more.end());
    const auto result = SpeechMini::shared().task().run(samples, DecodingOptions{.detectLanguage = true});
    EXPECT_GT(result->segments.get().back().seek, 0) << "the silence has a window of its own";
    EXPECT_EQ(result->language.get(), "pl");
}

TEST(TranscribeTaskTest, TimesTheWordsOfARecording) {
    // The words keep their times after a prompt with a vocabulary.
    for (const auto& vocabulary :
         {std::optional<Tokens>(), std::optional(Tokens{354, 540, 482, 380, 610, 13})}) {
        const auto result = SpeechMini::shared().task().run(
            samplesOf("en-three.wav"), DecodingOptions{.wordTimestamps = true, .promptTokens = vocabulary});
        std::vector<std::pair<std::string, float>> ends;
        for (const auto& word : result->allWords())
            for (const char* text : {" interview", " Maria", " tomorrow.", " email."})
                if (word.word == text) ends.emplace_back(text, word.end);
        EXPECT_THAT(ends, ElementsAre(Pair(" interview", FloatNear(1.1f, 0.15f)),
                                      Pair(" Maria", FloatNear(4.42f, 0.4f)),
                                      Pair(" tomorrow.", FloatNear(6.68f, 0.15f)),
                                      Pair(" email.", FloatNear(9.87f, 0.15f))));
    }
}

TEST(TranscribeTaskTest, DropsTextAfterTheEndOfTheAudio) {
    // Three sentences, from 0, 1 and 2.4 seconds on.
    const Tokens output{40, timeToken(50), timeToken(50), 41, timeToken(120), timeToken(120),
                        42, timeToken(150)};
    for (const double seconds : {2.0, 2.3}) {
        auto task = scriptedTask(scriptedDecoder(tokenizer(), scriptOf(output)));
        const auto segments = task.run(silence(seconds), std::nullopt)->segments.get();
        ASSERT_EQ(segments.size(), 2);
        EXPECT_FLOAT_EQ(segments[1].start, 1);
        EXPECT_FLOAT_EQ(segments[1].end, static_cast<float>(seconds));
    }

    // The model completes a sentence that is cut off in the silence after it.
    std::vector<float> cut = samplesOf("en-three.wav");
    for (const std::size_t tenths : {12, 46, 52, 91}) {
        const auto result = SpeechMini::shared().task().run(std::span(cut).first(tenths * 1600),
                                                            DecodingOptions{.wordTimestamps = true});
        EXPECT_FALSE(result->allWords().empty());
        for (const WordTiming& word : result->allWords())
            EXPECT_LE(word.end, float(tenths) / 10) << word.word;
    }
}

TEST(TranscribeTaskTest, KeepsWordsWithoutDuration) {
    for (const bool wordTimestamps : {false, true}) {
        auto task = scriptedTask(scriptedDecoder(tokenizer(), scriptOf({40, 41})));
        const auto result = task.run(
            silence(2), DecodingOptions{.withoutTimestamps = true, .wordTimestamps = wordTimestamps});
        EXPECT_EQ(result->text.get(), tokenizer()->decode({40, 41})) << wordTimestamps;
    }
}

TEST(TranscribeTaskTest, EachWindowBeginsLaterThanTheLast) {
    const struct {
        const char* why;
        Tokens output;
        std::optional<std::int64_t> maxWindowSeek;
        std::vector<std::pair<std::int64_t, std::int64_t>> windows;
    } cases[] = {
        {"the next window begins with the last timestamp",
         {40, timeToken(1000), timeToken(1000)},
         {},
         {{0, 480'000}, {320'000, 400'000}, {640'000, 80'000}}},
        {"a window that ends where it began", {timeToken(0)}, {}, {{0, 480'000}, {480'000, 240'000}}},
        {"a limit",
         {40, timeToken(1000), timeToken(1000)},
         300'000,
         {{0, 480'000}, {300'000, 420'000}, {600'000, 120'000}}},
        {"a limit behind every end",
         {40, timeToken(1000), timeToken(1000)},
         std::numeric_limits<std::int64_t>::max(),
         {{0, 480'000}, {320'000, 400'000}, {640'000, 80'000}}},
        {"a limit of nothing", {40, timeToken(1000), timeToken(1000)}, 0, {{0, 480'000}, {480'000, 240'000}}},
    };
    for (const auto& [why, output, maxWindowSeek, windows] : cases) {
        auto task = scriptedTask(scriptedDecoder(tokenizer(), scriptOf(output)));
        task.run(silence(45), DecodingOptions{.maxWindowSeek = maxWindowSeek});
        EXPECT_EQ(task.windows, windows) << why;
        EXPECT_EQ(task.progress.fractionCompleted(), 1);
    }
}

TEST(TranscribeTaskTest, TranscribesTheRestOfAFullWindowHoweverShort) {
    constexpr int places = 4 + 5 + 1; // for the prompt, some text and its end
    for (const Tokens& output : {Tokens{40, timeToken(1000), timeToken(1000), 41, 42, 43},
                                 Tokens{40, 41, 42, 43, timeToken(1000), timeToken(1000), 44}}) {
        auto task = scriptedTask(scriptedDecoder(tokenizer(), scriptOf(output), places));
        task.run(silence(20.5), DecodingOptions{});
        EXPECT_THAT(task.windows, ElementsAre(Pair(0, 328'000), Pair(320'000, 8'000)));
    }
}

TEST(TranscribeTaskTest, TranscribesTheClipsWithinTheAudio) {
    const auto windows = [](std::vector<float> clips, double seconds) {
        auto task = scriptedTask(scriptedDecoder(tokenizer(), scriptOf({40})));
        const auto result = task.run(silence(seconds), DecodingOptions{.clipTimestamps = std::move(clips)});
        EXPECT_EQ(result->segments.get().size(), task.windows.size());
        return task.windows;
    };
    EXPECT_THAT(windows({}, 1), ElementsAre()) << "not longer than the end in which no window begins";
    EXPECT_THAT(windows({1, 3, 4, 4.5f, 10}, 12), ElementsAre(Pair(16'000, 32'000), Pair(160'000, 32'000)));
    EXPECT_THAT(windows({-5, 3, 20, 30, 8, 1e30f}, 10), ElementsAre(Pair(0, 48'000), Pair(128'000, 32'000)));
}

TEST(TranscribeTaskTest, RetriesAtHigherTemperatures) {
    // All tokens are almost equally likely.
    const auto decoder = scriptedDecoder<ObservedDecoder>(tokenizer(), scriptOf({40}, 0.1f));
    auto task = scriptedTask(decoder);
    const auto result = task.run(silence(5), DecodingOptions{});
    EXPECT_THAT(decoder->temperatures,
                ElementsAre(0, 0.199951171875, 0.39990234375, 0.599609375, 0.7998046875, 1));
    EXPECT_TRUE(decoder->isFresh);
    EXPECT_EQ(result->segments.get().front().temperature, 1) << "the last attempt counts, good or not";
    EXPECT_EQ(result->timings.get().totalDecodingFallbacks, 5);

    const auto sure = scriptedDecoder<ObservedDecoder>(tokenizer(), scriptOf({40}));
    scriptedTask(sure).run(silence(5), DecodingOptions{});
    EXPECT_THAT(sure->temperatures, ElementsAre(0));
}

TEST(TranscribeTaskTest, SilentWindowsProduceNoSegments) {
    const auto decoder = scriptedDecoder<ObservedDecoder>(tokenizer(), scriptOf({40}));
    auto task = scriptedTask(decoder);
    task.segmentDiscoveryCallback = [](const auto&) { FAIL() << "there is nothing to discover"; };
    // The threshold is below every probability of silence, so all windows count as silent.
    const auto result =
        task.run(silence(40), DecodingOptions{.logProbThreshold = std::nullopt, .noSpeechThreshold = -1});
    EXPECT_TRUE(result->segments.get().empty());
    EXPECT_EQ(task.windows.size(), 2);
    EXPECT_TRUE(decoder->isFresh);
}

TEST(TranscribeTaskTest, ReportsSegmentsAndProgress) {
    auto task = scriptedTask(scriptedDecoder(tokenizer(), scriptOf({40})));
    std::vector<std::string> discovered;
    task.segmentDiscoveryCallback = [&](const auto& segments) {
        for (const auto& segment : segments) discovered.push_back(segment.text);
    };
    auto windowIds = std::make_shared<std::vector<std::int64_t>>();
    auto lock = std::make_shared<std::mutex>();
    const auto result =
        task.run(silence(40), DecodingOptions{.skipSpecialTokens = true}, [=](const auto& progress) {
            std::lock_guard guard(*lock);
            if (windowIds->empty() || windowIds->back() != progress.windowId)
                windowIds->push_back(progress.windowId);
            return std::nullopt;
        });
    const std::string output = tokenizer()->decode({40});
    EXPECT_THAT(discovered, ElementsAre(output + "!", output + "!"));
    EXPECT_EQ(result->segments.get().back().text, output + "!");
    EXPECT_EQ(result->segments.get().back().id, 1);
    EXPECT_EQ(result->text.get(), output + output);
    platform::waitForAllTasks();
    std::sort(windowIds->begin(), windowIds->end());
    EXPECT_EQ(windowIds->front(), 0);
    EXPECT_EQ(windowIds->back(), 1);
}

TEST(TranscribeTaskTest, LimitsHowManyWindowsRunAtOnce) {
    std::atomic<int> inside = 0, most = 0;
    const auto decoder = scriptedDecoder(tokenizer(), [&](int position, int) {
        if (position == 0) {
            const int now = ++inside;
            for (int before = most; before < now && !most.compare_exchange_weak(before, now);) {
            }
        }
        platform::sleepSeconds(0.001);
        if (position == 4) --inside;
        return Step{position < 4 ? 40 : tokenizer()->specialTokens().endToken};
    });
    platform::runInParallel(
        32, 0, [&](std::size_t) { return scriptedTask(decoder).run(silence(5), DecodingOptions{}); });
    EXPECT_LE(most, std::max(platform::host::cores() / 2, 1));
}

TEST(TranscribeTaskTest, EndsWhenItsTaskIsCancelled) {
    std::atomic<bool> hasBegun = false;
    const auto decoder = scriptedDecoder(tokenizer(), [&](int, int) {
        hasBegun = true;
        platform::sleepSeconds(0.001);
        return Step{40};
    });
    const platform::Task<> task([&] { scriptedTask(decoder).run(silence(3600), std::nullopt); });
    while (!hasBegun) platform::sleepSeconds(0.001);
    task.cancel();
    EXPECT_THROW(task.value(), platform::CancellationError);
}

TEST(TranscribeTaskTest, AnEncoderMayReuseItsOutputArray) {
    struct EncoderWithOneArray : AudioEncoder {
        std::optional<AudioEncoderOutputType>
        encodeFeatures(const FeatureExtractorOutputType& features) override {
            const auto window = AudioEncoder::encodeFeatures(features);
            if (!array) array = window->multiArrayValue()->copy();
            array->copyFrom(*window->multiArrayValue());
            return *array;
        }
        std::optional<platform::MLMultiArray> array;
    };
    SpeechMini model = SpeechMini::shared();
    model.audioEncoder = std::make_shared<EncoderWithOneArray>();
    model.audioEncoder->loadModel(speechMini / "AudioEncoder.mlmodelc", platform::MLComputeUnits::all);
    const auto textOf = [&](const char* recording) {
        return model.task().run(samplesOf(recording), {})->text.get();
    };
    EXPECT_EQ(textOf("en-number.wav"), "My number is eight nine two six.");
    EXPECT_EQ(textOf("en-report.wav"), "Please finish the report next week.");
}
