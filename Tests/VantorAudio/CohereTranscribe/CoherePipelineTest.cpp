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
using testing::FieldsAre;
using testing::HasSubstr;
using Variant = CoherePipeline::DecoderVariant;

namespace {

constexpr CohereMelSpectrogram::Config frontEnd{.sampleRate = 16'000,
                                                .winLength = 400,
                                                .hopLength = 160,
                                                .nMels = 128,
                                                .fMin = 0,
                                                .fMax = 8000,
                                                .preemph = 0.97f,
                                                .magPower = 2,
                                                .logZeroGuard = 0x1p-24f,
                                                .cmvnEpsilon = 1e-5f};
constexpr std::size_t oneSecond = 16'000; ///< in samples

// What the scripted decoder may return: tokens, or scores that are NaN.
constexpr int padding = 2, endOfText = 3, hello = 5, there = 6, okWord = 7, tag = 8, nanScores = -1;
constexpr int byteC3 = 9, byteA9 = 10; ///< together, they are the letter "é"

constexpr int maxFrames = 438;           ///< of the encoder's output: one per 80 ms of 35 s
constexpr std::int64_t cacheSlots = 448; ///< one per token, including the prompt's
/// The decoder takes one token of the prompt per step. The step with the last one already yields text.
constexpr int promptLength = 10, stepsBeforeText = promptLength - 1;

constexpr auto failure = test::failure<CohereAsrError>;

std::vector<float> noise(std::size_t count) {
    std::vector<float> samples(count);
    std::uint32_t state = 1;
    for (float& sample : samples) sample = float(state = state * 1664525 + 1013904223) / 4.3e9f - 0.5f;
    return samples;
}

/// Simulates Cohere's networks.
class ScriptedCohere {
public:
    std::vector<std::vector<int>> answers = {}; ///< the decoder's tokens, one list per window
    Variant variant = Variant::v3;
    struct Window {
        int inputFrames, outputFrames; ///< of the encoder, without padding
    };
    std::vector<Window> windows = {};
    int steps = 0;

    CoherePipeline::LoadedModels models() {
        using scripted::float16;
        using scripted::int32;
        scripted::Ports ports{
            {"input_id", {{1, 1}, int32}},
            {"position_id", {{1, 1}, int32}},
            {"encoder_hidden_states", {{1, maxFrames, 2}}},
            {"cross_attention_mask", {{1, 1, 1, maxFrames}, float16}},
            {"attention_mask", {{1, 1, 1, variant == Variant::v1 ? -1 : cacheSlots}, float16}}};
        for (int layer = 0; layer < 8; ++layer)
            for (const char* kind : {"k", "v"})
                ports[fmt::format("{}_cache_{}", kind, layer)] = {{1, 8, cacheSlots, 128}, float16};
        return {scripted::model({{"input_features", {{1, 128, 3500}}}, {"feature_length", {{1}, int32}}},
                                [this](const scripted::Given& input) -> scripted::Answer {
                                    windows.push_back({.inputFrames = int(input.at("feature_length")[0])});
                                    return {{"hidden_states", Array({1, maxFrames, 2}, scripted::float32)}};
                                }),
                scripted::model(ports, [this](const scripted::Given& input) { return decode(input); }),
                {{hello, "▁hello"},
                 {there, "▁there"},
                 {okWord, "▁ok"},
                 {tag, "<|x|>"},
                 {byteC3, "<0xC3>"},
                 {byteA9, "<0xA9>"}},
                variant,
                cacheSlots,
                float16};
    }

private:
    scripted::Answer decode(const scripted::Given& input) {
        const int step = int(input.at("position_id")[0]), token = int(input.at("input_id")[0]);
        ++steps;
        const std::vector<float> tokenMask = input.at("attention_mask").toFloats(),
                                 frameMask = input.at("cross_attention_mask").toFloats();
        constexpr int visible = 0, hidden = -10'000;
        EXPECT_EQ(std::ranges::count(tokenMask, visible), step + 1);
        EXPECT_EQ(std::ranges::count(tokenMask, hidden), std::ssize(tokenMask) - step - 1);
        windows.back().outputFrames = int(std::ranges::count(frameMask, visible));
        const auto prompt = CohereAsrConfig::promptSequence(CohereAsrConfig::Language::german);
        EXPECT_TRUE(std::size_t(step) >= prompt.size() || token == prompt[std::size_t(step)]);

        const std::vector<int>& answer = answers.at(windows.size() - 1);
        const auto tokenCount = std::size_t(std::max(step - stepsBeforeText, 0));
        const int next = tokenCount < answer.size() ? answer[tokenCount] : endOfText;
        const Array logits({1, 1, 20}, scripted::float16);
        if (next == nanScores)
            logits.set(0, NAN); // a single one spoils all scores
        else
            logits.set(next, 4);
        logits.set(okWord, 1); // the second best
        scripted::Answer output{{"logits", logits}};
        for (const auto& [name, array] : input)
            if (name.find("_cache_") != name.npos) {
                EXPECT_EQ(array[0], step) << name; // as returned by the previous step
                array.set(0, step + 1);
                output.emplace(name + "_out", array);
            }
        return output;
    }
};

const CoherePipeline pipeline{CohereMelSpectrogram(frontEnd)};
const CoherePipeline::Options germanOptions{.language = CohereAsrConfig::Language::german};
/// What `ScriptedCohere::windows` contains for 35 s and 5 s. Frames last 10 ms, and 80 ms after the encoder.
const auto wholeWindow = FieldsAre(3500, maxFrames), fiveSeconds = FieldsAre(500, 63);

} // namespace

