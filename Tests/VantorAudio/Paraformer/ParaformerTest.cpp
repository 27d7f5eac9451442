#include "Tests/Support/Failure.h"
#include "Tests/VantorAudio/ModelHub/HubTest.h"
#include "Tests/VantorAudio/ScriptedModel.h"
#include "VantorAudio/Paraformer/ParaformerCif.h"
#include "VantorAudio/Paraformer/ParaformerManager.h"
#include "VantorAudio/Recognition/ASRError.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <optional>

using namespace vantor;
using scripted::Array;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

/// Simulates Paraformer's networks: one frame per 960 samples, each with the weight `alpha`, and `tokens`.
struct ScriptedParaformer {
    float alpha = 0.25f;
    std::vector<int> tokens = {};
    std::vector<int> heard = {}; ///< frames and tokens that the decoder was given
    std::optional<std::int64_t> brokenFrame = {};

    ParaformerManager manager() {
        using scripted::int32;
        return ParaformerManager(
            {scripted::model({{"waveform", {{1, -1}}}},
                             [](const scripted::Given& input) -> scripted::Answer {
                                 const Array sound = input.at("waveform");
                                 const Array features({1, sound.count() / 960, 560}, scripted::float16);
                                 features.fill(sound[0] / 32768);
                                 return {{"features", features}};
                             }),
             scripted::model({{"speech", {{1, -1, 560}}}, {"speech_lengths", {{1}, int32}}},
                             [this](const scripted::Given& input) -> scripted::Answer {
                                 const Array speech = input.at("speech");
                                 const auto bucket = speech.shape()[1],
                                            length = std::int64_t(input.at("speech_lengths")[0]);
                                 EXPECT_TRUE(bucket == 128 || bucket == 256 || bucket == 512) << bucket;
                                 EXPECT_LE(length, bucket);
                                 EXPECT_GT(length, bucket == 128 ? 0 : bucket / 2);
                                 EXPECT_EQ((speech[{0, length - 1, 559}]), 0.5);
                                 EXPECT_TRUE((length == bucket || speech[{0, length, 0}] == 0));
                                 const Array rows({1, bucket, 512}, scripted::float16);
                                 rows.fill(2);
                                 if (brokenFrame) rows.set({0, *brokenFrame, 7}, NAN);
                                 return {{"enc_out", rows}};
                             }),
             scripted::model({{"enc_out", {{1, -1, 512}, scripted::float16}}},
                             [this](const scripted::Given& input) -> scripted::Answer {
                                 const Array alphas({1, input.at("enc_out").shape()[1]}, scripted::float32);
                                 alphas.fill(alpha);
                                 if (brokenFrame) alphas.set({0, *brokenFrame}, NAN);
                                 return {{"alphas", alphas}};
                             }),
             scripted::model({{"enc", {{1, 512, 512}}},
                              {"elen", {{1}, int32}},
                              {"ac", {{1, 128, 512}}},
                              {"tn", {{1}, int32}}},
                             [this](const scripted::Given& input) -> scripted::Answer {
                                 const int frames = int(input.at("elen")[0]), count = int(input.at("tn")[0]);
                                 heard = {frames, count};
                                 for (const char* name : {"enc", "ac"})
                                     EXPECT_THAT(input.at(name).toFloats(), testing::Each(testing::Ge(0)));
                                 EXPECT_EQ((input.at("enc")[{0, frames - 1, 511}]), 2);
                                 EXPECT_TRUE((frames == 512 || input.at("enc")[{0, frames, 0}] == 0));
                                 EXPECT_NEAR((input.at("ac")[{0, 0, 511}]), 2, 1e-5);
                                 EXPECT_TRUE((count == 128 || input.at("ac")[{0, count, 0}] == 0));
                                 std::vector<int> best = tokens;
                                 best.resize(128);
                                 return {{"logits", scripted::scores(best, 9)}};
                             }),
             {{3, "a"}, {4, "b@@"}, {5, "▁c"}, {6, "d"}, {1, "<s>"}, {2, "</s>"}}});
    }
};

std::vector<float> sound(std::size_t frames) { return std::vector<float>(frames * 960, 0.5f); }

} // namespace

TEST(ParaformerTest, CombinesFramesIntoTokens) {
    const std::vector<float> rows{1, 10, 2, 20};
    const struct {
        std::vector<float> alphas;
        std::vector<int> frames;
        std::vector<float> first;
    } cases[] = {
        {{0.6f, 0.6f}, {1}, {0.6f + 0.4f * 2, 6 + 0.4f * 20}},
        {{0.3f, 0.3f}, {2}, {0.9f, 9}}, // the end completes it
        {{2.5f, 0}, {0, 1}, {1, 10}},   // at most one per frame
        {{0.2f, 0.2f}, {}, {}},
    };
    for (const auto& [alphas, frames, first] : cases) {
        auto fired = ParaformerCif::integrateAndFireWithFireFrames(rows, alphas);
        if (alphas[0] > 2) fired.fireFrames.resize(2); // the remaining weight adds another
        EXPECT_EQ(fired.fireFrames, frames);
        for (std::size_t i = 0; i < first.size(); ++i) EXPECT_NEAR(fired.embeds(0, i), first[i], 1e-5);
    }
}

