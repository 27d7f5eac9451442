#include "VantorAudio/Transducer/AsrManager.h"

#include "Platform/System/Log.h"
#include "Tests/Support/WaveFile.h"
#include "Tests/VantorAudio/Transducer/ScriptedTransducer.h"
#include "VantorAudio/Recognition/ASRError.h"

#include <gmock/gmock.h>

#include <cmath>

using namespace vantor;
using testing::ElementsAre;
using Array = platform::MLMultiArray;

/// A recogniser whose networks only count: the preprocessor returns one feature frame per 160 declared
/// samples, and the encoder one frame per 8 of those.
class AsrManagerTest : public testing::Test {
protected:
    ScriptedTransducer networks;
    struct Pass {
        int audioLength, melLength, melFrames, loudSamples;
        bool operator==(const Pass&) const = default;
    };
    std::vector<Pass> passes;
    std::function<void()> onPass = [] {};

    static Array number(int value) { return Array::ofInts({1}, {value}); }

    platform::MLModel preprocessor() {
        return {{}, [this](const platform::MLFeatureProvider& input, const auto*, const auto&) {
                    const int length = int((*input.multiArray("audio_length"))[0]);
                    const Array signal = *input.multiArray("audio_signal");
                    const float* samples = signal.data<float>();
                    passes.push_back({length, 0, 0,
                                      int(std::count_if(samples, samples + signal.count(),
                                                        [](float sample) { return sample != 0; }))});
                    onPass();
                    return scripted::features({{"mel", Array({1, 128, 1501}, scripted::float32)},
                                               {"mel_length", number(length / 160 + 1)}});
                }};
    }
    platform::MLModel encoder(int melFrames) {
        return {
            scripted::description({{"mel", {{1, 128, melFrames}}}, {"mel_length", {{1}, scripted::int32}}}),
            [this](const platform::MLFeatureProvider& input, const auto*, const auto&) {
                passes.back().melLength = int((*input.multiArray("mel_length"))[0]);
                passes.back().melFrames = int(input.multiArray("mel")->shape()[2]);
                return scripted::features({{"encoder", ScriptedTransducer::frames(188)},
                                           {"encoder_length", number((passes.back().melLength + 7) / 8)}});
            }};
    }
    AsrModels models(AsrModelVersion version) {
        networks.blankId = versionInfo(version).blankId;
        return {.encoder = encoder(1501),
                .preprocessor = preprocessor(),
                .decoder = networks.decoder(),
                .joint = networks.joint(),
                .vocabulary = {{0, "<unk>"}, {5, "▁yes"}, {6, "▁no"}, {7, "."}},
                .version = version};
    }
    static std::vector<float> noise(std::size_t count, float level = 0.1f) {
        std::vector<float> samples(count);
        for (std::size_t i = 0; i < count; ++i) samples[i] = i % 2 ? level : -level;
        return samples;
    }
};

TEST_F(AsrManagerTest, RetriesIfSpeechDecodesToNothing) {
    const AsrManager recognizer({}, models(AsrModelVersion::v3));
    std::string log;
    const platform::LogCapture capture([&](const auto& entry) { log += entry.message + "\n"; });
    onPass = [&] {
        if (passes.size() == 4) networks.answers = {{5, 4, 0.6f}, {6, 4, 0.8f}};
    };
    TdtDecoderState state(2);
    EXPECT_EQ(recognizer.transcribe(noise(48000), state).text, "yes no");
    EXPECT_THAT(passes, ElementsAre(Pass{48640, 305, 1501, 48000}, Pass{48640, 1501, 1501, 48000},
                                    Pass{240000, 1501, 1501, 48000}, Pass{44800, 281, 1501, 44800}));
    EXPECT_THAT(log,
                testing::HasSubstr("Empty decode of 3.0 s of speech recovered with the trimmedTail length "
                                   "policy: 2 tokens"));
    // The state only reflects the last pass: the blank and both tokens.
    EXPECT_EQ(state.lastToken, 6);
    EXPECT_EQ(state.hiddenState[0], 3);

    // A single token isn't speech, however certain it is.
    passes.clear();
    onPass = [&] {
        if (passes.size() == 4) networks.answers = {{5, 4, 0.99f}};
    };
    state = TdtDecoderState(2);
    const ASRResult nothing = recognizer.transcribe(noise(48000), state);
    EXPECT_EQ(nothing.text, "");
    EXPECT_EQ(nothing.confidence, 0.1f);
    EXPECT_EQ(passes.size(), 6u);
    EXPECT_EQ(state.lastToken, std::nullopt);

    // If an attempt fails, so does the call.
    onPass = [&] {
        if (passes.size() % 6 == 2) throw std::runtime_error("broken");
    };
    EXPECT_THROW(recognizer.transcribe(noise(48000), state), std::runtime_error);
}