TEST(CoherePipelineTest, TheFrontEndNormalisesEachBand) {
    const CohereMelSpectrogram mel(frontEnd);
    const auto spectrogram = mel.compute(noise(5 * oneSecond));
    constexpr int frames = 500;
    EXPECT_EQ(spectrogram.validFrames, frames);
    EXPECT_EQ(spectrogram.mel.columns(), frames + 1u) << "one frame of padding";
    for (const std::size_t band : {0, 60, 127}) {
        double sum = 0, squares = 0;
        for (const float value : spectrogram.mel.row(band)) {
            sum += double(value);
            squares += double(value) * double(value);
        }
        EXPECT_NEAR(sum / frames, 0, 1e-4) << "mean";
        EXPECT_NEAR(squares / (frames - 1), 1, 1e-3) << "variance";
        EXPECT_EQ(spectrogram.mel(band, frames), 0) << "padding";
    }
    const auto padded = CohereMelSpectrogram::padOrTruncate(spectrogram, 3500);
    EXPECT_EQ(padded.validFrames, frames);
    EXPECT_EQ(padded.mel(127, frames - 1), spectrogram.mel(127, frames - 1));
    EXPECT_EQ(padded.mel.columns(), 3500u);
    EXPECT_EQ(CohereMelSpectrogram::padOrTruncate(spectrogram, 7).validFrames, 7);

    const auto silentFrame = mel.compute(std::vector<float>(160)); // too short to be normalised
    EXPECT_NEAR(silentFrame.mel(3, 0), std::log(frontEnd.logZeroGuard), 1e-4);
    EXPECT_EQ(silentFrame.mel(3, 1), 0) << "padding";
    EXPECT_EQ(mel.compute({}).mel.columns(), 1u) << "only padding";
}

