#include "VantorAudio/CohereTranscribe/CoherePipeline.h"
#include "Platform/System/Files.h"
#include "Tests/Support/Failure.h"
#include "Tests/VantorAudio/ScriptedModel.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <cmath>

using namespace vantor;
using scripted::Array;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pair;
using Variant = CoherePipeline::DecoderVariant;

namespace {

constexpr CohereMelSpectrogram::Config frontEnd{16000, 400, 160, 128, 0, 8000, 0.97f, 2, 0x1p-24f, 1e-5f};

constexpr auto failure = test::failure<CohereAsrError>;

std::vector<float> noise(std::size_t count) {
    std::vector<float> samples(count);
    std::uint32_t state = 1;
    for (float& sample : samples) sample = float(state = state * 1664525 + 1013904223) / 4.3e9f - 0.5f;
    return samples;
}

/// Simulates Cohere's networks. The decoder returns the tokens of `answers`, one list per window. After the
/// last list it repeats the same two tokens forever. -1 stands for scores that are NaN.
class ScriptedCohere {
public:
    std::vector<std::vector<int>> answers;
    std::int64_t slots = 448;
    Variant variant = Variant::v3;
    std::vector<std::pair<int, int>> windows = {}; ///< valid mel frames and encoder frames
    int steps = 0;

