#include "VantorAudio/Transducer/ChunkProcessor.h"

#include "Platform/System/Date.h"
#include "Platform/System/Files.h"
#include "Platform/Tasks/Task.h"
#include "Tests/Support/RefusedThreads.h"
#include "Tests/VantorAudio/Transducer/ScriptedTransducer.h"
#include "VantorAudio/Foundation/AudioSampleSource.h"
#include "VantorAudio/Transducer/AsrManager.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <atomic>
#include <cmath>
#include <filesystem>
#include <random>

using namespace vantor;
using testing::ElementsAre;
using Array = platform::MLMultiArray;

namespace {

constexpr int frame = 1280;

ASRResult process(const std::vector<float>& samples, const AsrManager& recognizer,
                  const ChunkProcessor::ProgressHandler& progressHandler = {}) {
    const ChunkProcessor processor{std::make_shared<ArrayAudioSampleSource>(samples), std::ssize(samples)};
    return processor.process(recognizer, platform::clocks::steadySeconds(), progressHandler, {});
}

/// Recognises words whose samples hold the word's number. One frame in the window is enough for a word.
struct ScriptedNetworks {
    /// The range of frames that it hears in a long window.
    int recognizedFrom = 0, recognizedUntil = 188;
    std::atomic<int> windows = 0;
    std::function<void()> onWindow = [] {};

    static constexpr int firstWord = 5, lastWord = 244;
    static constexpr float level = 0.002f;

