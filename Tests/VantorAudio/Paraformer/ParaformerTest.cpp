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

constexpr std::size_t frameLength = 960; ///< in samples
constexpr float level = 0.5f;            ///< of each sample of `sound`
std::vector<float> sound(std::size_t frames) { return std::vector<float>(frames * frameLength, level); }

constexpr int blank = 0, startOfText = 1, endOfText = 2, a = 3, b = 4, c = 5, d = 6, unknownToken = 8;

/// Simulates Paraformer's networks, for `sound`.
struct ScriptedParaformer {
    struct Counts {
        int frames, tokens;
        bool operator==(const Counts&) const = default;
    };
    float alpha = 0.25f;                       ///< which share of a token each frame contains
    std::vector<int> tokens = {};              ///< the decoder's answer
    std::optional<Counts> decoderInput = {};   ///< none if the decoder wasn't needed
    std::optional<std::int64_t> nanFrame = {}; ///< a frame whose values are all NaN

    ParaformerManager manager() {
        using scripted::int32;
        return ParaformerManager(
            {scripted::model({{"waveform", {{1, -1}}}},
                             [](const scripted::Given& input) -> scripted::Answer {
                                 const Array sound = input.at("waveform");
                                 const Array features({1, sound.count() / std::int64_t(frameLength), 560},
                                                      scripted::float16);
                                 features.fill(sound[0] / 32'768); // the samples arrive as 16-bit numbers
                                 return {{"features", features}};
                             }),
             scripted::model({{"speech", {{1, -1, 560}}}, {"speech_lengths", {{1}, int32}}},
                             [this](const scripted::Given& input) -> scripted::Answer {
                                 const Array speech = input.at("speech");
                                 const auto bucket = speech.shape()[1],
                                            length = std::int64_t(input.at("speech_lengths")[0]);
                                 EXPECT_TRUE(bucket == 128 || bucket == 256 || bucket == 512) << bucket;
                                 EXPECT_LE(length, bucket);
                                 EXPECT_GT(length, bucket == 128 ? 0 : bucket / 2); // the smallest that fits
                                 EXPECT_EQ((speech[{0, length - 1, 559}]), level);
                                 EXPECT_TRUE((length == bucket || speech[{0, length, 0}] == 0));
                                 const Array rows({1, bucket, 512}, scripted::float16);
                                 rows.fill(encoded);
                                 if (nanFrame) rows.set({0, *nanFrame, 7}, NAN);
                                 return {{"enc_out", rows}};
                             }),
             scripted::model({{"enc_out", {{1, -1, 512}, scripted::float16}}},
                             [this](const scripted::Given& input) -> scripted::Answer {
                                 const Array alphas({1, input.at("enc_out").shape()[1]}, scripted::float32);
                                 alphas.fill(alpha);
                                 if (nanFrame) alphas.set({0, *nanFrame}, NAN);
                                 return {{"alphas", alphas}};
                             }),
             scripted::model({{"enc", {{1, 512, 512}}},
                              {"elen", {{1}, int32}},
                              {"ac", {{1, 128, 512}}}, // the tokens' embeddings
                              {"tn", {{1}, int32}}},   // and their number
                             [this](const scripted::Given& input) -> scripted::Answer {
                                 const Array frames = input.at("enc"), embeddings = input.at("ac");
                                 const int frameCount = int(input.at("elen")[0]),
                                           tokenCount = int(input.at("tn")[0]);
                                 decoderInput = {frameCount, tokenCount};
                                 for (const Array& array : {frames, embeddings})
                                     EXPECT_THAT(array.toFloats(), testing::Each(testing::Ge(0))) << "no NaN";
                                 // After the last frame and the last token, there are zeros.
                                 EXPECT_EQ((frames[{0, frameCount - 1, 511}]), encoded);
                                 EXPECT_TRUE((frameCount == 512 || frames[{0, frameCount, 0}] == 0));
                                 EXPECT_NEAR((embeddings[{0, 0, 511}]), encoded, 1e-5);
                                 EXPECT_TRUE((tokenCount == 128 || embeddings[{0, tokenCount, 0}] == 0));
                                 std::vector<int> best = tokens;
                                 best.resize(128);
                                 return {{"logits", scripted::scores(best, /*width=*/unknownToken + 1)}};
                             }),
             {{a, "a"}, {b, "b@@"}, {c, "▁c"}, {d, "d"}, {startOfText, "<s>"}, {endOfText, "</s>"}}});
    }

private:
    static constexpr float encoded = 2; ///< each value that the encoder returns
};

} // namespace

