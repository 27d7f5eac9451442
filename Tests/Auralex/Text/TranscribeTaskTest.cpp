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
#include <cmath>
#include <limits>

using namespace auralex;
using platform::Json;
using testing::ElementsAre;
using testing::FloatNear;
using testing::Pair;

namespace {

// The scripted decoder doesn't depend on the audio, so the stages before it have nothing to compute.
struct NoFeatures : FeatureExtracting {
    std::optional<std::int64_t> melCount() const override { return 1; }
    std::optional<std::int64_t> windowSamples() const override { return std::nullopt; }
    std::optional<FeatureExtractorOutputType>
    logMelSpectrogram(const AudioProcessorOutputType& audio) override {
        return audio;
    }
};

struct NoEncoder : AudioEncoding {
    std::optional<std::int64_t> embedSize() const override { return valuesPerFrame; }
    std::optional<AudioEncoderOutputType> encodeFeatures(const FeatureExtractorOutputType&) override {
        return scriptedWindow();
    }
};

/// Records how each attempt to decode a window begins.
struct ObservedDecoder : TextDecoder {
    DecodingResult decodeText(const AudioEncoderOutputType& window, DecodingInputs& inputs,
                              TokenSampling& sampler, const DecodingOptions& options,
                              const TranscriptionCallback& callback) override {
        temperatures.push_back(static_cast<float>(dynamic_cast<GreedyTokenSampler&>(sampler).temperature));
        const auto mask = inputs.kvCacheUpdateMask.toInts();
        const bool marksOnlyFirstColumn = mask.front() == 1 && std::count(mask.begin(), mask.end(), 1) == 1;
        inputsWereReset = inputsWereReset && marksOnlyFirstColumn;
        return TextDecoder::decodeText(window, inputs, sampler, options, callback);
    }
    std::vector<float> temperatures;
    bool inputsWereReset = true; ///< before every attempt
};

/// Records where each window begins and ends, in seconds, and adds "!" to the segments.
struct ObservedTask : TranscribeTask {
    using TranscribeTask::TranscribeTask;
    void windowPreprocess(const AudioProcessorOutputType&, std::int64_t start, std::int64_t length) override {
        windows.emplace_back(double(start) / 16'000, double(start + length) / 16'000);
    }
    std::vector<TranscriptionSegment> windowPostProcess(std::int64_t, std::int64_t,
                                                        std::vector<TranscriptionSegment> segments) override {
        for (auto& segment : segments) segment.text += "!";
        return segments;
    }
    std::vector<std::pair<double, double>> windows;
};

ObservedTask scriptedTask(std::shared_ptr<TextDecoding> decoder) {
    return {TranscriptionTimings(),
            std::nullopt,
            std::make_shared<AudioProcessor>(),
            std::make_shared<NoEncoder>(),
            std::make_shared<NoFeatures>(),
            std::make_shared<SegmentSeeker>(),
            std::move(decoder),
            SpeechMini::shared().tokenizer};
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
    EXPECT_GT(result->segments.get().back().seek, 0) << "the silence has its own window, which begins later";
    EXPECT_EQ(result->language.get(), "pl");
}

TEST(TranscribeTaskTest, TimesTheWordsOfARecording) {
    // The words keep their times if the prompt has earlier text.
    for (const auto& earlierText :
         {std::optional<std::vector<int>>(), std::optional(tokensOf(" The training ends at five."))}) {
        const auto result = SpeechMini::shared().task().run(
            samplesOf("en-three.wav"), DecodingOptions{.wordTimestamps = true, .promptTokens = earlierText});
        std::vector<std::pair<std::string, float>> ends;
        for (const auto& word : result->allWords())
            for (const char* text : {" interview", " Maria", " tomorrow.", " email."})
                if (word.word == text) ends.emplace_back(text, word.end);
        EXPECT_THAT(ends,
                    ElementsAre(Pair(" interview", FloatNear(1.1f, 0.15f)),
                                Pair(" Maria", FloatNear(4.42f, 0.4f)), // less exact near a sentence's start
                                Pair(" tomorrow.", FloatNear(6.68f, 0.15f)),
                                Pair(" email.", FloatNear(9.87f, 0.15f))));
    }
}

TEST(TranscribeTaskTest, DropsTextAfterTheEndOfTheAudio) {
    const Script text = writing("<|0.00|> one<|1.00|><|1.00|> two<|2.40|><|2.40|> three<|3.00|>");
    for (const double seconds : {2.0, 2.3}) {
        auto task = scriptedTask(scriptedDecoder(text));
        const auto segments = task.run(silence(seconds), std::nullopt)->segments.get();
        ASSERT_EQ(segments.size(), 2);
        EXPECT_FLOAT_EQ(segments[1].start, 1);
        EXPECT_FLOAT_EQ(segments[1].end, static_cast<float>(seconds));
    }
}

TEST(TranscribeTaskTest, NoWordEndsAfterTheAudio) {
    // If a recording ends in the middle of a sentence, the model completes it, in the silence that is added.
    const std::vector<float> samples = samplesOf("en-three.wav");
    for (const float endOfRecording : {1.2f, 4.6f, 5.2f, 9.1f}) {
        const auto recording = std::span(samples).first(std::lround(endOfRecording * 16'000));
        const auto result =
            SpeechMini::shared().task().run(recording, DecodingOptions{.wordTimestamps = true});
        EXPECT_FALSE(result->allWords().empty());
        for (const WordTiming& word : result->allWords()) EXPECT_LE(word.end, endOfRecording) << word.word;
    }
}

TEST(TranscribeTaskTest, KeepsWordsWithoutDuration) {
    // According to the script, all words are heard in the same audio frame.
    for (const bool wordTimestamps : {false, true}) {
        auto task = scriptedTask(scriptedDecoder(writing(" one two")));
        const auto result = task.run(
            silence(2), DecodingOptions{.withoutTimestamps = true, .wordTimestamps = wordTimestamps});
        EXPECT_EQ(result->text.get(), "one two") << wordTimestamps;
    }
}

TEST(TranscribeTaskTest, EachWindowBeginsLaterThanTheLast) {
    // In each window, one segment ends after 20 s, and another one begins there.
    const char* until20 = "<|0.00|> one<|20.00|><|20.00|>";
    constexpr std::int64_t second = 16'000, noLimit = std::numeric_limits<std::int64_t>::max();
    const struct {
        const char* what;
        const char* text;
        std::optional<std::int64_t> maxWindowSeek; ///< limits the distance to the next window, in samples
        std::vector<std::pair<double, double>> windows;
    } cases[] = {
        {"the next window begins at the last timestamp", until20, {}, {{0, 30}, {20, 45}, {40, 45}}},
        {"the last timestamp is where the window began", "<|0.00|><|0.00|>", {}, {{0, 30}, {30, 45}}},
        {"the limit is less than 20 s", until20, 15 * second, {{0, 30}, {15, 45}, {30, 45}}},
        {"the greatest limit", until20, noLimit, {{0, 30}, {20, 45}, {40, 45}}},
        {"a limit of 0 can't be kept", until20, 0, {{0, 30}, {30, 45}}},
    };
    for (const auto& [what, text, maxWindowSeek, windows] : cases) {
        auto task = scriptedTask(scriptedDecoder(writing(text)));
        task.run(silence(45), DecodingOptions{.maxWindowSeek = maxWindowSeek});
        EXPECT_EQ(task.windows, windows) << what;
        EXPECT_EQ(task.progress.fractionCompleted(), 1);
    }
}

// Normally, no window begins in the last second. But the rest of a text that was too long for the decoder
// needs a window of its own.
TEST(TranscribeTaskTest, TextThatDoesNotFitContinuesEvenInTheLastHalfSecond) {
    // The prompt, which includes <|0.00|>, then five tokens of the text, and the end token.
    constexpr int maxTokens = promptLength + 5 + 1;
    for (const char* longerText : {"<|0.00|> one<|20.00|><|20.00|> two three four",
                                   "<|0.00|> one two three four<|20.00|><|20.00|> five"}) {
        auto task = scriptedTask(scriptedDecoder(writing(longerText), maxTokens));
        task.run(silence(20.5), DecodingOptions{});
        EXPECT_THAT(task.windows, ElementsAre(Pair(0, 20.5), Pair(20, 20.5)));
    }
}

TEST(TranscribeTaskTest, TranscribesTheClipsWithinTheAudio) {
    const auto windows = [](std::vector<float> clips, double seconds) {
        auto task = scriptedTask(scriptedDecoder(writing(" one")));
        const auto result = task.run(silence(seconds), DecodingOptions{.clipTimestamps = std::move(clips)});
        EXPECT_EQ(result->segments.get().size(), task.windows.size());
        return task.windows;
    };
    // Clips are given as start, end, start, end and so on. The last end may be missing.
    EXPECT_THAT(windows({1, 3, 4, 4.5f, 10}, 12), ElementsAre(Pair(1, 3), Pair(10, 12)))
        << "a clip of up to a second is left out";
    EXPECT_THAT(windows({}, 1), ElementsAre()) << "so is a whole recording of up to a second";
    EXPECT_THAT(windows({-5, 3, 20, 30, 8, 1e30f}, 10), ElementsAre(Pair(0, 3), Pair(8, 10)))
        << "only what lies within the audio";
}

TEST(TranscribeTaskTest, RetriesAtHigherTemperatures) {
    // With this score, the word is hardly likelier than all others.
    const auto unsure = scriptedDecoder<ObservedDecoder>(writing(" one", /*score=*/0.1f));
    auto task = scriptedTask(unsure);
    const auto result = task.run(silence(5), DecodingOptions{});
    // 0, 0.2, 0.4 and so on, rounded to half precision.
    EXPECT_THAT(unsure->temperatures,
                ElementsAre(0, 0.199951171875, 0.39990234375, 0.599609375, 0.7998046875, 1));
    EXPECT_TRUE(unsure->inputsWereReset);
    EXPECT_EQ(result->segments.get().front().temperature, 1) << "the last attempt counts, good or not";
    EXPECT_EQ(result->timings.get().totalDecodingFallbacks, 5);

    const auto confident = scriptedDecoder<ObservedDecoder>(writing(" one"));
    scriptedTask(confident).run(silence(5), DecodingOptions{});
    EXPECT_THAT(confident->temperatures, ElementsAre(0)) << "the first attempt is good enough";
}

TEST(TranscribeTaskTest, SilentWindowsProduceNoSegments) {
    const auto decoder = scriptedDecoder<ObservedDecoder>(writing(" one"));
    auto task = scriptedTask(decoder);
    task.segmentDiscoveryCallback = [](const auto&) { FAIL() << "there is nothing to discover"; };
    // The threshold is below every probability of silence, so all windows count as silent.
    const auto result =
        task.run(silence(40), DecodingOptions{.logProbThreshold = std::nullopt, .noSpeechThreshold = -1});
    EXPECT_TRUE(result->segments.get().empty());
    EXPECT_EQ(task.windows.size(), 2);
    EXPECT_TRUE(decoder->inputsWereReset);
}

TEST(TranscribeTaskTest, ReportsSegmentsAndProgress) {
    auto task = scriptedTask(scriptedDecoder(writing(" one")));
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
    EXPECT_THAT(discovered, ElementsAre(" one!", " one!"))
        << "one in each of two windows; ObservedTask adds the \"!\"";
    EXPECT_EQ(result->segments.get().back().text, " one!");
    EXPECT_EQ(result->segments.get().back().id, 1);
    EXPECT_EQ(result->text.get(), "one one") << "made of the tokens, not of the segments' texts";
    platform::waitForAllTasks();
    std::sort(windowIds->begin(), windowIds->end());
    EXPECT_EQ(windowIds->front(), 0);
    EXPECT_EQ(windowIds->back(), 1);
}

TEST(TranscribeTaskTest, LimitsHowManyWindowsRunAtOnce) {
    constexpr int windows = 32;
    constexpr int lastPosition = promptLength; // the position of the only word
    const int limit = std::max(platform::host::cores() / 2, 1);
    std::atomic<int> running = 0;
    const auto decoder = scriptedDecoder([&, text = writing(" one")](int position) {
        if (position == 0) ++running;
        EXPECT_LE(running, limit) << "each window uses several cores";
        platform::sleepSeconds(0.001);
        if (position == lastPosition) --running;
        return text(position);
    });
    platform::runInParallel(windows, /*batchSize=*/windows, [&](std::size_t) {
        return scriptedTask(decoder).run(silence(5), DecodingOptions{});
    });
}

TEST(TranscribeTaskTest, EndsWhenItsTaskIsCancelled) {
    std::atomic<bool> hasBegun = false;
    const auto decoder = scriptedDecoder(repeatingOneWord([&](int) {
        hasBegun = true;
        platform::sleepSeconds(0.001);
    }));
    constexpr double hour = 3600;
    const platform::Task<> task([&] { scriptedTask(decoder).run(silence(hour), std::nullopt); });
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