    AsrModels models(AsrModelVersion version) {
        const int blankId = versionInfo(version).blankId;
        const auto empty = scripted::features({});
        AsrModels models{
            .encoder = encoder(),
            .preprocessor = {{}, [=](const auto&, const auto*, const auto&) { return empty; }},
            .decoder = {{},
                        [](const platform::MLFeatureProvider& input, const auto*, const auto&) {
                            const Array projection({1, 640, 1}, scripted::float32);
                            projection.set(0, (*input.multiArray("targets"))[0]);
                            return scripted::features({{"decoder", projection},
                                                       {"h_out", *input.multiArray("h_in")},
                                                       {"c_out", *input.multiArray("c_in")}});
                        }},
            .joint = {{},
                      [blankId](const platform::MLFeatureProvider& input, const auto*, const auto&) {
                          const int word = int((*input.multiArray("encoder_step"))[0]),
                                    previousWord = int((*input.multiArray("decoder_step"))[0]);
                          // Like a real network, it doesn't return to earlier words.
                          const int ahead = (word - previousWord + 2 * lastWord) % lastWord;
                          const bool isNew =
                              word != 0 && (previousWord == blankId || (ahead > 0 && ahead < lastWord / 2));
                          return scripted::features(
                              {{"token_id", Array::ofInts({1, 1, 1}, {isNew ? word : blankId})},
                               {"token_prob", Array::ofFloats({1, 1, 1}, {0.9f})},
                               {"duration", Array::ofInts({1, 1, 1}, {1})}});
                      }},
            .version = version};
        for (int word = firstWord; word <= lastWord; ++word)
            models.vocabulary[word] =
                fmt::format("{}w{}", version == AsrModelVersion::tdtJa ? "" : "▁", word);
        return models;
    }
    platform::MLModel encoder() {
        return {scripted::description(
                    {{"audio_signal", {{1, 240'000}}}, {"audio_length", {{1}, scripted::int32}}}),
                [this](const platform::MLFeatureProvider& input, const auto*, const auto&) {
                    ++windows;
                    onWindow();
                    const Array signal = *input.multiArray("audio_signal");
                    const int count = (int((*input.multiArray("audio_length"))[0]) + frame - 1) / frame;
                    const Array frames({1, 1024, 188}, scripted::float32);
                    for (int i = count > 150 ? recognizedFrom : 0; i < std::min(count, recognizedUntil); ++i)
                        frames.set({0, 0, i}, std::round(signal[i * frame + 9] / level));
                    return scripted::features(
                        {{"encoder", frames}, {"encoder_length", Array::ofInts({1}, {count})}});
                }};
    }
};

struct Speech {
    std::vector<float> samples;
    std::vector<int> words;

    void addWord(int word, int frames = 3) {
        samples.insert(samples.end(), std::size_t(frames * frame), float(word) * ScriptedNetworks::level);
        words.push_back(word);
    }
    void pause(int frames) { samples.resize(samples.size() + std::size_t(frames * frame)); }
    std::string text(const char* space = " ") const {
        std::string text;
        for (const int word : words) text += fmt::format("{}w{}", text.empty() ? "" : space, word);
        return text;
    }
    /// Sentences of different lengths with pauses between them.
    static Speech random(int seed) {
        std::mt19937 random{unsigned(seed)};
        const auto upTo = [&](int most) { return int(random() % unsigned(most)) + 1; };
        Speech speech;
        const int seconds = 16 + upTo(90);
        int word = ScriptedNetworks::firstWord;
        while (speech.samples.size() < std::size_t(seconds) * 16000) {
            speech.pause(upTo(20));
            for (int i = upTo(9); i > 0; --i) {
                speech.addWord(word, 1 + upTo(4));
                speech.pause(upTo(4) - 1);
                word = word == ScriptedNetworks::lastWord ? ScriptedNetworks::firstWord : word + 1;
            }
        }
        speech.addWord(word, 1);
        speech.pause(upTo(50) - 1);
        speech.samples.resize(speech.samples.size() + std::size_t(seed % 2 * 700));
        return speech;
    }
};

} // namespace

TEST(ChunkProcessor, NeitherLosesNorRepeatsWords) {
    const struct {
        const char* name;
        AsrModelVersion version;
        ASRConfig config = {};
        bool hasLadder = false;
    } modes[] = {{"English", AsrModelVersion::v2},
                 {"European", AsrModelVersion::v3},
                 {"European, short encoders", AsrModelVersion::v3, {}, true},
                 {"European, with context", AsrModelVersion::v3, {.melChunkContextOverride = true}},
                 {"European, three plans", AsrModelVersion::v3, {.dualDecodeArbitration = true}},
                 {"Japanese", AsrModelVersion::tdtJa}};
    for (const auto& mode : modes) {
        ScriptedNetworks networks;
        AsrModels models = networks.models(mode.version);
        if (mode.hasLadder) models.encoderLadder.push_back({15, 1501, networks.encoder()});
        const AsrManager recognizer(mode.config, models);
        for (int seed = 0; seed < 12; ++seed) {
            const Speech speech = Speech::random(seed);
            EXPECT_EQ(process(speech.samples, recognizer).text,
                      speech.text(mode.version == AsrModelVersion::tdtJa ? "" : " "))
                << mode.name << ", recording " << seed;
        }
    }
}

TEST(ChunkProcessor, RepairsGapsAtSeams) {
    ScriptedNetworks networks;
    networks.recognizedUntil = 147; // loses more at a window's end than the next one covers
    const AsrModels models = networks.models(AsrModelVersion::v2);
    for (int seed = 0; seed < 10; ++seed) {
        Speech speech;
        speech.pause(5 + seed);
        while (speech.samples.size() < 50 * 16000) {
            const int word = ScriptedNetworks::firstWord + int(speech.words.size());
            speech.addWord(word, 4 + (word + seed) % 3);
        }
        speech.pause(45);
        EXPECT_NE(process(speech.samples, AsrManager({.seamGapRepair = false}, models)).text, speech.text());
        EXPECT_EQ(process(speech.samples, AsrManager({}, models)).text, speech.text())
            << "recording " << seed;
    }
}

TEST(ChunkProcessor, RepairsAGapAtTheStart) {
    ScriptedNetworks networks;
    networks.recognizedFrom = 20;
    const AsrManager recognizer({}, networks.models(AsrModelVersion::v3));
    Speech speech;
    while (speech.samples.size() < 30 * 16000)
        speech.addWord(ScriptedNetworks::firstWord + int(speech.words.size()), 4);
    EXPECT_EQ(process(speech.samples, recognizer).text, speech.text());
}

TEST(ChunkProcessor, WorksWithoutThreads) {
    ScriptedNetworks networks;
    const AsrManager recognizer({}, networks.models(AsrModelVersion::v2));
    const Speech speech = Speech::random(1);
    const test::RefusedThreads none;
    EXPECT_EQ(process(speech.samples, recognizer).text, speech.text());
}

TEST(ChunkProcessor, ReportsProgress) {
    ScriptedNetworks networks;
    const Speech speech = [] {
        Speech all;
        while (all.samples.size() < 1'000'000)
            all.addWord(ScriptedNetworks::firstWord + int(all.words.size()) % 200, 10);
        all.samples.resize(1'000'000);
        return all;
    }();
    for (const int concurrency : {1, 3}) {
        AsrManager recognizer({.parallelChunkConcurrency = concurrency},
                              networks.models(AsrModelVersion::v2));
        std::map<int, AsrManager::WindowProgress> windows;
        recognizer.setWindowHandler([&](const auto& window) { windows[window.index] = window; });
        std::vector<double> fractions;
        const ASRResult result =
            process(speech.samples, recognizer, [&](double fraction) { fractions.push_back(fraction); });
        EXPECT_EQ(result.duration, 62.5);
        EXPECT_THAT(fractions, ElementsAre(0.23808, 0.44416, 0.65024, 0.85632));
        ASSERT_EQ(windows.size(), 5u);
        EXPECT_EQ(windows[1].windowCount, 5);
        EXPECT_DOUBLE_EQ(windows[1].startSeconds, 12.88);
        EXPECT_DOUBLE_EQ(windows[1].endSeconds, 27.76);
        EXPECT_THAT(windows[0].text, testing::StartsWith("w5 w6 w7 "));
    }
}

TEST(ChunkProcessor, FailureReturnsNoPartialText) {
    const platform::TemporaryFolder folder("lavena-tests");
    const platform::Path file = folder / "sound.raw";
    const std::vector<float> samples = Speech::random(3).samples;
    platform::files::write(file,
                           {reinterpret_cast<const char*>(samples.data()), samples.size() * sizeof(float)});
    const auto source =
        std::make_shared<DiskBackedAudioSampleSource>(platform::File(file, platform::File::Mode::read));
    const ChunkProcessor processor{source, source->sampleCount()};
    const auto run = [&](ScriptedNetworks& networks) {
        const AsrManager recognizer({.parallelChunkConcurrency = 2}, networks.models(AsrModelVersion::v2));
        return processor.process(recognizer, 0, {}, {});
    };

    ScriptedNetworks broken;
    broken.onWindow = [&] {
        if (broken.windows >= 2) throw std::runtime_error("broken");
    };
    EXPECT_THROW(run(broken), std::runtime_error);

    ScriptedNetworks cancelled;
    const platform::Cancellation cancellation;
    cancelled.onWindow = [&] { cancellation.cancel(); };
    const platform::Task<> task([&] { run(cancelled); }, cancellation);
    EXPECT_THROW(task.value(), platform::CancellationError);
    EXPECT_LE(cancelled.windows, 2);

    ScriptedNetworks cut;
    cut.onWindow = [&] { std::filesystem::resize_file(file, 400'000 * sizeof(float)); };
    EXPECT_THROW(run(cut), AudioSourceError);
}

TEST(ChunkProcessor, PlansWindows) {
    const auto plan = [](const std::vector<float>& samples, AsrModelVersion version, bool hasLadder = false,
                         int warmupFrames = 0) {
        const ChunkProcessor processor{.sampleSource = std::make_shared<ArrayAudioSampleSource>(samples),
                                       .totalSamples = std::ssize(samples),
                                       .noMelWarmupPrefixFrames = warmupFrames};
        std::string text;
        for (const auto& window : processor.plan(version, version == AsrModelVersion::v2, hasLadder))
            text += fmt::format("{}+{}-{}{} ", window.firstSample(), window.start - window.firstSample(),
                                window.audioEnd, window.isLastChunk ? "." : "");
        return text;
    };
    const auto loud = [](std::size_t count, std::size_t quietFrom, std::size_t quietEnd) {
        std::vector<float> samples(count, 0.1f);
        std::fill(samples.begin() + std::ptrdiff_t(quietFrom), samples.begin() + std::ptrdiff_t(quietEnd),
                  0.0f);
        return samples;
    };
    using enum AsrModelVersion;
    EXPECT_EQ(plan(loud(1'000'000, 0, 0), v2),
              "0+0-238080 204800+1280-444160 410880+1280-650240 616960+1280-856320 823040+1280-1000000. ");
    EXPECT_EQ(plan(std::vector<float>(500'000), v3), "0+0-239360 143360+0-382720 261120+89600-500000. ");
    // Neither quiet speech nor a consonant counts as a pause.
    for (const float volume : {1.f, 0.01f}) {
        std::vector<float> samples = loud(500'000, 150 * frame, 157 * frame);
        std::fill_n(samples.begin() + 180 * frame, 4 * frame, 0.0f);
        for (float& sample : samples) sample *= volume;
        EXPECT_EQ(plan(samples, v3, true), "0+0-195840 195840+0-435200 261120+142080-500000. ") << volume;
    }
    // Silence at the end is left out, which makes room for sound from before the last words.
    EXPECT_EQ(plan(loud(200'000, 150'000, 200'000), v3), "0+0-150080. ");
    EXPECT_EQ(plan(loud(1'000'000, 840'000, 1'000'000), v3),
              "0+0-239360 207360+0-446720 414720+0-654080 622080+0-861440 ");
    // A window with context before its start still reaches the next one.
    std::vector<float> pauses = loud(500'000, 161 * frame, 163 * frame);
    std::fill_n(pauses.begin() + 342 * frame, 2 * frame, 0.0f);
    EXPECT_EQ(plan(pauses, v3, false, 7), "0+0-239360 199680+7680-439040 261120+177920-500000. ");
}