TEST(ParaformerTest, CombinesFramesIntoTokens) {
    const std::vector<float> twoFrames{1, 10, 2, 20}; // each with two values
    const struct {
        std::vector<float> alphas;   ///< which share of a token each frame contains
        std::vector<int> fireFrames; ///< in which the tokens were complete
        std::vector<float> firstToken;
    } cases[] = {
        {{0.6f, 0.6f}, {1}, {0.6f * 1 + 0.4f * 2, 0.6f * 10 + 0.4f * 20}},
        // The end of the sound counts as another frame, 2. Its values are 0, and it contains 0.45 of a token.
        {{0.3f, 0.3f}, {2}, {0.3f * 1 + 0.3f * 2, 0.3f * 10 + 0.3f * 20}},
        {{0.2f, 0.2f}, {}, {}},
        {{2.5f, 0}, {0, 1}, {1, 10}}, // a frame completes at most one token
    };
    for (const auto& [alphas, fireFrames, firstToken] : cases) {
        const auto fired = ParaformerCif::integrateAndFireWithFireFrames(twoFrames, alphas);
        EXPECT_EQ(fired.fireFrames, fireFrames);
        for (std::size_t i = 0; i < firstToken.size(); ++i)
            EXPECT_NEAR(fired.embeds(0, i), firstToken[i], 1e-5);
    }
}

TEST(ParaformerTest, DecodesAllTokensAtOnce) {
    using Counts = ScriptedParaformer::Counts;
    ScriptedParaformer paraformer{.tokens = {startOfText, a, b, c, blank, unknownToken, d, endOfText}};
    const std::string text = "ab@@ cd"; // only `transcribeWithTimestamps` joins pieces at "@@"
    EXPECT_EQ(paraformer.manager().transcribe(sound(32)), text);
    EXPECT_EQ(paraformer.decoderInput, (Counts{.frames = 32, .tokens = 8}));
    // Each frame contains a quarter of a token, so there are 7.75 without this one. The end of the sound
    // completes the last token.
    paraformer.nanFrame = 5;
    EXPECT_EQ(paraformer.manager().transcribe(sound(32)), text);
    EXPECT_EQ(paraformer.decoderInput, (Counts{.frames = 32, .tokens = 8}));
    paraformer.nanFrame.reset();
    const struct {
        std::size_t frames;
        float alpha;
        std::optional<Counts> decoderInput;
    } cases[] = {
        {129, 0.25f, Counts{.frames = 129, .tokens = 32}},
        {600, 0.5f, Counts{.frames = 512, .tokens = 128}}, // the decoder takes no more
        {16, 0.03f, std::nullopt},                         // too little for a token
        {0, 1, std::nullopt},
    };
    for (const auto& [frames, alpha, decoderInput] : cases) {
        paraformer.decoderInput.reset();
        paraformer.alpha = alpha;
        EXPECT_EQ(paraformer.manager().transcribe(sound(frames)), decoderInput ? text : "");
        EXPECT_EQ(paraformer.decoderInput, decoderInput);
    }
    EXPECT_THAT(paraformer.manager().transcribeWithTimestamps(sound(0)), IsEmpty());
    paraformer.alpha = NAN;
    EXPECT_THAT(test::failure<ASRError>([&] { paraformer.manager().transcribe(sound(32)); }),
                testing::EndsWith("Paraformer CifAlphas returned NaN for 32 of 32 frames"));
}

