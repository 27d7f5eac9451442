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

/// Has networks that don't listen, but return frames for the length of the sound: the preprocessor mel
/// frames, and the encoder a frame for every 8 of them.
class AsrManagerTest : public testing::Test {
protected:
    static constexpr int unknown = 0, yes = 5, no = 6, fullStop = 7;
    static constexpr int frameSamples = 1280;
    static constexpr int minSamples = 4800, maxSamples = 15 * 16000; ///< 0.3 and 15 s
    /// Like the real preprocessor, returns a mel frame for every 160 samples, and one more.
    static constexpr int melFramesOf(int samples) { return samples / 160 + 1; }
    static constexpr int maxMelFrames = 1501, maxFrames = (maxMelFrames + 7) / 8;

    ScriptedTransducer networks;
    /// What the networks got when all of them ran once.
    struct Pass {
        int audioLength;              ///< samples that count as sound, as the preprocessor is told
        int melLength = 0;            ///< mel frames that count as sound, as the encoder is told
        int melFrames = maxMelFrames; ///< all mel frames, with padding; usually 15 s
        int loudSamples;              ///< samples other than 0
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
                    const auto silentSamples = std::count(samples, samples + signal.count(), 0.0f);
                    passes.push_back(
                        {.audioLength = length, .loudSamples = int(signal.count() - silentSamples)});
                    onPass();
                    return scripted::features({{"mel", Array({1, 128, maxMelFrames}, scripted::float32)},
                                               {"mel_length", number(melFramesOf(length))}});
                }};
    }
    platform::MLModel encoder(int melFrames) {
        return {
            scripted::description({{"mel", {{1, 128, melFrames}}}, {"mel_length", {{1}, scripted::int32}}}),
            [this](const platform::MLFeatureProvider& input, const auto*, const auto&) {
                passes.back().melLength = int((*input.multiArray("mel_length"))[0]);
                passes.back().melFrames = int(input.multiArray("mel")->shape()[2]);
                return scripted::features({{"encoder", ScriptedTransducer::frames(maxFrames)},
                                           {"encoder_length", number((passes.back().melLength + 7) / 8)}});
            }};
    }
    AsrModels models(AsrModelVersion version) {
        networks.blankId = versionInfo(version).blankId;
        return {.encoder = encoder(maxMelFrames),
                .preprocessor = preprocessor(),
                .decoder = networks.decoder(),
                .joint = networks.joint(),
                .vocabulary = {{unknown, "<unk>"}, {yes, "▁yes"}, {no, "▁no"}, {fullStop, "."}},
                .version = version};
    }
    static std::vector<float> noise(std::size_t count, float level = 0.1f) {
        std::vector<float> samples(count);
        for (std::size_t i = 0; i < count; ++i) samples[i] = i % 2 ? level : -level;
        return samples;
    }
    void hearOnlyInPass(std::size_t pass, const std::deque<ScriptedTransducer::Answer>& answers) {
        onPass = [this, pass, answers] {
            if (passes.size() == pass) networks.answers = answers;
        };
    }
};

TEST_F(AsrManagerTest, RetriesIfSpeechDecodesToNothing) {
    const AsrManager recognizer({}, models(AsrModelVersion::v3));
    std::string log;
    const platform::LogCapture capture([&](const auto& entry) { log += entry.message + "\n"; });
    hearOnlyInPass(4, {{yes, /*duration=*/4, 0.6f}, {no, 4, 0.8f}}); // in the third retry
    TdtDecoderState state(/*decoderLayers=*/2);
    constexpr int samples = 3 * 16000;
    EXPECT_EQ(recognizer.transcribe(noise(samples), state).text, "yes no");

    // In the first retry, the encoder takes the padding for sound (`melLength`), and in the second one, the
    // preprocessor does so, too (`audioLength`). The third one silences the last 200 ms.
    constexpr int length = 38 * frameSamples, trimmed = 35 * frameSamples; // 3 s, rounded up, and 2.8 s
    EXPECT_THAT(
        passes,
        ElementsAre(Pass{.audioLength = length, .melLength = melFramesOf(length), .loudSamples = samples},
                    Pass{.audioLength = length, .melLength = maxMelFrames, .loudSamples = samples},
                    Pass{.audioLength = maxSamples, .melLength = maxMelFrames, .loudSamples = samples},
                    Pass{.audioLength = trimmed, .melLength = melFramesOf(trimmed), .loudSamples = trimmed}));
    EXPECT_THAT(log,
                testing::HasSubstr("Empty decode of 3.0 s of speech recovered with the trimmedTail length "
                                   "policy: 2 tokens"));
    EXPECT_EQ(state.lastToken, no) << "the word \"no\"";
    EXPECT_EQ(state.hiddenState[0], 3) << "should count only the last pass: a blank and both tokens";
}

