#include "VantorAudio/Canary/CanaryManager.h"
#include "Platform/System/Files.h"
#include "Tests/Support/Failure.h"
#include "Tests/VantorAudio/ModelHub/HubTest.h"
#include "Tests/VantorAudio/ScriptedModel.h"
#include "VantorAudio/Recognition/ASRError.h"
#include "VantorAudio/VoiceActivity/VadManager.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <numeric>

using namespace vantor;
using scripted::Array;
using testing::ElementsAre;
using testing::FieldsAre;
using enum CanaryLanguage;

namespace {

constexpr std::int64_t oneSecond = 16'000, wholeWindow = 15 * oneSecond; ///< in samples
constexpr std::int64_t windowStep = 12 * oneSecond;                      ///< windows overlap by 3 s

/// Returns the tokens that tell the decoder what to do. Only these three vary.
CanaryConfig::Prompt prompt(int spokenLanguage, int writtenLanguage, int punctuation) {
    return {16053, 7, 4, 16, spokenLanguage, writtenLanguage, punctuation, 9, 11, 13};
}
constexpr int englishToken = 64, punctuated = 5;
const CanaryConfig::Prompt englishPrompt = prompt(englishToken, englishToken, punctuated);
constexpr std::int64_t promptLength = 10, encodedFrames = 188;

// What the scripted decoder may return: tokens, or scores that are NaN.
constexpr int endOfText = 3, languageTag = 20, hello = 21, there = 22, fullStop = 23, space = 24;
constexpr int unknownToken = 99, nanScores = -1;

Tokenizer tokenizer(const std::string& vocabulary) {
    const platform::TemporaryFolder folder;
    platform::files::write(folder / "vocab.json", vocabulary);
    return Tokenizer(folder / "vocab.json");
}

constexpr float sampleStep = 1.0f / (1 << 14);
/// Returns samples that rise by `sampleStep`, so that each tells its own index.
std::vector<float> risingSound(std::int64_t sampleCount) {
    std::vector<float> samples(std::size_t(sampleCount), 0.0f);
    for (std::size_t i = 0; i < samples.size(); ++i) samples[i] = float(i) * sampleStep;
    return samples;
}

/// Simulates Canary's networks, with their real sizes, for a `risingSound`.
class ScriptedCanary {
public:
    struct Window {
        std::int64_t firstSample; ///< its index in the sound, or -1 if the sound is empty
        int length;
    };
    std::map<std::int64_t, std::vector<int>> answers; ///< the decoder's tokens, by the window's first sample
    std::vector<Window> windows;
    std::int64_t capacity = 128; ///< how many tokens the decoder takes, including the prompt's
    int validFrames = encodedFrames;