TEST(ParaformerTest, EstimatesTokenTimes) {
    const std::vector<float> alphas(16, 0.25f);                    // four tokens in 16 frames
    const std::vector<float> silence(alphas.size() * frameLength); // 0.96 s
    std::vector<float> loudInTheMiddle = silence;                  // from 0.3 s to 0.6 s
    std::fill(loudInTheMiddle.begin() + 4800, loudInTheMiddle.begin() + 9600, 0.1f);
    const struct {
        std::vector<std::string> pieces;
        std::vector<float> audio;
        std::vector<TimestampedSegment> expected;
    } cases[] = {
        // The end counts as a fifth token, so each gets about a fifth of the 0.96 s. Only 0.18 s are left for
        // "d", which is expected at 0.78 s, but follows "c" without a gap.
        {{"a", "b", "c", "d"}, silence, {{0, 0.2, "a"}, {0.2, 0.4, "b"}, {0.4, 0.6, "c"}, {0.6, 0.78, "d"}}},
        // The first token gets the loud part, and the others follow it.
        {{"a", "b", "c", "d"},
         loudInTheMiddle,
         {{0.29, 0.6, "a"}, {0.6, 0.8, "b"}, {0.8, 0.96, "c"}, {0.96, 0.96, "d"}}},
        // "@@" joins a piece to the next one.
        {{"▁a@@", "▁b@@", "c", "d@@"}, silence, {{0, 0.6, "abc"}, {0.6, 0.78, "d"}}},
        {{}, loudInTheMiddle, {}},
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
    ScriptedParaformer paraformer{.tokens = {a, b, c, d}};
    const auto segments = paraformer.manager().transcribeWithTimestamps(sound(16));
    ASSERT_EQ(segments.size(), 3u);
    EXPECT_EQ(segments[1].text, "bc") << "joined from \"b@@\" and \"▁c\"";
}

class ParaformerModelsTest : public HubTest {};

TEST_F(ParaformerModelsTest, DownloadsDamagedFilesAgain) {
    const test::ScopedEnvironment data("XDG_DATA_HOME", root.path().string());
    std::map<std::string, std::string> files{{"vocab.json", "7"}}; // valid JSON, but no vocabulary
    for (const char* name :
         {"Preprocessor", "Encoder", "Encoder_int8", "CifAlphas", "Decoder", "Decoder_int8"})
        files["Paraformer" + std::string(name) + ".mlmodelc/model.mil"] =
            "program(1.3)\n[buildInfo = dict<string, string>({})]\n{\n"
            "func main<ios17>(tensor<fp32, [1]> x) {\n"
            "tensor<fp32, [1]> y = relu(x = x)[name = string(\"y\")];\n} -> (y);\n}\n";
    server.add("VantorInference/paraformer-large-zh-coreml", files);
    const platform::Path folder = ParaformerModels::download(ParaformerPrecision::int8);
    EXPECT_EQ(folder, root / "VantorAudio/Models/paraformer-large-zh");
    platform::files::remove(folder / "ParaformerDecoder.mlmodelc"); // int8 has its own
    EXPECT_TRUE(ParaformerModels::modelsExist(folder, ParaformerPrecision::int8));
    EXPECT_FALSE(ParaformerModels::modelsExist(folder, ParaformerPrecision::fp16));
    EXPECT_THAT(test::failure<ASRError>([&] { ParaformerModels::load(folder, ParaformerPrecision::int8); }),
                testing::EndsWith("Failed to parse vocab.json (expected array or dict)"));
    files["vocab.json"] = R"(["a", "b", "c"])";
    const std::string newCommit(40, 'b');
    server.add("VantorInference/paraformer-large-zh-coreml", files, newCommit);
    EXPECT_EQ(ParaformerModels::downloadAndLoad(ParaformerPrecision::int8).vocabulary.at(2), "c");
}
