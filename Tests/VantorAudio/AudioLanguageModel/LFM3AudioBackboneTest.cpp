#include "VantorAudio/AudioLanguageModel/LFM3AudioCoreMLBackbone.h"

#include "Tests/Support/Failure.h"
#include "Tests/VantorAudio/ScriptedModel.h"
#include "VantorAudio/AudioLanguageModel/LFM3AudioError.h"

#include <gmock/gmock.h>

#include <cmath>
#include <limits>

using namespace vantor;
using platform::Float16;
using platform::MLModel;
using platform::MLMultiArray;
using scripted::features;
using scripted::float16;
using scripted::int32;
using testing::ElementsAre;
using testing::FloatNear;
using Ids = std::vector<std::int32_t>;

namespace {

/// The sizes of the tests' decoder. It reads rows, each of which stands for a token or 80 ms of sound. A row
/// has 3 values, of which only the first one is used.
constexpr int rowSize = 3, headDim = 4, cacheLength = 80, tokenCount = 50;
/// In the second stage, a row sees only itself and the 4 rows before it. The mask of a call covers the rows
/// that it reads and the 7 rows before them, and hides those that are too old.
constexpr int visibleRows = 5, earlierRows = 7;
/// The stages learn a row's position from its rotation, which is one radian after this many rows.
constexpr int rowsPerRadian = 100, rowsPerRadianInSecondStage = 50;
constexpr float divisor = 97; ///< the stages' outputs are remainders of a division by this number

/// Returns what a visible row adds to a row's output. The formula is arbitrary, but if the decoder shows the
/// stages a wrong row or position, the outputs are different.
float contribution(float value, float distance) { return (value + 1) * (distance + 1); }

/// A stage of the decoder. Computes each row's output from the row's position and the contributions of all
/// rows that are visible to it. The inputs and outputs are named like those of the real network.
MLModel stage(int rows, int usableSlots, bool isSecond) {
    // The mask has a column per cache slot that it covers. Only the first stage can see all earlier rows.
    const int columns = isSecond ? earlierRows + rows : usableSlots;
    const char *const cosName = isSecond ? "cos_s" : "cos_g", *const sinName = isSecond ? "sin_s" : "sin_g",
                      *const maskName = isSecond ? "mask_s" : "mask_g";
    return {scripted::description({{"x", {{1, rows, rowSize}, float16}},
                                   {cosName, {{rows, headDim}, float16}},
                                   {sinName, {{rows, headDim}, float16}},
                                   {maskName, {{1, 1, rows, columns}, float16}},
                                   {"write_pos", {{1}, int32}},
                                   {"onehot", {{cacheLength}, float16}}},
                                  {{"h", {{1, rows, rowSize}, float16}}},
                                  {{"cache", {{cacheLength, 2}, float16}}}),
            [=](const platform::MLFeatureProvider& input, const platform::MLState* state, const auto&) {
                const auto valuesOf = [&](const char* name) { return input.multiArray(name)->toFloats(); };
                const auto x = valuesOf("x"), cosines = valuesOf(cosName), sines = valuesOf(sinName),
                           mask = valuesOf(maskName), onehot = valuesOf("onehot");
                const int firstSlot = input.multiArray("write_pos")->toInts()[0];
                const int maskStart = isSecond ? firstSlot - earlierRows : 0; // the slot of its first column
                for (int slot = 0; slot < cacheLength; ++slot)
                    EXPECT_EQ(onehot[std::size_t(slot)], slot == firstSlot);
                // The cache has a slot for each row, which holds the row's value and position.
                float* const cache = state->multiArray("cache").data<float>();
                const auto valueIn = [&](int slot) -> float& { return cache[2 * slot]; };
                const auto positionIn = [&](int slot) -> float& { return cache[2 * slot + 1]; };
                for (int row = 0; row < rows; ++row) {
                    const float *const cosine = &cosines[std::size_t(row * headDim)],
                                       *const sine = &sines[std::size_t(row * headDim)];
                    // The values 1 and 3 rotate as a pair, by an angle that tells the row's position. (0 and
                    // 2 rotate faster.)
                    EXPECT_EQ(cosine[1], cosine[3]);
                    const float radians = std::atan2(sine[1], cosine[1]);
                    const int perRadian = isSecond ? rowsPerRadianInSecondStage : rowsPerRadian;
                    positionIn(firstSlot + row) = std::round(radians * float(perRadian));
                    valueIn(firstSlot + row) = x[std::size_t(row * rowSize)];
                }
                const MLMultiArray h({1, rows, rowSize}, float16);
                for (int row = 0; row < rows; ++row) {
                    const float position = positionIn(firstSlot + row);
                    float sum = position;
                    for (int column = 0; column < columns; ++column) {
                        const float visibility = mask[std::size_t(row * columns + column)];
                        EXPECT_TRUE(visibility == 0 || visibility == -30000);
                        if (visibility != 0) continue; // only 0 means visible
                        const int slot = maskStart + column;
                        sum += contribution(valueIn(slot), position - positionIn(slot));
                    }
                    h.data<Float16>()[row * rowSize] = Float16(std::fmod(sum, divisor));
                }
                return features({{"h", h}});
            }};
}

/// Computes what a stage of the decoder must return for rows with these values. A row's output depends on
/// `visibleCount` rows: itself and those just before it.
std::vector<float> outputsOf(const std::vector<float>& values, int visibleCount) {
    std::vector<float> outputs;
    for (int row = 0; row < int(values.size()); ++row) {
        float sum = float(row);
        for (int seen = std::max(0, row - visibleCount + 1); seen <= row; ++seen)
            sum += contribution(values[std::size_t(seen)], float(row - seen));
        outputs.push_back(std::fmod(sum, divisor));
    }
    return outputs;
}

/// Computes which token the decoder must predict after these. In the first of its two stages, a row sees all
/// earlier rows.
int expectedToken(const Ids& tokens) {
    const std::vector<float> firstStage =
        outputsOf(std::vector<float>(tokens.begin(), tokens.end()), int(tokens.size()));
    return int(outputsOf(firstStage, visibleRows).back());
}

/// A head that proposes three tokens. Two are equally good: the one whose number is the decoder's output, and
/// token 100. The third one, the output plus 1, is worse.
MLModel head() {
    return {scripted::description({{"h", {{1, 1, rowSize}, float16}}, {"rp", {{1, 1, 200}, float16}}},
                                  {{"topk_v", {{1, 2, 2}, float16}}, {"topk_i", {{1, 2, 2}, int32}}}),
            [](const platform::MLFeatureProvider& input, const auto*, const auto&) {
                EXPECT_THAT(input.multiArray("rp")->toFloats(), testing::Each(0)) << "this input isn't used";
                const int output = int(input.multiArray("h")->toFloats()[0]);
                // There are two tokens from each half of the vocabulary, numbered within it: 0 is token 100.
                constexpr float impossible = -std::numeric_limits<float>::infinity();
                const MLMultiArray scores({1, 2, 2}, float16);
                scores.copyFrom(MLMultiArray::ofFloats({4}, {2, 1, /**/ 2, impossible}));
                return features(
                    {{"topk_v", scores},
                     {"topk_i", MLMultiArray::ofInts({1, 2, 2}, {output, output + 1, /**/ 0, 7})}});
            }};
}

class LFM3AudioBackboneTest : public testing::Test {
protected:
    LFM3AudioPackConfig config{
        .hiddenSize = rowSize,
        .vocabSize = 200,
        .headDim = headDim,
        .cacheLen = cacheLength,
        .fifoLen = earlierRows,
        .slidingWindow = visibleRows,
        // The second of two pairs rotates by 1 / √theta per row.
        .rope = {{"full", {.theta = rowsPerRadian * rowsPerRadian, .pairs = 2}},
                 {"sliding", {.theta = rowsPerRadianInSecondStage * rowsPerRadianInSecondStage, .pairs = 2}}},
        .stages = {{.package = "A"},
                   {.package = "B",
                    .functions = {{.name = "allSlots", .q = 1, .role = "decode"},
                                  {.name = "fewSlots", .q = 1, .span = 20, .role = "decode"},
                                  {.name = "p16", .q = 16, .role = "prefill"},
                                  {.name = "p8", .q = 8, .role = "prefill"}}}},
        .prefill = {.buckets = {8, 16, 8}, .padFirst = true}, // the second 8 changes nothing
        .topk = LFM3AudioPackConfig::TopK{.k = 2, .chunks = 2, .chunkSize = 100},
    };
    // The networks that read 16 rows at once (`q`) are loaded on first use, all others at the start.
    int loads = 0;       ///< how often a network was loaded on first use
    int loadsToFail = 0; ///< how many of the next loads fail