    CanaryModels models() {
        using scripted::int32;
        return {scripted::model({{"audio_signal", {{1, wholeWindow}}}, {"audio_length", {{1}, int32}}},
                                [this](const scripted::Given& input) -> scripted::Answer {
                                    const Array sound = input.at("audio_signal");
                                    const int length = int(input.at("audio_length")[0]);
                                    // The value of a sample tells its index.
                                    const auto firstSample = std::int64_t(sound[0] / sampleStep);
                                    windows.push_back({length == 0 ? -1 : firstSample, length});
                                    EXPECT_TRUE(length == wholeWindow || sound[length] == 0);
                                    return {{"processed", Array({1, 128, 1501}, scripted::float32)},
                                            {"processed_length", Array::ofInts({1}, {frameCount(length)})}};
                                }),
                scripted::model(
                    {{"features", {{1, 128, 1501}}}, {"features_length", {{1}, int32}}},
                    [this](const scripted::Given& input) -> scripted::Answer {
                        EXPECT_EQ(input.at("features_length")[0], frameCount(windows.back().length));
                        const Array frames({1, 1024, encodedFrames}, scripted::float16);
                        frames.set({0, 3, 5}, markedValue); // value 3 of frame 5
                        return {{"encoder", frames}, {"encoder_length", Array::ofInts({1}, {validFrames})}};
                    }),
                scripted::model({{"input_ids", {{1, capacity}, int32}},
                                 {"decoder_mask", {{1, capacity}}},
                                 {"encoder_embeddings", {{1, encodedFrames, 1024}}},
                                 {"encoder_mask", {{1, encodedFrames}}}},
                                [this](const scripted::Given& input) -> scripted::Answer {
                                    return {{"decoder", hiddenStates(input)}};
                                }),
                scripted::model({{"hidden", {{1, 1024}}}},
                                [](const scripted::Given& input) -> scripted::Answer {
                                    const int token = int(input.at("hidden")[placeOfToken]);
                                    const Array logits = scripted::scores({std::max(token, 0)}, 16'384);
                                    if (token == nanScores) logits.fill(NAN);
                                    return {{"logits", logits}};
                                }),
                tokenizer(R"({"20": "<|en|>", "21": "▁Hello", "22": "▁there", "23": ".", "24": "▁"})")};
    }

private:
    static int frameCount(int samples) { return samples / 160; } ///< one frame per 10 ms
    static constexpr int markedValue = 7; ///< shows whether the decoder gets the encoder's values in order
    static constexpr std::int64_t placeOfToken = 9; ///< which value of a hidden state is the next token

    /// Returns a state for each position. Only that of the last token so far holds the next token.
    Array hiddenStates(const scripted::Given& input) const {
        const Array ids = input.at("input_ids");
        const std::vector<float> decoderMask = input.at("decoder_mask").toFloats(),
                                 encoderMask = input.at("encoder_mask").toFloats();
        const auto position = std::int64_t(std::accumulate(decoderMask.begin(), decoderMask.end(), 0.0f));
        EXPECT_TRUE(std::is_sorted(decoderMask.rbegin(), decoderMask.rend())) << "only the first are set";
        EXPECT_EQ(std::accumulate(encoderMask.begin(), encoderMask.end(), 0.0f), std::max(validFrames, 1))
            << "the decoder needs at least one frame";
        EXPECT_EQ((input.at("encoder_embeddings")[{0, 5, 3}]), markedValue) << "frame 5, value 3";

        const auto found = answers.find(windows.back().firstSample);
        std::vector<int> answer = found == answers.end() ? std::vector<int>() : found->second;
        answer.push_back(endOfText);
        const std::int64_t tokenCount = position - promptLength;
        for (std::int64_t i = 0; i < tokenCount; ++i)
            EXPECT_EQ(ids[promptLength + i], answer.at(std::size_t(i)));
        const Array states({1, capacity, 1024}, scripted::float16);
        states.fill(1);
        states.set({0, position - 1, placeOfToken}, answer.at(std::size_t(tokenCount)));
        return states;
    }
};

constexpr auto failure = test::failure<ASRError>;

} // namespace

TEST(CanaryManagerTest, PromptDescribesTheTask) {
    constexpr int germanToken = 78, ukrainianToken = 192, unpunctuated = 6;
    EXPECT_EQ(CanaryConfig::promptEnTranscribePnc, englishPrompt);
    EXPECT_EQ(CanaryConfig::makePrompt(german, german, /*pnc=*/false),
              prompt(germanToken, germanToken, unpunctuated));
    EXPECT_EQ(CanaryConfig::makePrompt(english, ukrainian, /*pnc=*/true),
              prompt(englishToken, ukrainianToken, punctuated));
    EXPECT_THAT(failure([] { CanaryConfig::makePrompt(german, french, /*pnc=*/true); }),
                testing::HasSubstr("; de→fr is not a trained task"));
    EXPECT_EQ(canaryLanguage("el"), greek);
    EXPECT_EQ(canaryLanguage("uk"), ukrainian);
    EXPECT_EQ(canaryLanguage("DE"), std::nullopt);
}

TEST(CanaryManagerTest, TranscribesOneWindow) {
    ScriptedCanary canary;
    canary.answers[0] = {languageTag, space, hello, there, unknownToken, fullStop};
    EXPECT_EQ(CanaryManager(canary.models(), english, english).transcribe(risingSound(wholeWindow)),
              "Hello there.");
    EXPECT_THAT(canary.windows, ElementsAre(FieldsAre(0, wholeWindow)));

    canary.validFrames = 0; // of an empty sound
    EXPECT_EQ(CanaryManager(canary.models(), english, german).transcribe(std::vector<float>()), "");
    EXPECT_EQ(canary.windows.back().length, 0);
}

TEST(CanaryManagerTest, StopsWhenTheDecoderIsFull) {
    ScriptedCanary canary;
    const std::vector<float> shortSound = risingSound(/*sampleCount=*/9);
    canary.answers[0] = std::vector<int>(500, fullStop); // more than any decoder takes
    canary.capacity = promptLength + 4;
    EXPECT_EQ(CanaryManager(canary.models(), englishPrompt).transcribe(shortSound), "....");
    canary.capacity = promptLength;
    EXPECT_EQ(CanaryManager(canary.models(), englishPrompt).transcribe(shortSound), "");
}

TEST(CanaryManagerTest, SkipsNaNScores) {
    ScriptedCanary canary;
    canary.answers = {{0, {hello, there}}, {windowStep, {nanScores}}};
    const auto transcribeTwoWindows = [&] {
        std::vector<float> sound = risingSound(18 * oneSecond);
        sound[0] = NAN; // is taken for 0
        return CanaryManager(canary.models(), englishPrompt).transcribe(sound);
    };
    EXPECT_EQ(transcribeTwoWindows(), "Hello there");
    canary.answers[0] = {nanScores};
    EXPECT_THAT(failure([&] { transcribeTwoWindows(); }),
                testing::EndsWith("Canary projection returned NaN for 2 of 2 tokens"));
}

TEST(CanaryManagerTest, TranscribesLongSoundInOverlappingWindows) {
    ScriptedCanary canary;
    canary.answers = {{0, {hello, there, hello, there, fullStop}},
                      {windowStep, {there, hello, there, fullStop, hello}}, // the first four overlap
                      {2 * windowStep, {there}}};
    const std::vector<float> sound = risingSound(27 * oneSecond + 1); // one sample too long for two windows
    EXPECT_EQ(CanaryManager(canary.models(), englishPrompt).transcribe(sound),
              "Hello there Hello there. Hello there");
    EXPECT_THAT(canary.windows, ElementsAre(FieldsAre(0, wholeWindow), FieldsAre(windowStep, wholeWindow),
                                            FieldsAre(2 * windowStep, 3 * oneSecond + 1)));
}

TEST(CanaryManagerTest, JoinsWindowsWhereTheyHaveTheSameTokens) {
    constexpr std::size_t searchedTokens = 32; // at the end of `prefix` and at the beginning of `suffix`
    constexpr int minMatch = 4;
    const struct {
        std::vector<int> prefix, suffix, expected;
    } cases[] = {
        // Both have 1, 2, 3 and 4. Only what `suffix` has after them is added.
        {{0, 1, 2, 3, 4, 8}, {9, 1, 2, 3, 4, 5}, {0, 1, 2, 3, 4, 8, 5}},
        // Of two common runs with the same length, the first in `prefix` counts.
        {{1, 2, 3, 4, 0, 5, 6, 7, 8}, {5, 6, 7, 8, 1, 2, 3, 4, 9}, {1, 2, 3, 4, 0, 5, 6, 7, 8, 9}},
        {{1, 2, 3}, {1, 2, 3, 4}, {1, 2, 3, 1, 2, 3, 4}}, // too few common tokens
        {{}, {1}, {1}},
        {{1}, {}, {1}},
    };
    for (const auto& [prefix, suffix, expected] : cases)
        EXPECT_EQ(CanaryManager::mergeTokenStreams(prefix, suffix, searchedTokens, minMatch), expected);
}

TEST(CanaryManagerTest, GroupsSpeechBetweenPauses) {
    ScriptedCanary canary;
    canary.answers = {{0, {hello, there}}, {14 * oneSecond, {fullStop}}};
    const CanaryManager recognizer(canary.models(), english, polish);
    const std::vector<float> sound = risingSound(25 * oneSecond);
    const std::vector<VadSegment> speech{{0, 5}, {6, 12}, {14, 20}}; // the first two fit into a window
    EXPECT_EQ(recognizer.transcribe(sound, speech), "Hello there .");
    EXPECT_THAT(canary.windows,
                ElementsAre(FieldsAre(0, 12 * oneSecond), FieldsAre(14 * oneSecond, 6 * oneSecond)));

    canary.windows.clear();
    const std::vector<VadSegment> tooLongAndAfterTheEnd{{1, 21}, {30, 40}};
    EXPECT_EQ(recognizer.transcribe(sound, tooLongAndAfterTheEnd), "");
    EXPECT_THAT(canary.windows,
                ElementsAre(FieldsAre(1 * oneSecond, wholeWindow), FieldsAre(13 * oneSecond, 8 * oneSecond)))
        << "the first segment, in windows that overlap by 3 s";
    EXPECT_EQ(recognizer.transcribe(sound, std::vector<VadSegment>()), "");
    EXPECT_THROW(recognizer.transcribe(sound, std::vector<VadSegment>{{0, NAN}}), ASRError);
    constexpr double minPause = -1;
    EXPECT_THROW(CanaryConfig::vadSegmentation(minPause), VadError);
}

class CanaryModelsTest : public HubTest {};

TEST_F(CanaryModelsTest, EachPrecisionHasItsOwnFiles) {
    const test::ScopedEnvironment data("XDG_DATA_HOME", root.path().string());
    std::map<std::string, std::string> files{{"vocab.json", "{}"}};
    for (const char* model : {"Preprocessor", "EncoderInt8", "DecoderInt8", "Projection"})
        files[std::string(model) + ".mlmodelc/model.mil"] = "x";
    server.add("VantorInference/canary-1b-v2-coreml", files);
    const platform::Path folder = CanaryModels::download(CanaryPrecision::int8);
    EXPECT_EQ(folder, root / "VantorAudio/Models/canary-1b-v2");
    EXPECT_TRUE(CanaryModels::modelsExist(folder, CanaryPrecision::int8));
    EXPECT_FALSE(CanaryModels::modelsExist(folder, CanaryPrecision::int4));
    const std::size_t requestsBefore = server.hub.requests().size();
    EXPECT_EQ(CanaryModels::download(CanaryPrecision::int8), folder);
    EXPECT_EQ(server.hub.requests().size(), requestsBefore) << "nothing is missing";

    EXPECT_THROW(CanaryModels::load(folder, CanaryPrecision::int8),
                 platform::MLModelError); // not a network at all
    platform::files::remove(folder / "Preprocessor.mlmodelc");
    EXPECT_THAT(failure([&] { CanaryModels::load(folder, CanaryPrecision::int8); }),
                testing::EndsWith("Canary model not found: Preprocessor"));
}
