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

constexpr int frameSamples = 1280; // 80 ms

ASRResult process(const std::vector<float>& samples, const AsrManager& recognizer,
                  const ChunkProcessor::ProgressHandler& progressHandler = {}) {
    const ChunkProcessor processor{std::make_shared<ArrayAudioSampleSource>(samples), std::ssize(samples)};
    return processor.process(recognizer, platform::clocks::steadySeconds(), progressHandler, {});
}

/// Networks that hear numbered words. All samples of a word are its number times `level`.
struct ScriptedNetworks {
    /// The frames of a long window that they hear. Like real networks, they may miss its start or end, but
    /// hear all of a shorter window.
    int heardFrom = 0, heardUntil = 188;
    static constexpr int longWindow = 150; ///< more frames than this are a long window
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
                          // The network only finds words with higher numbers than the previous one. In a long
                          // recording, the numbers start over after the last one.
                          const int ahead = (word - previousWord + lastWord) % lastWord;
                          const bool isLater = ahead > 0 && ahead < lastWord / 2;
                          const bool isNew = word != 0 && (previousWord == blankId || isLater);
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
                    const int length = int((*input.multiArray("audio_length"))[0]);
                    const int count = (length + frameSamples - 1) / frameSamples;
                    const Array frames({1, 1024, 188}, scripted::float32);
                    const int firstHeard = count > longWindow ? heardFrom : 0; // only long windows lose sound
                    for (int i = firstHeard; i < std::min(count, heardUntil); ++i) {
                        const float sample = signal[i * frameSamples + 9]; // any one of the frame will do
                        frames.set({0, 0, i}, std::round(sample / level));
                    }
                    return scripted::features(
                        {{"encoder", frames}, {"encoder_length", Array::ofInts({1}, {count})}});
                }};
    }
};

/// A recording of numbered words.
struct Speech {
    std::vector<float> samples;
    std::vector<int> words;

    void addWord(int word, int frames = 3) {
        samples.insert(samples.end(), std::size_t(frames * frameSamples),
                       float(word) * ScriptedNetworks::level);
        words.push_back(word);
    }
    void pause(int frames) { samples.resize(samples.size() + std::size_t(frames * frameSamples)); }
    std::string text(const char* space = " ") const {
        std::string text;
        for (const int word : words) text += fmt::format("{}w{}", text.empty() ? "" : space, word);
        return text;
    }
    /// Sentences of different lengths with pauses between them.
    static Speech random(int seed) {
        std::mt19937 random{unsigned(seed)};
        const auto oneTo = [&](int most) { return int(random() % unsigned(most)) + 1; };
        Speech speech;
        const int seconds = 16 + oneTo(90);
        int word = ScriptedNetworks::firstWord;
        while (speech.samples.size() < std::size_t(seconds) * 16000) {
            speech.pause(oneTo(20));
            for (int i = oneTo(9); i > 0; --i) {
                speech.addWord(word, 1 + oneTo(4));
                speech.pause(oneTo(4) - 1);
                word = word == ScriptedNetworks::lastWord ? ScriptedNetworks::firstWord : word + 1;
            }
        }
        speech.addWord(word, 1);
        speech.pause(oneTo(50) - 1);
        const bool endsWithinAFrame = seed % 2 == 1;
        if (endsWithinAFrame) speech.samples.resize(speech.samples.size() + frameSamples / 2);
        return speech;
    }
};

} // namespace