TEST_F(AsrManagerTest, SilenceAndShortSoundMayBeEmpty) {
    for (const auto& [count, level, version] : {std::tuple(48000, 0.002f, AsrModelVersion::v3),
                                                {30000, 0.5f, AsrModelVersion::v3},
                                                {48000, 0.5f, AsrModelVersion::v2},
                                                {48000, 0.5f, AsrModelVersion::tdtJa}}) {
        passes.clear();
        TdtDecoderState state(2);
        AsrManager({}, models(version)).transcribe(noise(std::size_t(count), level), state);
        EXPECT_EQ(passes.size(), 1u);
    }
}

TEST_F(AsrManagerTest, DeclaresTheLengthOfTheSound) {
    const AsrManager recognizer({}, models(AsrModelVersion::v2));
    for (const auto& [count, declared] :
         {std::pair(4800, 5120), {239'360, 239'360}, {239'500, 239'500}, {240'000, 240'000}}) {
        TdtDecoderState state(2);
        EXPECT_EQ(recognizer.transcribe(noise(std::size_t(count)), state).duration, count / 16000.0);
        EXPECT_EQ(passes.back().audioLength, declared);
        EXPECT_EQ(passes.back().loudSamples, count);
    }
    TdtDecoderState state(2);
    try {
        recognizer.transcribe(noise(4799), state);
        FAIL();
    } catch (const ASRError& error) {
        EXPECT_EQ(error.kind, ASRError::Case::invalidAudioData);
    }
    // The same limit applies to a file that is read piece by piece.
    const platform::TemporaryFolder folder;
    test::writeWave(folder / "short.wav", noise(4799), 16000);
    const AsrManager frugal({.streamingThreshold = 0}, models(AsrModelVersion::v2));
    EXPECT_THROW(frugal.transcribe(folder / "short.wav", state), ASRError);
}

TEST_F(AsrManagerTest, TheTailIsTrimmedToWholeFrames) {
    const AsrManager recognizer({}, models(AsrModelVersion::v3));
    for (const auto& [count, declared, frames] : {std::tuple(240'000, 236'800, 185), {33'000, 32'000, 25}}) {
        passes.clear();
        networks.framesRead.clear();
        onPass = [&] {
            networks.framesRead.clear();
            if (passes.size() == 4) networks.answers = {{5, 4}, {6, 4}};
        };
        const std::vector<float> samples = noise(std::size_t(count));
        TdtDecoderState state(2);
        recognizer.executeMLInferenceWithTimings({.samples = samples}, state);
        ASSERT_EQ(passes.size(), 4u);
        EXPECT_EQ(passes[3].audioLength, declared);
        EXPECT_EQ(passes[3].loudSamples, declared);
        EXPECT_EQ(*std::ranges::max_element(networks.framesRead), frames - 1);
    }
}