    CoherePipeline::LoadedModels models() {
        using scripted::float16;
        using scripted::int32;
        scripted::Ports ports{{"input_id", {{1, 1}, int32}},
                              {"position_id", {{1, 1}, int32}},
                              {"encoder_hidden_states", {{1, 438, 2}}},
                              {"cross_attention_mask", {{1, 1, 1, 438}, float16}},
                              {"attention_mask", {{1, 1, 1, variant == Variant::v1 ? -1 : slots}, float16}}};
        for (int layer = 0; layer < 8; ++layer)
            for (const char* kind : {"k", "v"})
                ports[fmt::format("{}_cache_{}", kind, layer)] = {{1, 8, slots, 128}, float16};
        return {scripted::model({{"input_features", {{1, 128, 3500}}}, {"feature_length", {{1}, int32}}},
                                [this](const scripted::Given& input) -> scripted::Answer {
                                    windows.emplace_back(int(input.at("feature_length")[0]), 0);
                                    return {{"hidden_states", Array({1, 438, 2}, scripted::float32)}};
                                }),
                scripted::model(ports, [this](const scripted::Given& input) { return decode(input); }),
                {{5, "▁caf"}, {6, "<0xC3>"}, {7, "<0xA9>"}, {8, "▁ok"}, {9, "<|x|>"}},
                variant,
                slots,
                float16};
    }

private:
    scripted::Answer decode(const scripted::Given& input) {
        const int step = int(input.at("position_id")[0]), token = int(input.at("input_id")[0]);
        ++steps;
        const std::vector<float> mask = input.at("attention_mask").toFloats(),
                                 cross = input.at("cross_attention_mask").toFloats();
        EXPECT_EQ(std::ranges::count(mask, 0), step + 1);
        EXPECT_EQ(std::ranges::count(mask, -10'000), std::ssize(mask) - step - 1);
        windows.back().second = int(std::ranges::count(cross, 0));
        const auto prompt = CohereAsrConfig::promptSequence(CohereAsrConfig::Language::polish);
        EXPECT_TRUE(step >= 10 || token == prompt[std::size_t(step)]);

        const std::size_t tokenCount = std::size_t(std::max(step - 9, 0)), window = windows.size() - 1;
        int next = tokenCount % 2 ? 6 : 5;
        if (window < answers.size())
            next = tokenCount < answers[window].size() ? answers[window][tokenCount] : 3;
        const Array logits({1, 1, 20}, scripted::float16);
        logits.set(std::max(next, 0), next < 0 ? NAN : 4);
        logits.set(8, 1);
        scripted::Answer answer{{"logits", logits}};
        for (const auto& [name, array] : input)
            if (name.find("_cache_") != name.npos) {
                EXPECT_EQ(array[0], step) << name; // as returned by the previous step
                array.set(0, step + 1);
                answer.emplace(name + "_out", array);
            }
        return answer;
    }
};

const CoherePipeline pipeline{CohereMelSpectrogram(frontEnd)};
const CoherePipeline::Options polish{.language = CohereAsrConfig::Language::polish};

} // namespace

TEST(CoherePipelineTest, TheFrontEndNormalisesEachBand) {
    const CohereMelSpectrogram mel(frontEnd);
    const auto heard = mel.compute(noise(80'000));
    EXPECT_EQ(heard.validFrames, 500);
    EXPECT_EQ(heard.mel.columns(), 501u);
    for (const std::size_t band : {0, 60, 127}) {
        double sum = 0, squares = 0;
        for (const float value : heard.mel.row(band)) {
            sum += double(value);
            squares += double(value) * double(value);
        }
        EXPECT_NEAR(sum / 500, 0, 1e-4);
        EXPECT_NEAR(squares / 499, 1, 1e-3);
        EXPECT_EQ(heard.mel(band, 500), 0);
    }
    const auto padded = CohereMelSpectrogram::padOrTruncate(heard, 3500);
    EXPECT_EQ(padded.validFrames, 500);
    EXPECT_EQ(padded.mel(127, 499), heard.mel(127, 499));
    EXPECT_EQ(padded.mel.columns(), 3500u);
    EXPECT_EQ(CohereMelSpectrogram::padOrTruncate(heard, 7).validFrames, 7);

    const auto one = mel.compute(std::vector<float>(160)); // too short to be normalised
    EXPECT_NEAR(one.mel(3, 0), std::log(0x1p-24), 1e-4);
    EXPECT_EQ(one.mel(3, 1), 0);
    EXPECT_EQ(mel.compute({}).mel.columns(), 1u);
}

TEST(CoherePipelineTest, StopsAtTheEndOrTheLimit) {
    const struct {
        std::optional<std::int64_t> limit;
        std::vector<std::vector<int>> answers;
        int steps;
        std::size_t tokens;
        int capped;
    } cases[] = {
        {{}, {}, 448, 439, 1}, {5, {}, 14, 5, 1},       {0, {}, 9, 0, 1},
        {-3, {}, 9, 0, 1},     {9999, {}, 448, 439, 1}, {{}, {{5, 6, 7, 9, 8, 2}}, 16, 6, 0},
        {{}, {{}}, 10, 0, 0},
    };
    for (const Variant variant : {Variant::v3, Variant::v1})
        for (const auto& [limit, answers, steps, tokens, capped] : cases) {
            ScriptedCohere cohere{.answers = answers, .variant = variant};
            CoherePipeline::Options options = polish;
            options.maxNewTokens = limit;
            const auto result = pipeline.transcribe(noise(80'000), cohere.models(), options);
            EXPECT_EQ(cohere.steps, steps);
            EXPECT_EQ(result.tokenIds.size(), tokens);
            EXPECT_EQ(result.cappedWindows, capped);
            EXPECT_THAT(cohere.windows, ElementsAre(Pair(500, 63)));
            if (tokens == 6) {
                EXPECT_EQ(result.text, "café ok");
            }
        }
    ScriptedCohere cohere;
    EXPECT_EQ(failure([&] { pipeline.transcribe(noise(159), cohere.models(), polish); }),
              "Invalid input: Audio too short to extract mel features");
    cohere.answers = {{-1}};
    EXPECT_THAT(failure([&] { pipeline.transcribe(noise(80'000), cohere.models(), polish); }),
                testing::EndsWith("Cohere decoder returned no numbers for 1 of 1 tokens"));
    EXPECT_EQ(CoherePipeline::convertTokensToText(std::vector<int>{5, 6}, cohere.models().vocabulary),
              "caf\uFFFD");
}

TEST(CoherePipelineTest, PreventsLoops) {
    ScriptedCohere cohere; // 5, 6, 5, 6, ...
    CoherePipeline::Options options = polish;
    options.noRepeatNgram = 2;
    options.maxNewTokens = 6;
    EXPECT_THAT(pipeline.transcribe(noise(80'000), cohere.models(), options).tokenIds,
                ElementsAre(5, 6, 5, 8, 5, 0))
        << "5 6 is said once";

    std::vector<float> scores{4, -4, 1};
    CoherePipeline::applyRepetitionPenalty(scores, std::vector<int>{0, 0, 1, 7, -1}, 2);
    EXPECT_THAT(scores, ElementsAre(2, -8, 1));
    const struct {
        std::vector<int> history;
        std::int64_t n;
        std::vector<int> banned;
    } cases[] = {
        {{5, 6, 7, 5, 6}, 3, {7}}, {{1, 2}, 1, {1, 2}}, {{4}, 3, {}}, {{5, 6, 5}, 2, {6}}, {{5}, 0, {}}};
    for (const auto& [history, n, banned] : cases) {
        std::vector<float> all(8);
        CoherePipeline::applyNoRepeatNgram(all, history, n);
        std::vector<int> found;
        for (int id = 0; id < 8; ++id)
            if (all[std::size_t(id)] < 0) found.push_back(id);
        EXPECT_EQ(found, banned);
    }
}

TEST(CoherePipelineTest, ProcessesLongSoundInWindows) {
    ScriptedCohere cohere{.answers = {{11, 12, 13, 14, 15}, {12, 13, 14, 15, 16}}};
    const auto result = pipeline.transcribeLong(noise(560'001), cohere.models(), polish);
    EXPECT_THAT(result.tokenIds, ElementsAre(11, 12, 13, 14, 15, 16));
    EXPECT_THAT(cohere.windows, ElementsAre(Pair(3500, 438), Pair(500, 63)));

    std::vector<int> far(48, 100), near(10, 101);
    for (int i = 0; i < 4; ++i) far[std::size_t(4 + i)] = near[std::size_t(6 + i)] = i;
    std::vector<int> both = far;
    both.insert(both.end(), near.begin(), near.end());
    const struct {
        std::vector<int> prefix, suffix, expected;
    } cases[] = {
        {{1, 2, 3, 4, 5, 9}, {7, 2, 3, 4, 5, 6}, {1, 2, 3, 4, 5, 6}},
        {{1, 2, 3, 4, 8, 5, 6, 7, 9},
         {5, 6, 7, 9, 1, 2, 3, 4, 0},
         {1, 2, 3, 4, 8, 5, 6, 7, 9, 1, 2, 3, 4, 0}},
        {{1, 2, 3}, {1, 2, 3}, {1, 2, 3, 1, 2, 3}},
        {{}, {1}, {1}},
        {far, near, both},
    };
    for (const auto& [prefix, suffix, expected] : cases)
        EXPECT_EQ(CoherePipeline::mergeTokenStreams(prefix, suffix, 48, 4), expected);
}

TEST(CoherePipelineTest, ReadsTheCacheLengthFromTheDecoder) {
    using Constraint = platform::MLMultiArrayConstraint;
    const auto probe = [](const Constraint& cache, Variant variant, std::int64_t mask) {
        scripted::Ports inputs{{"k_cache_0", {}}};
        if (mask) inputs["attention_mask"] = {{1, 1, 1, mask}};
        platform::MLModelDescription description = scripted::description(inputs);
        description.inputDescriptionsByName["k_cache_0"].multiArrayConstraint = cache;
        return CoherePipeline::probeCacheLength({description, {}}, variant, "d");
    };
    const Constraint fixed{{1, 8, 108, 128}};
    Constraint range = fixed, listed = fixed;
    range.sizeRanges = {{1, 1}, {8, 8}, {1, 448}, {128, 128}};
    listed.enumeratedShapes = {{1, 8, 256, 128}, {1, 8, 1024, 128}};
    EXPECT_EQ(probe(fixed, Variant::v1, 0), 108);
    EXPECT_EQ(probe(range, Variant::v3, 448), 448);
    EXPECT_EQ(probe(listed, Variant::v2, 1024), 1024);
    EXPECT_EQ(
        failure([&] { probe(fixed, Variant::v3, 0); }),
        "Decoding failed: Decoder at d: static attention_mask length does not match the 108-slot KV cache "
        "(variant v3).");
    EXPECT_EQ(failure([&] {
                  probe({{1, 8, 1024}}, Variant::v1, 0);
              }),
              "Decoding failed: Decoder at d is not cache-external (missing rank-4 k_cache_0).");
    EXPECT_EQ(failure([&] {
                  probe({{1, 8, 0, 128}}, Variant::v1, 0);
              }),
              "Decoding failed: Decoder at d declares an empty KV cache (k_cache_0 shape [1, 8, 0, 128]).");

    const platform::TemporaryFolder folder;
    platform::files::createFolder(folder / "cohere_decoder_cache_external_v3.mlmodelc");
    const auto load = [&](Variant variant) {
        CoherePipeline::loadModels(folder.path(), folder.path(), folder.path(), {.decoderVariant = variant});
    };
    EXPECT_THAT(failure([&] { load(Variant::v2); }),
                HasSubstr("cohere_decoder_cache_external_v2.mlmodelc (variant: v2)."));
    EXPECT_THROW(load(Variant::v3), platform::MLModelError); // there is no encoder
}