TEST(ChunkProcessor, NeitherLosesNorRepeatsWords) {
    const struct {
        const char* name;
        AsrModelVersion version;
        ASRConfig config = {};
        bool hasShortEncoders = false; ///< whether there are faster encoders for short windows
    } modes[] = {
        {"English", AsrModelVersion::v2},
        {"European", AsrModelVersion::v3},
        {"European, short encoders", AsrModelVersion::v3, {}, /*hasShortEncoders=*/true},
        {"European, with context", AsrModelVersion::v3, {.melChunkContextOverride = true}},
        {"European, cut in the best of three ways", AsrModelVersion::v3, {.dualDecodeArbitration = true}},
        {"Japanese", AsrModelVersion::tdtJa}};
    for (const auto& mode : modes) {
        ScriptedNetworks networks;
        AsrModels models = networks.models(mode.version);
        if (mode.hasShortEncoders) // any second encoder changes how the recording is cut, even one for 15 s
            models.encoderLadder.push_back({.seconds = 15, .melFrames = 1501, .model = networks.encoder()});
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
    // The networks miss a window's end: the 25 frames that the next window has, too, and 14 before them.
    constexpr int windowFrames = 186, overlapFrames = 25, gapFrames = 14;
    ScriptedNetworks networks;
    networks.heardUntil = windowFrames - overlapFrames - gapFrames;
    const AsrModels models = networks.models(AsrModelVersion::v2);
    for (int seed = 0; seed < 10; ++seed) {
        Speech speech;
        speech.pause(5 + seed);
        while (speech.samples.size() < 50 * 16000) {
            const int word = ScriptedNetworks::firstWord + int(speech.words.size());
            speech.addWord(word, /*frames=*/4 + (word + seed) % 3);
        }
        speech.pause(45); // the last window's end, which no other window has
        EXPECT_NE(process(speech.samples, AsrManager({.seamGapRepair = false}, models)).text, speech.text());
        EXPECT_EQ(process(speech.samples, AsrManager({}, models)).text, speech.text())
            << "recording " << seed;
    }
}

TEST(ChunkProcessor, RepairsAGapAtTheStart) {
    ScriptedNetworks networks;
    networks.heardFrom = 20; // the first 20 frames of a long window are missed
    const AsrManager recognizer({}, networks.models(AsrModelVersion::v3));
    Speech speech;
    while (speech.samples.size() < 30 * 16000)
        speech.addWord(ScriptedNetworks::firstWord + int(speech.words.size()), /*frames=*/4);
    EXPECT_EQ(process(speech.samples, recognizer).text, speech.text());
}

TEST(ChunkProcessor, WorksWithoutThreads) {
    ScriptedNetworks networks;
    const AsrManager recognizer({}, networks.models(AsrModelVersion::v2));
    const Speech speech = Speech::random(1);
    const test::RefusedThreads noNewThreads;
    EXPECT_EQ(process(speech.samples, recognizer).text, speech.text());
}

TEST(ChunkProcessor, ReportsProgress) {
    constexpr std::size_t sampleCount = 1'000'000;
    ScriptedNetworks networks;
    Speech speech;
    while (speech.samples.size() < sampleCount)
        speech.addWord(ScriptedNetworks::firstWord + int(speech.words.size()), /*frames=*/10);
    speech.samples.resize(sampleCount);
    for (const int concurrency : {1, 3}) {
        AsrManager recognizer({.parallelChunkConcurrency = concurrency},
                              networks.models(AsrModelVersion::v2));
        std::map<int, AsrManager::WindowProgress> windows;
        recognizer.setWindowHandler([&](const auto& window) { windows[window.index] = window; });
        std::vector<double> fractions;
        const ASRResult result =
            process(speech.samples, recognizer, [&](double fraction) { fractions.push_back(fraction); });
        EXPECT_EQ(result.duration, sampleCount / 16000.0);
        ASSERT_EQ(windows.size(), 5u);
        EXPECT_EQ(windows[1].windowCount, 5);
        constexpr int windowFrames = 186, overlapFrames = 25; // almost 15 s, and 2 s
        constexpr int stride = windowFrames - overlapFrames;  // from one window's start to the next
        EXPECT_DOUBLE_EQ(windows[1].startSeconds, stride * 0.08);
        EXPECT_DOUBLE_EQ(windows[1].endSeconds, (stride + windowFrames) * 0.08);
        EXPECT_THAT(windows[0].text, testing::StartsWith("w5 w6 w7 "));
        // There is a fraction for the end of each window but the last.
        const auto fractionAtEndOf = [&](int window) {
            return (window * stride + windowFrames) * frameSamples / double(sampleCount);
        };
        EXPECT_THAT(fractions, ElementsAre(fractionAtEndOf(0), fractionAtEndOf(1), fractionAtEndOf(2),
                                           fractionAtEndOf(3)));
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
    const auto transcribeWith = [&](ScriptedNetworks& networks) {
        const AsrManager recognizer({.parallelChunkConcurrency = 2}, networks.models(AsrModelVersion::v2));
        return processor.process(recognizer, /*startedAt=*/0, /*progressHandler=*/{}, /*language=*/{});
    };

    ScriptedNetworks broken;
    broken.onWindow = [&] {
        if (broken.windows >= 2) throw std::runtime_error("broken");
    };
    EXPECT_THROW(transcribeWith(broken), std::runtime_error);

    ScriptedNetworks cancelled;
    const platform::Cancellation cancellation;
    cancelled.onWindow = [&] { cancellation.cancel(); };
    const platform::Task<> task([&] { transcribeWith(cancelled); }, cancellation);
    EXPECT_THROW(task.value(), platform::CancellationError);
    EXPECT_LE(cancelled.windows, 2) << "two are decoded at once";

    ScriptedNetworks networks;
    networks.onWindow = [&] { std::filesystem::resize_file(file, 400'000 * sizeof(float)); };
    EXPECT_THROW(transcribeWith(networks), AudioSourceError) << "the file has become too short";
}
