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
using testing::Pair;
using enum CanaryLanguage;

namespace {

const CanaryConfig::Prompt englishPrompt{16053, 7, 4, 16, 64, 64, 5, 9, 11, 13};

Tokenizer tokenizer(const std::string& vocabulary) {
    const platform::TemporaryFolder folder;
    platform::files::write(folder / "vocab.json", vocabulary);
    return Tokenizer(folder / "vocab.json");
}

constexpr float loudness = 1.0f / (1 << 14); ///< the step from one sample to the next

/// Simulates Canary's networks. Each sample holds its own number, so a window is identified by its first one.
/// `answers` has the decoder's tokens for each window; -1 stands for scores that are NaN.
class ScriptedCanary {
public:
    std::map<std::int64_t, std::vector<int>> answers;
    std::vector<std::pair<std::int64_t, int>> windows; ///< first sample and length
    std::int64_t capacity = 128;
    int validFrames = 188;

    CanaryModels models() {
        using scripted::int32;
        return {scripted::model({{"audio_signal", {{1, 240'000}}}, {"audio_length", {{1}, int32}}},
                                [this](const scripted::Given& input) -> scripted::Answer {
                                    const Array sound = input.at("audio_signal");
                                    const int length = int(input.at("audio_length")[0]);
                                    windows.emplace_back(length ? std::int64_t(sound[0] / loudness) : -1,
                                                         length);
                                    EXPECT_TRUE(length == 240'000 || sound[length] == 0);
                                    const Array features({1, 128, 1501}, scripted::float32);
                                    features.set(0, sound[0]);
                                    return {{"processed", features},
                                            {"processed_length", Array::ofInts({1}, {length / 160})}};
                                }),
                scripted::model(
                    {{"features", {{1, 128, 1501}}}, {"features_length", {{1}, int32}}},
                    [this](const scripted::Given& input) -> scripted::Answer {
                        EXPECT_EQ(input.at("features_length")[0], windows.back().second / 160);
                        const Array frames({1, 1024, 188}, scripted::float16);
                        frames.set({0, 3, 5}, 7);
                        return {{"encoder", frames}, {"encoder_length", Array::ofInts({1}, {validFrames})}};
                    }),
                scripted::model({{"input_ids", {{1, capacity}, int32}},
                                 {"decoder_mask", {{1, capacity}}},
                                 {"encoder_embeddings", {{1, 188, 1024}}},
                                 {"encoder_mask", {{1, 188}}}},
                                [this](const scripted::Given& input) -> scripted::Answer {
                                    return {{"decoder", hiddenStates(input)}};
                                }),
                scripted::model({{"hidden", {{1, 1024}}}},
                                [](const scripted::Given& input) -> scripted::Answer {
                                    const int token = int(input.at("hidden")[9]);
                                    const Array logits = scripted::scores({std::max(token, 0)}, 16'384);
                                    if (token < 0) logits.fill(NAN);
                                    return {{"logits", logits}};
                                }),
                tokenizer(R"({"20": "<|en|>", "21": "▁Hello", "22": "▁there", "23": ".", "24": "▁"})")};
    }

private:
    /// Only the row of the last position holds the next token; all others are wrong.
    Array hiddenStates(const scripted::Given& input) const {
        const Array ids = input.at("input_ids"), mask = input.at("decoder_mask");
        const std::vector<float> filled = mask.toFloats(), heard = input.at("encoder_mask").toFloats();
        const auto position = std::int64_t(std::accumulate(filled.begin(), filled.end(), 0.0f));
        EXPECT_TRUE(std::is_sorted(filled.rbegin(), filled.rend()));
        EXPECT_EQ(std::accumulate(heard.begin(), heard.end(), 0.0f), std::clamp(validFrames, 1, 188));
        EXPECT_EQ((input.at("encoder_embeddings")[{0, 5, 3}]), 7);

        const auto found = answers.find(windows.back().first);
        const std::vector<int> answer = found == answers.end() ? std::vector<int>() : found->second;
        const std::int64_t tokenCount = position - 10;
        for (std::int64_t i = 0; i < tokenCount; ++i) EXPECT_EQ(ids[10 + i], answer[std::size_t(i)]);
        const Array states({1, capacity, 1024}, scripted::float16);
        states.fill(1);
        states.set({0, position - 1, 9},
                   tokenCount < std::ssize(answer) ? answer[std::size_t(tokenCount)] : 3);
        return states;
    }
};

std::vector<float> numbered(std::size_t count) {
    std::vector<float> samples(count);
    for (std::size_t i = 0; i < count; ++i) samples[i] = float(i) * loudness;
    return samples;
}

constexpr auto failure = test::failure<ASRError>;

} // namespace

TEST(CanaryManagerTest, PromptDescribesTheTask) {
    EXPECT_EQ(CanaryConfig::promptEnTranscribePnc, englishPrompt);
    EXPECT_THAT(CanaryConfig::makePrompt(german, german, false),
                ElementsAre(16053, 7, 4, 16, 78, 78, 6, 9, 11, 13));
    EXPECT_THAT(CanaryConfig::makePrompt(english, ukrainian, true),
                ElementsAre(16053, 7, 4, 16, 64, 192, 5, 9, 11, 13));
    EXPECT_THAT(failure([] { CanaryConfig::makePrompt(german, french, true); }),
                testing::HasSubstr("; de→fr is"));
    EXPECT_EQ(canaryLanguage("el"), greek);
    EXPECT_EQ(canaryLanguage("uk"), ukrainian);
    EXPECT_EQ(canaryLanguage("DE"), std::nullopt);
    EXPECT_THROW(CanaryConfig::vadSegmentation(-1), VadError);
}

TEST(CanaryManagerTest, TranscribesOneWindow) {
    ScriptedCanary canary;
    canary.answers[0] = {20, 24, 21, 22, 99, 23};
    EXPECT_EQ(CanaryManager(canary.models(), english, english).transcribe(numbered(240'000)), "Hello there.");
    EXPECT_THAT(canary.windows, ElementsAre(Pair(0, 240'000)));

    canary.validFrames = 0;
    EXPECT_EQ(CanaryManager(canary.models(), english, german).transcribe(std::vector<float>()), "");
    EXPECT_EQ(canary.windows.back().second, 0);

    // A decoder that never ends, and one too small for the prompt.
    canary.answers[0] = std::vector<int>(500, 23);
    canary.capacity = 14;
    EXPECT_EQ(CanaryManager(canary.models(), englishPrompt).transcribe(numbered(9)), "....");
    canary.capacity = 10;
    EXPECT_EQ(CanaryManager(canary.models(), englishPrompt).transcribe(numbered(9)), "");
}

TEST(CanaryManagerTest, SkipsNaNScores) {
    ScriptedCanary canary;
    canary.answers = {{0, {21, 22}}, {192'000, {-1}}};
    const auto transcribe = [&](std::size_t count) {
        std::vector<float> sound = numbered(count);
        sound[0] = NAN;
        return CanaryManager(canary.models(), englishPrompt).transcribe(sound);
    };
    EXPECT_EQ(transcribe(300'000), "Hello there");
    canary.answers[0] = {-1};
    EXPECT_THAT(failure([&] { transcribe(300'000); }),
                testing::EndsWith("Canary projection returned no numbers for 2 of 2 tokens"));
}

TEST(CanaryManagerTest, TranscribesLongSoundInOverlappingWindows) {
    ScriptedCanary canary;
    canary.answers = {{0, {21, 22, 21, 22, 23}}, {192'000, {22, 21, 22, 23, 21}}, {384'000, {22}}};
    EXPECT_EQ(CanaryManager(canary.models(), englishPrompt).transcribe(numbered(432'001)),
              "Hello there Hello there. Hello there");
    EXPECT_THAT(canary.windows, ElementsAre(Pair(0, 240'000), Pair(192'000, 240'000), Pair(384'000, 48'001)));

    const struct {
        std::vector<int> prefix, suffix, expected;
    } cases[] = {
        {{1, 2, 3, 4, 5, 9}, {7, 2, 3, 4, 5, 6}, {1, 2, 3, 4, 5, 9, 6}},
        {{1, 2, 3, 4, 8, 5, 6, 7, 9}, {5, 6, 7, 9, 1, 2, 3, 4, 0}, {1, 2, 3, 4, 8, 5, 6, 7, 9, 0}},
        {{1, 2, 3}, {1, 2, 3, 4}, {1, 2, 3, 1, 2, 3, 4}},
        {{}, {1}, {1}},
        {{1}, {}, {1}},
    };
    for (const auto& [prefix, suffix, expected] : cases)
        EXPECT_EQ(CanaryManager::mergeTokenStreams(prefix, suffix, 32, 4), expected);
}

TEST(CanaryManagerTest, GroupsSpeechBetweenPauses) {
    ScriptedCanary canary;
    canary.answers = {{0, {21, 22}}, {224'000, {23}}};
    const CanaryManager recognizer(canary.models(), english, polish);
    const std::vector<VadSegment> speech{{0, 5}, {6, 12}, {14, 20}};
    EXPECT_EQ(recognizer.transcribe(numbered(400'000), speech), "Hello there .");
    EXPECT_THAT(canary.windows, ElementsAre(Pair(0, 192'000), Pair(224'000, 96'000)));

    canary.windows.clear();
    EXPECT_EQ(recognizer.transcribe(numbered(400'000), std::vector<VadSegment>{{1, 21}, {30, 40}}), "");
    EXPECT_THAT(canary.windows, ElementsAre(Pair(16'000, 240'000), Pair(208'000, 128'000)));
    EXPECT_EQ(recognizer.transcribe(numbered(9), std::vector<VadSegment>()), "");
    EXPECT_THROW(recognizer.transcribe(numbered(9), std::vector<VadSegment>{{0, NAN}}), ASRError);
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
    const std::size_t asked = server.hub.requests().size();
    EXPECT_EQ(CanaryModels::download(CanaryPrecision::int8), folder);
    EXPECT_EQ(server.hub.requests().size(), asked);

    EXPECT_THROW(CanaryModels::load(folder, CanaryPrecision::int8),
                 platform::MLModelError); // not a network at all
    platform::files::remove(folder / "Preprocessor.mlmodelc");
    EXPECT_THAT(failure([&] { CanaryModels::load(folder, CanaryPrecision::int8); }),
                testing::EndsWith("Canary model not found: Preprocessor"));
}