    LFM3AudioCoreMLBackbone backbone() {
        LFM3AudioStageModels models;
        for (const auto& plan : config.callPlans())
            for (const std::size_t index : {0, 1}) {
                const MLModel model = stage(/*rows=*/plan.q, plan.span, /*isSecond=*/index == 1);
                const auto load = [this, model] {
                    ++loads;
                    if (loadsToFail-- > 0) throw LFM3AudioError::modelNotFound("stage");
                    return model;
                };
                const std::string key = lfm3AudioStageKey(index, plan.calls[index]);
                if (plan.q == 16) // reads 16 rows at once, so it is loaded on first use
                    models.emplace(key, load);
                else
                    models.emplace(key, model);
            }
        // The row of token 7 is 7, 0, 0.
        const auto rows = std::make_shared<std::vector<Float16>>(tokenCount * rowSize);
        for (int id = 0; id < tokenCount; ++id) (*rows)[std::size_t(id * rowSize)] = Float16(float(id));
        return {config, {tokenCount, rowSize, {rows, rows->data()}}, models, head()};
    }
};

/// Lets the decoder read these tokens, and returns the next one that it predicts.
int predictedToken(LFM3AudioCoreMLBackbone& model, const Ids& ids, const Ids& suppressed = {}) {
    return model.feed(LFM3AudioRows::tokens(ids), lfm3AudioWant::NextToken{suppressed}).token;
}

Ids someTokens(int count) {
    Ids ids;
    for (int i = 0; i < count; ++i) ids.push_back((i * i + 3) % tokenCount);
    return ids;
}

constexpr std::int32_t placeholder = 99; ///< token that stands for 80 ms of sound

constexpr auto failure = test::failure<LFM3AudioError>;

TEST_F(LFM3AudioBackboneTest, ResultDoesNotDependOnTheSplitIntoCalls) {
    for (const bool padFirst : {true, false}) {
        config.prefill.padFirst = padFirst;
        auto model = backbone();
        for (const auto& tokensPerFeed : std::vector<std::vector<int>>{
                 {37}, {1, 1, 1}, {3, 37, 1}, {32, 9}, {16, 1, 16, 8, 30}, {5, 5, 5, 5, 5}}) {
            model.reset();
            Ids allTokens;
            for (const int count : tokensPerFeed) {
                const Ids ids = someTokens(count);
                allTokens.insert(allTokens.end(), ids.begin(), ids.end());
                EXPECT_EQ(predictedToken(model, ids), expectedToken(allTokens))
                    << allTokens.size() << " " << padFirst;
            }
        }
    }
}

TEST_F(LFM3AudioBackboneTest, SoundReplacesItsPlaceholderTokens) {
    auto model = backbone();
    const std::vector<Float16> sound{5, 0, 0, 6, 0, 0}; // the same rows as those of the tokens 5 and 6
    const auto outputAfter = [&](const LFM3AudioRows& rows) {
        model.reset();
        const LFM3AudioFeedResult result = model.feed(rows, lfm3AudioWant::HiddenRow{});
        EXPECT_EQ(result.token, -1) << "none was requested";
        EXPECT_EQ(result.hiddenRow.size(), std::size_t(rowSize));
        return float(result.hiddenRow.at(0));
    };
    const Ids textAndSound{1, placeholder, placeholder, 2}, textAndTokens{1, 5, 6, 2}, onlyTokens{5, 6};
    EXPECT_EQ(outputAfter(LFM3AudioRows::mixed(textAndSound, sound, placeholder)),
              outputAfter(LFM3AudioRows::tokens(textAndTokens)));
    EXPECT_EQ(outputAfter(LFM3AudioRows::embeddings(sound)), outputAfter(LFM3AudioRows::tokens(onlyTokens)));
}

TEST_F(LFM3AudioBackboneTest, RejectsInvalidRows) {
    auto model = backbone();
    const auto failureOf = [&](const LFM3AudioRows& rows) {
        model.reset();
        return failure([&] { model.feed(rows, lfm3AudioWant::HiddenRow{}); });
    };
    const Ids twoPlaceholders{placeholder, placeholder}, unknownToken{tokenCount};
    const std::vector<Float16> oneRow{5, 0, 0};
    const std::string failed = "LFM3-Audio processing failed: ";
    EXPECT_EQ(failureOf(LFM3AudioRows::mixed(twoPlaceholders, oneRow, placeholder)),
              failed + "more placeholders than audio rows");
    EXPECT_EQ(failureOf(LFM3AudioRows::tokens(unknownToken)), failed + "token id 50 out of range");
    EXPECT_EQ(failureOf(LFM3AudioRows::tokens({})), failed + "empty feed");
}

TEST_F(LFM3AudioBackboneTest, ChoosesTheFirstBestAllowedToken) {
    auto model = backbone();
    const int best = expectedToken({0}), equallyGood = 100, worse = best + 1; // what `head` proposes
    const auto bestExcept = [&](const Ids& suppressed) {
        model.reset();
        return predictedToken(model, {0}, suppressed);
    };
    EXPECT_EQ(bestExcept({}), best);
    EXPECT_EQ(bestExcept({best}), equallyGood);
    EXPECT_EQ(bestExcept({best, equallyGood}), worse);
    const Ids all{best, worse, equallyGood};
    EXPECT_EQ(failure([&] { bestExcept(all); }), "LFM3-Audio processing failed: head returned no candidate");
}

TEST_F(LFM3AudioBackboneTest, LoadsOnFirstUseAndRetriesAfterAFailure) {
    auto model = backbone();
    EXPECT_EQ(loads, 0);
    loadsToFail = 1;
    const Ids ids = someTokens(16);
    EXPECT_THROW(predictedToken(model, ids), LFM3AudioError);
    model.prepare(16);
    EXPECT_EQ(loads, 1 + 2) << "the failed one, and both stages";
    EXPECT_EQ(predictedToken(model, ids), expectedToken(ids));
    model.reset();
    predictedToken(model, ids);
    EXPECT_EQ(loads, 1 + 2) << "the stages stay loaded";
}

TEST_F(LFM3AudioBackboneTest, ReportsAFullCache) {
    auto model = backbone();
    const auto readSixteen = [&] { predictedToken(model, someTokens(16)); };
    for (int used = 0; used < cacheLength; used += 16) readSixteen();
    EXPECT_EQ(failure(readSixteen), "LFM3-Audio context full: 96 positions needed, 80 available");
    model.reset();
    readSixteen(); // succeeds again
}

TEST_F(LFM3AudioBackboneTest, RejectsUnsuitableConfigurations) {
    auto& functions = config.stages.back().functions;
    std::erase_if(functions, [](const auto& function) { return function.role == "decode"; });
    EXPECT_EQ(failure([&] { backbone(); }), "Invalid LFM3-Audio model: pack has no decode function");
    config.headDim = 6;
    functions = {{.name = "allSlots", .q = /*rowsPerCall=*/1, .role = "decode"}};
    EXPECT_EQ(failure([&] { backbone(); }), "Invalid LFM3-Audio model: tensor cos_g has 4 values, 6 needed");
}

TEST(LFM3AudioPrefillTest, SplitsRowsIntoAvailableCallSizes) {
    using Call = LFM3AudioChunk; // first slot, rows, and how many of these are padding
    const auto plan = [](int rowCount, const std::vector<int>& callSizes, bool padFirst, int startSlot = 0) {
        return LFM3AudioPrefill::plan(rowCount, callSizes, padFirst, startSlot);
    };
    constexpr bool padFirst = true, noPadding = false;
    EXPECT_THAT(plan(37, {8, 16, 8}, padFirst), ElementsAre(Call{0, 8, 3}, Call{8, 16, 0}, Call{24, 16, 0}));
    EXPECT_THAT(plan(32, {16, 8}, padFirst), ElementsAre(Call{0, 16, 0}, Call{16, 16, 0}));
    EXPECT_THAT(plan(29, {16, 13}, padFirst, /*startSlot=*/5), ElementsAre(Call{5, 16, 0}, Call{21, 13, 0}));
    // Without padding, rows that don't fill a call are read one by one.
    EXPECT_THAT(plan(18, {16, 8}, noPadding), ElementsAre(Call{0, 16, 0}, Call{16, 1, 0}, Call{17, 1, 0}));
    EXPECT_TRUE(plan(5, {0}, padFirst).empty());
}

TEST(LFM3AudioRopeTest, RotatesByThePosition) {
    // The values 0 and 2 rotate as a pair: at position 2, by 2 radians. The values 1 and 3 don't rotate.
    Float16 cosines[4], sines[4];
    LFM3AudioRope(/*theta=*/10000, /*pairs=*/1, /*headDim=*/4)
        .write(/*firstPosition=*/2, /*rows=*/1, cosines, sines);
    const auto cosine = FloatNear(std::cos(2.0f), 0.001f), sine = FloatNear(std::sin(2.0f), 0.001f);
    EXPECT_THAT(std::vector<float>(cosines, cosines + 4), ElementsAre(cosine, 1, cosine, 1));
    EXPECT_THAT(std::vector<float>(sines, sines + 4), ElementsAre(sine, 0, sine, 0));
}

} // namespace