TEST_F(AsrManagerTest, TakesTheShortestEncoderThatFits) {
    AsrModels set = models(AsrModelVersion::v3);
    for (const int frames : {201, 501, 1001})
        set.encoderLadder.push_back({frames / 100.0, frames, encoder(frames)});
    const AsrManager recognizer({}, set);
    EXPECT_THAT(recognizer.encoderLadderSeconds(), testing::ElementsAre(2.01, 5.01, 10.01));
    for (const auto& [count, melLength, melFrames] :
         {std::tuple(32'000, 201, 201), {39'680, 249, 501}, {200'000, 1257, 1501}}) {
        TdtDecoderState state(2);
        recognizer.transcribe(noise(std::size_t(count), 0.001f), state);
        EXPECT_EQ(passes.back().melLength, melLength);
        EXPECT_EQ(passes.back().melFrames, melFrames);
    }
}

TEST_F(AsrManagerTest, RejectsAnEncoderWithUnknownInputs) {
    AsrModels set = models(AsrModelVersion::v2);
    set.encoder = platform::MLModel(scripted::description({{"speaker", {{1}}}}), {});
    TdtDecoderState state(2);
    try {
        AsrManager({}, set).transcribe(noise(5000), state);
        FAIL();
    } catch (const ASRError& error) {
        EXPECT_STREQ(error.what(),
                     "ASR processing failed: Missing required encoder input: speaker. Available "
                     "inputs: mel, mel_length, fallback inputs: audio_length, audio_signal");
    }
}

TEST_F(AsrManagerTest, PreprocessorMayIncludeTheEncoder) {
    networks.layers = 1;
    networks.width = 512;
    AsrModels set = models(AsrModelVersion::tdtCtc110m);
    set.encoder.reset();
    set.preprocessor = {{}, [](const auto&, const auto*, const auto&) {
                            return scripted::features({{"encoder", ScriptedTransducer::frames(188, 512)},
                                                       {"encoder_length", number(4)}});
                        }};
    const AsrManager recognizer({}, set);
    EXPECT_TRUE(recognizer.isAvailable());
    TdtDecoderState state(recognizer.decoderLayerCount());
    networks.answers = {{5, 1}, {0, 1}, {7, 1}};
    const ASRResult result = recognizer.transcribe(noise(5000), state);
    EXPECT_EQ(result.text, "yes.");
    EXPECT_EQ(result.tokenTimings->size(), 2u);
}

TEST_F(AsrManagerTest, KeepsOnlyTheVocabularyWithoutModels) {
    AsrManager recognizer({.parallelChunkConcurrency = 0, .seamGapRepairMinGapSeconds = NAN});
    EXPECT_EQ(recognizer.config(),
              ASRConfig({.parallelChunkConcurrency = 1, .seamGapRepairMinGapSeconds = 0.5}));
    TdtDecoderState state(recognizer.decoderLayerCount());
    const auto isInitialized = [&] {
        try {
            recognizer.transcribe(noise(5000), state);
            return true;
        } catch (const ASRError& error) {
            EXPECT_EQ(error.kind, ASRError::Case::notInitialized);
            return false;
        }
    };
    EXPECT_FALSE(isInitialized());
    EXPECT_TRUE(recognizer.melChunkContext());
    recognizer.loadModels(models(AsrModelVersion::tdtJa));
    EXPECT_FALSE(recognizer.melChunkContext());
    EXPECT_TRUE(isInitialized());
    recognizer.cleanup();
    EXPECT_FALSE(isInitialized());
    EXPECT_EQ(recognizer.convertTokensToText(std::vector{5, 99, 0, 6}), "yes no");
    AsrModels incomplete = models(AsrModelVersion::v3);
    incomplete.encoder.reset();
    recognizer.loadModels(incomplete);
    EXPECT_FALSE(recognizer.isAvailable());
}

TEST_F(AsrManagerTest, ProgressStreamEndsWithTheFailure) {
    const AsrManager recognizer({}, models(AsrModelVersion::v2));
    auto progress = recognizer.transcriptionProgressStream();
    onPass = [] { throw std::runtime_error("broken"); };
    TdtDecoderState state(2);
    EXPECT_ANY_THROW(recognizer.transcribe(noise(240'001), state));
    EXPECT_EQ(progress.next(), 0);
    EXPECT_ANY_THROW(while (progress.next()){});

    const AsrManager withoutModels;
    progress = withoutModels.transcriptionProgressStream();
    EXPECT_THROW(withoutModels.transcribe(noise(240'001), state), ASRError);
    EXPECT_EQ(progress.next(), 0);
    EXPECT_THROW(progress.next(), ASRError);
}