TEST(CoherePipelineTest, StopsAtTheEndOrTheLimit) {
    const std::optional<std::int64_t> noLimit;
    const std::vector<int> tooLong(cacheSlots, hello),
        shortAnswer{hello, byteC3, byteA9, tag, okWord, padding};
    constexpr int fullCache = cacheSlots - stepsBeforeText;
    const struct {
        std::optional<std::int64_t> limit;
        std::vector<int> answer;
        int tokens, cappedWindows; ///< "capped" if the limit or the full cache ended the text
    } cases[] = {{noLimit, tooLong, fullCache, 1},
                 {9999, tooLong, fullCache, 1},
                 {5, tooLong, 5, 1},
                 {0, tooLong, 0, 1},
                 {-3, tooLong, 0, 1},
                 {noLimit, shortAnswer, 6, 0},
                 {noLimit, {}, 0, 0}};
    for (const Variant variant : {Variant::v3, Variant::v1})
        for (const auto& [limit, answer, tokens, cappedWindows] : cases) {
            ScriptedCohere cohere{.answers = {answer}, .variant = variant};
            CoherePipeline::Options options = germanOptions;
            options.maxNewTokens = limit;
            const auto result = pipeline.transcribe(noise(5 * oneSecond), cohere.models(), options);
            const int stepsForTheEnd = cappedWindows ? 0 : 1;
            EXPECT_EQ(cohere.steps, stepsBeforeText + tokens + stepsForTheEnd);
            EXPECT_EQ(std::ssize(result.tokenIds), tokens);
            EXPECT_EQ(result.cappedWindows, cappedWindows);
            EXPECT_THAT(cohere.windows, ElementsAre(fiveSeconds));
            if (answer == shortAnswer) {
                EXPECT_EQ(result.text, "helloé ok");
            }
        }
}

TEST(CoherePipelineTest, ReportsUnusableInputAndOutput) {
    ScriptedCohere cohere;
    const std::size_t tooFewSamples = frontEnd.hopLength - 1;
    EXPECT_EQ(failure([&] { pipeline.transcribe(noise(tooFewSamples), cohere.models(), germanOptions); }),
              "Invalid input: Audio too short to extract mel features");
    cohere.answers = {{nanScores}};
    EXPECT_THAT(failure([&] { pipeline.transcribe(noise(5 * oneSecond), cohere.models(), germanOptions); }),
                testing::EndsWith("Cohere decoder returned NaN for 1 of 1 tokens"));
    const std::vector<int> incompleteCharacter{hello, byteC3};
    EXPECT_EQ(CoherePipeline::convertTokensToText(incompleteCharacter, cohere.models().vocabulary),
              "hello\uFFFD");
}

TEST(CoherePipelineTest, PreventsLoops) {
    ScriptedCohere cohere{.answers = {{hello, there, hello, there, hello, there}}};
    CoherePipeline::Options options = germanOptions;
    options.noRepeatNgram = 2;
    options.maxNewTokens = 6;
    // `decode` scores `okWord` higher than the rest, which all score the same. So 0, the first one, is next.
    constexpr int secondBest = okWord, thirdBest = 0;
    EXPECT_THAT(pipeline.transcribe(noise(5 * oneSecond), cohere.models(), options).tokenIds,
                ElementsAre(hello, there, hello, secondBest, hello, thirdBest))
        << "`hello` is followed by another token each time";
}

TEST(CoherePipelineTest, RepeatedTokensScoreLower) {
    std::vector<float> scores{4, -4, 1};
    const std::vector<int> earlierTokens{0, 0, 1, 7, -1}; // 7 and -1 have no score
    CoherePipeline::applyRepetitionPenalty(scores, earlierTokens, /*penalty=*/2);
    EXPECT_THAT(scores, ElementsAre(4 / 2, -4 * 2, 1));
}

TEST(CoherePipelineTest, NoSequenceOfNTokensIsRepeated) {
    const struct {
        std::vector<int> history;
        std::int64_t n;
        std::vector<int> ruledOut;
    } cases[] = {
        {{5, 6, 7, 5, 6}, 3, {7}}, {{1, 2}, 1, {1, 2}}, {{4}, 3, {}}, {{5, 6, 5}, 2, {6}}, {{5}, 0, {}}};
    for (const auto& [history, n, ruledOut] : cases) {
        std::vector<float> scores(8);
        CoherePipeline::applyNoRepeatNgram(scores, history, n);
        std::vector<int> lowered;
        for (int id = 0; id < 8; ++id)
            if (scores[std::size_t(id)] < 0) lowered.push_back(id);
        EXPECT_EQ(lowered, ruledOut);
    }
}