TEST_F(AsrManagerTest, IgnoresASingleTokenFromARetry) {
    const AsrManager recognizer({}, models(AsrModelVersion::v3));
    hearOnlyInPass(4, {{yes, 4, /*probability=*/0.99f}}); // in the third retry
    TdtDecoderState state(/*decoderLayers=*/2);
    const ASRResult nothing = recognizer.transcribe(noise(48000), state);
    EXPECT_EQ(nothing.text, "");
    EXPECT_EQ(nothing.confidence, 0.1f) << "the lowest possible one";
    EXPECT_EQ(passes.size(), 6u) << "with all five retries";
    EXPECT_EQ(state.lastToken, std::nullopt);
}

TEST_F(AsrManagerTest, FailsIfARetryFails) {
    const AsrManager recognizer({}, models(AsrModelVersion::v3));
    onPass = [&] {
        if (passes.size() == 2) throw std::runtime_error("broken");
    };
    TdtDecoderState state(/*decoderLayers=*/2);
    EXPECT_THROW(recognizer.transcribe(noise(48000), state), std::runtime_error);
}

TEST_F(AsrManagerTest, OnlyTheEuropeanModelRetriesAndOnlyForLongLoudSound) {
    constexpr int longEnough = 3 * 16000, tooShort = 30'000; // less than 2 s
    constexpr float loud = 0.5f, nearlySilent = 0.002f;
    for (const auto& [count, level, version] : {std::tuple(longEnough, nearlySilent, AsrModelVersion::v3),
                                                {tooShort, loud, AsrModelVersion::v3},
                                                {longEnough, loud, AsrModelVersion::v2},
                                                {longEnough, loud, AsrModelVersion::tdtJa}}) {
        passes.clear();
        TdtDecoderState state(/*decoderLayers=*/2);
        AsrManager({}, models(version)).transcribe(noise(std::size_t(count), level), state);
        EXPECT_EQ(passes.size(), 1u);
    }
}

TEST_F(AsrManagerTest, DeclaresTheLengthOfTheSound) {
    const AsrManager recognizer({}, models(AsrModelVersion::v2));
    // The length is rounded up to whole frames, unless that would be more than 15 s, which are 187.5 frames.
    for (const auto& [count, declared] : {std::pair(minSamples, 4 * frameSamples),
                                          {187 * frameSamples, 187 * frameSamples},
                                          {maxSamples - 1, maxSamples - 1},
                                          {maxSamples, maxSamples}}) {
        TdtDecoderState state(/*decoderLayers=*/2);
        EXPECT_EQ(recognizer.transcribe(noise(std::size_t(count)), state).duration, count / 16000.0);
        EXPECT_EQ(passes.back().audioLength, declared);
        EXPECT_EQ(passes.back().loudSamples, count);
    }
}

TEST_F(AsrManagerTest, RejectsSoundThatIsTooShort) {
    const std::vector<float> tooShort = noise(minSamples - 1);
    TdtDecoderState state(/*decoderLayers=*/2);
    try {
        AsrManager({}, models(AsrModelVersion::v2)).transcribe(tooShort, state);
        FAIL();
    } catch (const ASRError& error) {
        EXPECT_EQ(error.kind, ASRError::Case::invalidAudioData);
    }
    // The same limit applies to a file that is read piece by piece.
    const platform::TemporaryFolder folder;
    test::writeWave(folder / "short.wav", tooShort, 16000);
    const AsrManager readingPieces({.streamingThreshold = 0}, models(AsrModelVersion::v2));
    EXPECT_THROW(readingPieces.transcribe(folder / "short.wav", state), ASRError);
}

TEST_F(AsrManagerTest, ThirdRetrySilencesTheLast200MillisecondsButLeaves2Seconds) {
    const AsrManager recognizer({}, models(AsrModelVersion::v3));
    constexpr int tail = 16000 / 5, twoSeconds = 2 * 16000;
    for (const auto& [count, kept] :
         {std::pair(maxSamples, maxSamples - tail), {twoSeconds + 1000, twoSeconds}}) {
        passes.clear();
        onPass = [&] {
            networks.framesRead.clear();
            const bool isThirdRetry = passes.size() == 4;
            if (isThirdRetry) networks.answers = {{yes, 4}, {no, 4}};
        };
        const std::vector<float> samples = noise(std::size_t(count));
        TdtDecoderState state(/*decoderLayers=*/2);
        recognizer.executeMLInferenceWithTimings({.samples = samples}, state);
        ASSERT_EQ(passes.size(), 4u);
        const int keptFrames = kept / frameSamples; // only whole ones
        EXPECT_EQ(passes[3].audioLength, keptFrames * frameSamples);
        EXPECT_EQ(passes[3].loudSamples, keptFrames * frameSamples);
        EXPECT_EQ(*std::ranges::max_element(networks.framesRead), keptFrames - 1);
    }
}