TEST(ParaformerTest, DecodesAllTokensAtOnce) {
    ScriptedParaformer paraformer{.tokens = {1, 3, 4, 5, 0, 8, 6, 2}};
    EXPECT_EQ(paraformer.manager().transcribe(sound(32)), "ab@@ cd");
    EXPECT_THAT(paraformer.heard, ElementsAre(32, 8));
    paraformer.brokenFrame = 5;
    EXPECT_EQ(paraformer.manager().transcribe(sound(32)), "ab@@ cd");
    EXPECT_THAT(paraformer.heard, ElementsAre(32, 8));
    paraformer.brokenFrame.reset();
    const struct {
        std::size_t frames;
        float alpha;
        std::vector<int> heard;
    } cases[] = {{129, 0.25f, {129, 32}}, {600, 0.5f, {512, 128}}, {16, 0.03f, {}}, {0, 1, {}}};
    for (const auto& [frames, alpha, heard] : cases) {
        paraformer.heard.clear();
        paraformer.alpha = alpha;
        EXPECT_EQ(paraformer.manager().transcribe(sound(frames)), heard.empty() ? "" : "ab@@ cd");
        EXPECT_EQ(paraformer.heard, heard);
    }
    EXPECT_THAT(paraformer.manager().transcribeWithTimestamps(sound(0)), IsEmpty());
    paraformer.alpha = NAN;
    EXPECT_THAT(test::failure<ASRError>([&] { paraformer.manager().transcribe(sound(32)); }),
                testing::EndsWith("Paraformer CifAlphas returned no numbers for 32 of 32 frames"));
}

TEST(ParaformerTest, EstimatesTokenTimes) {
    std::vector<float> loudFromHalfway(15'360);
    std::fill(loudFromHalfway.begin() + 4800, loudFromHalfway.begin() + 9600, 0.1f);
    const std::vector<float> alphas(16, 0.25f);
    const struct {
        std::vector<std::string> pieces;
        std::vector<float> audio;
        std::vector<TimestampedSegment> expected;
    } cases[] = {
        {{"a", "b", "c", "d"},
         std::vector<float>(15'360),
         {{0, 0.2, "a"}, {0.2, 0.4, "b"}, {0.4, 0.6, "c"}, {0.6, 0.78, "d"}}},
        {{"a", "b", "c", "d"},
         loudFromHalfway,
         {{0.29, 0.6, "a"}, {0.6, 0.8, "b"}, {0.8, 0.96, "c"}, {0.96, 0.96, "d"}}},
        {{"▁a@@", "▁b@@", "c", "d@@"}, std::vector<float>(15'360), {{0, 0.6, "abc"}, {0.6, 0.78, "d"}}},
        {{}, loudFromHalfway, {}},
    };
    for (const auto& [pieces, audio, expected] : cases) {
        const auto found = ParaformerTimestamps::decodeWithTimestamps(pieces, alphas, audio);
        ASSERT_EQ(found.size(), expected.size());
        for (std::size_t i = 0; i < found.size(); ++i) {
            EXPECT_EQ(found[i].text, expected[i].text);
            EXPECT_NEAR(found[i].startTime, expected[i].startTime, 1e-6) << found[i].text;
            EXPECT_NEAR(found[i].endTime, expected[i].endTime, 1e-6) << found[i].text;
        }
    }
    ScriptedParaformer paraformer{.tokens = {3, 4, 5, 6}};
    const auto segments = paraformer.manager().transcribeWithTimestamps(sound(16));
    ASSERT_EQ(segments.size(), 3u);
    EXPECT_EQ(segments[1].text, "bc");
}

class ParaformerModelsTest : public HubTest {};

TEST_F(ParaformerModelsTest, DownloadsDamagedFilesAgain) {
    const test::ScopedEnvironment data("XDG_DATA_HOME", root.path().string());
    std::map<std::string, std::string> files{{"vocab.json", "7"}};
    for (const char* name :
         {"Preprocessor", "Encoder", "Encoder_int8", "CifAlphas", "Decoder", "Decoder_int8"})
        files["Paraformer" + std::string(name) + ".mlmodelc/model.mil"] =
            "program(1.3)\n[buildInfo = dict<string, string>({})]\n{\nfunc main<ios17>(tensor<fp32, [1]> x) "
            "{\n"
            "tensor<fp32, [1]> y = relu(x = x)[name = string(\"y\")];\n} -> (y);\n}\n";
    server.add("VantorInference/paraformer-large-zh-coreml", files);
    const platform::Path folder = ParaformerModels::download(ParaformerPrecision::int8);
    EXPECT_EQ(folder, root / "VantorAudio/Models/paraformer-large-zh");
    platform::files::remove(folder / "ParaformerDecoder.mlmodelc");
    EXPECT_TRUE(ParaformerModels::modelsExist(folder, ParaformerPrecision::int8));
    EXPECT_FALSE(ParaformerModels::modelsExist(folder, ParaformerPrecision::fp16));
    EXPECT_THAT(test::failure<ASRError>([&] { ParaformerModels::load(folder, ParaformerPrecision::int8); }),
                testing::EndsWith("Failed to parse vocab.json (expected array or dict)"));
    files["vocab.json"] = R"(["a", "b", "c"])";
    server.add("VantorInference/paraformer-large-zh-coreml", files, std::string(40, 'b'));
    EXPECT_EQ(ParaformerModels::downloadAndLoad(ParaformerPrecision::int8).vocabulary.at(2), "c");
}