TEST(CoherePipelineTest, ProcessesLongSoundInWindows) {
    ScriptedCohere cohere{.answers = {{11, 12, 13, 14, 15}, {12, 13, 14, 15, 16}}};
    const std::vector<float> sound = noise(35 * oneSecond + 1); // one sample too long for one window
    const auto result = pipeline.transcribeLong(sound, cohere.models(), germanOptions);
    EXPECT_THAT(result.tokenIds, ElementsAre(11, 12, 13, 14, 15, 16));
    EXPECT_THAT(cohere.windows, ElementsAre(wholeWindow, fiveSeconds)) << "the windows overlap by 5 s";
}

TEST(CoherePipelineTest, JoinsWindowsWhereTheyHaveTheSameTokens) {
    constexpr std::size_t maxOverlap = 10;
    constexpr int minMatch = 4;
    const struct {
        std::vector<int> prefix, suffix, expected;
    } cases[] = {
        // Both have 1, 2, 3 and 4. What `prefix` has after them and `suffix` before them is dropped.
        {{0, 1, 2, 3, 4, 8}, {9, 1, 2, 3, 4, 5}, {0, 1, 2, 3, 4, 5}},
        // Of two common runs with the same length, the last in `prefix` counts.
        {{1, 2, 3, 4, 0, 5, 6, 7, 8},
         {5, 6, 7, 8, 1, 2, 3, 4, 9},
         {1, 2, 3, 4, 0, 5, 6, 7, 8, 1, 2, 3, 4, 9}},
        {{1, 2, 3}, {1, 2, 3}, {1, 2, 3, 1, 2, 3}}, // too few common tokens
        {{}, {1}, {1}},
        // Joining these at 1, 2, 3 and 4 would drop six tokens after them and skip five of `suffix`, together
        // more than `maxOverlap`.
        {{1, 2, 3, 4, 0, 0, 0, 0, 0, 0}, {9, 1, 2, 3, 4}, {1, 2, 3, 4, 0, 0, 0, 0, 0, 0, 9, 1, 2, 3, 4}},
    };
    for (const auto& [prefix, suffix, expected] : cases)
        EXPECT_EQ(CoherePipeline::mergeTokenStreams(prefix, suffix, maxOverlap, minMatch), expected);
}

TEST(CoherePipelineTest, ReadsTheCacheLengthFromTheDecoder) {
    using Constraint = platform::MLMultiArrayConstraint;
    constexpr std::int64_t noMask = 0;
    const auto probe = [](const Constraint& cache, Variant variant, std::int64_t maskLength) {
        scripted::Ports inputs{{"k_cache_0", {}}};
        if (maskLength != noMask) inputs["attention_mask"] = {{1, 1, 1, maskLength}};
        platform::MLModelDescription description = scripted::description(inputs);
        description.inputDescriptionsByName["k_cache_0"].multiArrayConstraint = cache;
        return CoherePipeline::probeCacheLength({description, {}}, variant, "d");
    };
    // A decoder declares one shape, a range of sizes, or a list of shapes. The third size is the length.
    const Constraint fixed{{1, 8, 108, 128}};
    Constraint range = fixed, listed = fixed;
    range.sizeRanges = {{1, 1}, {8, 8}, {1, 448}, {128, 128}};
    listed.enumeratedShapes = {{1, 8, 256, 128}, {1, 8, 1024, 128}};
    EXPECT_EQ(probe(fixed, Variant::v1, noMask), 108);
    EXPECT_EQ(probe(range, Variant::v3, 448), 448);
    EXPECT_EQ(probe(listed, Variant::v2, 1024), 1024);
    // Only v1 works without a mask. For the others, a missing mask is reported like one of the wrong length.
    EXPECT_EQ(
        failure([&] { probe(fixed, Variant::v3, noMask); }),
        "Decoding failed: Decoder at d: static attention_mask length does not match the 108-slot KV cache "
        "(variant v3).");
    EXPECT_EQ(failure([&] {
                  probe({{1, 8, 1024}}, Variant::v1, noMask);
              }),
              "Decoding failed: Decoder at d is not cache-external (missing rank-4 k_cache_0).");
    EXPECT_EQ(failure([&] {
                  probe({{1, 8, 0, 128}}, Variant::v1, noMask);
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