TEST_F(AsrManagerTest, TakesTheShortestEncoderThatFits) {
    AsrModels set = models(AsrModelVersion::v3);
    // The "ladder" has encoders for shorter sound than the usual 15 s.
    for (const int melFrames : {201, 501, 1001})
        set.encoderLadder.push_back(
            {.seconds = melFrames / 100.0, .melFrames = melFrames, .model = encoder(melFrames)});
    const AsrManager recognizer({}, set);
    EXPECT_THAT(recognizer.encoderLadderSeconds(), testing::ElementsAre(2.01, 5.01, 10.01));
    // Each frame of sound has 8 mel frames, and the last one has one more. So 25 frames just fit into 201,
    // and 157 are too long for all but the usual encoder.
    for (const auto& [soundFrames, melFrames] : {std::pair(25, 201), {31, 501}, {157, maxMelFrames}}) {
        TdtDecoderState state(/*decoderLayers=*/2);
        const int samples = soundFrames * frameSamples;
        // The result is empty. But such quiet sound isn't transcribed again.
        recognizer.transcribe(noise(std::size_t(samples), /*level=*/0.001f), state);
        EXPECT_EQ(passes.back().melLength, melFramesOf(samples));
        EXPECT_EQ(passes.back().melFrames, melFrames);
    }
}

TEST_F(AsrManagerTest, RejectsAnEncoderWithUnknownInputs) {
    AsrModels set = models(AsrModelVersion::v2);
    set.encoder = platform::MLModel(scripted::description({{"speaker", {{1}}}}), {});
    TdtDecoderState state(/*decoderLayers=*/2);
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
    set.preprocessor = {
        {}, [](const auto&, const auto*, const auto&) {
            return scripted::features(
                {{"encoder", ScriptedTransducer::frames(maxFrames, 512)}, {"encoder_length", number(4)}});
        }};
    const AsrManager recognizer({}, set);
    EXPECT_TRUE(recognizer.isAvailable());
    TdtDecoderState state(recognizer.decoderLayerCount());
    networks.answers = {{yes, /*duration=*/1}, {unknown, 1}, {fullStop, 1}};
    const ASRResult result = recognizer.transcribe(noise(5000), state);
    EXPECT_EQ(result.text, "yes.");
    EXPECT_EQ(result.tokenTimings->size(), 2u);
}

TEST_F(AsrManagerTest, CorrectsInvalidSettings) {
    const AsrManager recognizer({.parallelChunkConcurrency = 0, .seamGapRepairMinGapSeconds = NAN});
    EXPECT_EQ(recognizer.config(),
              ASRConfig({.parallelChunkConcurrency = 1, .seamGapRepairMinGapSeconds = 0.5}));
}

TEST_F(AsrManagerTest, KeepsOnlyTheVocabularyAfterCleanup) {
    AsrManager recognizer;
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
    EXPECT_FALSE(recognizer.melChunkContext()) << "the Japanese models use none";
    EXPECT_TRUE(isInitialized());
    recognizer.cleanup();
    EXPECT_FALSE(isInitialized());
    constexpr int notInVocabulary = 99;
    EXPECT_EQ(recognizer.convertTokensToText(std::vector{yes, notInVocabulary, unknown, no}), "yes no");
    AsrModels incomplete = models(AsrModelVersion::v3);
    incomplete.encoder.reset();
    recognizer.loadModels(incomplete);
    EXPECT_FALSE(recognizer.isAvailable());
}

TEST_F(AsrManagerTest, ProgressStreamEndsWithTheFailure) {
    const std::vector<float> longRecording = noise(maxSamples + 1); // only these have progress
    const AsrManager recognizer({}, models(AsrModelVersion::v2));
    auto progress = recognizer.transcriptionProgressStream();
    onPass = [] { throw std::runtime_error("broken"); };
    TdtDecoderState state(/*decoderLayers=*/2);
    EXPECT_ANY_THROW(recognizer.transcribe(longRecording, state));
    EXPECT_EQ(progress.next(), 0);
    EXPECT_ANY_THROW(while (progress.next()){});

    const AsrManager withoutModels;
    progress = withoutModels.transcriptionProgressStream();
    EXPECT_THROW(withoutModels.transcribe(longRecording, state), ASRError);
    EXPECT_EQ(progress.next(), 0);
    EXPECT_THROW(progress.next(), ASRError);
}
