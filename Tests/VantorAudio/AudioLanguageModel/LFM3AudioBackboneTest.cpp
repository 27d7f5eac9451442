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

constexpr int hidden = 3, headDim = 4, cacheLength = 80, fifo = 7, window = 5;
constexpr int mostAnswers = 97;
constexpr double fullTheta = 1e4, slidingTheta = 2500;

/// Stores its rows with their positions, and returns a number computed from its own position, all visible
/// rows and their distances. So any wrong slot, mask or position changes the answer.
MLModel stage(int q, int span, bool slides) {
    const int columns = slides ? fifo + q : span;
    const char *const cosName = slides ? "cos_s" : "cos_g", *const sinName = slides ? "sin_s" : "sin_g",
                      *const maskName = slides ? "mask_s" : "mask_g";
    return {scripted::description({{"x", {{1, q, hidden}, float16}},
                                   {cosName, {{q, headDim}, float16}},
                                   {sinName, {{q, headDim}, float16}},
                                   {maskName, {{1, 1, q, columns}, float16}},
                                   {"write_pos", {{1}, int32}},
                                   {"onehot", {{cacheLength}, float16}}},
                                  {{"h", {{1, q, hidden}, float16}}},
                                  {{"cache", {{cacheLength, 2}, float16}}}),
            [=](const platform::MLFeatureProvider& input, const platform::MLState* state, const auto&) {
                const auto valuesOf = [&](const char* name) { return input.multiArray(name)->toFloats(); };
                const auto x = valuesOf("x"), cosines = valuesOf(cosName), sines = valuesOf(sinName),
                           mask = valuesOf(maskName), onehot = valuesOf("onehot");
                const int first = input.multiArray("write_pos")->toInts()[0];
                float* const cache = state->multiArray("cache").data<float>();
                for (int i = 0; i < cacheLength; ++i) EXPECT_EQ(onehot[std::size_t(i)], i == first);
                for (int i = 0; i < q; ++i) {
                    const auto angle = std::size_t(i * headDim + 1); // the slower of two pairs
                    EXPECT_EQ(cosines[angle], cosines[angle + 2]);
                    const double step = 1 / std::sqrt(slides ? slidingTheta : fullTheta);
                    cache[(first + i) * 2] = x[std::size_t(i * hidden)];
                    cache[(first + i) * 2 + 1] =
                        float(std::round(std::atan2(sines[angle], cosines[angle]) / step));
                }
                const MLMultiArray h({1, q, hidden}, float16);
                for (int i = 0; i < q; ++i) {
                    float sum = cache[(first + i) * 2 + 1];
                    for (int column = 0; column < columns; ++column) {
                        const float hiding = mask[std::size_t(i * columns + column)];
                        EXPECT_TRUE(hiding == 0 || hiding == -30000);
                        if (hiding != 0) continue;
                        const float* const seen = cache + (slides ? first + column - fifo : column) * 2;
                        sum += (seen[0] + 1) * (cache[(first + i) * 2 + 1] - seen[1] + 1);
                    }
                    h.data<Float16>()[i * hidden] = Float16(std::fmod(sum, float(mostAnswers)));
                }
                return features({{"h", h}});
            }};
}

/// Computes the same answers from a plain list of rows.
std::vector<int> answers(const std::vector<int>& rows, int reach) {
    std::vector<int> result;
    for (int i = 0; i < int(rows.size()); ++i) {
        int sum = i;
        for (int j = std::max(0, i - reach + 1); j <= i; ++j) sum += (rows[std::size_t(j)] + 1) * (i - j + 1);
        result.push_back(sum % mostAnswers);
    }
    return result;
}

/// Returns candidates from two blocks of 100 tokens: the row's number and token 100 are equally likely, the
/// number after the row's is less so.
MLModel head() {
    return {
        scripted::description({{"h", {{1, 1, hidden}, float16}}, {"rp", {{1, 1, 200}, float16}}},
                              {{"topk_v", {{1, 2, 2}, float16}}, {"topk_i", {{1, 2, 2}, int32}}}),
        [](const platform::MLFeatureProvider& input, const auto*, const auto&) {
            EXPECT_THAT(input.multiArray("rp")->toFloats(), testing::Each(0));
            const int answer = int(input.multiArray("h")->toFloats()[0]);
            const MLMultiArray scores({1, 2, 2}, float16);
            scores.copyFrom(MLMultiArray::ofFloats({4}, {2, 1, 2, -std::numeric_limits<float>::infinity()}));
            return features({{"topk_v", scores},
                             {"topk_i", MLMultiArray::ofInts({1, 2, 2}, {answer, answer + 1, 0, 7})}});
        }};
}

class LFM3AudioBackboneTest : public testing::Test {
protected:
    LFM3AudioPackConfig config{
        .hiddenSize = hidden,
        .vocabSize = 200,
        .headDim = headDim,
        .cacheLen = cacheLength,
        .fifoLen = fifo,
        .slidingWindow = window,
        .rope = {{"full", {fullTheta, 2}}, {"sliding", {slidingTheta, 2}}},
        .stages = {{"A", {}},
                   {"B",
                    {{"far", 1, {}, "decode"},
                     {"near", 1, 20, "decode"},
                     {"p16", 16, {}, "prefill"},
                     {"p8", 8, {}, "prefill"}}}},
        .prefill = {{8, 16, 8}, true},
        .topk = LFM3AudioPackConfig::TopK{2, 2, 100},
    };
    int loads = 0, failingLoads = 0;

    LFM3AudioCoreMLBackbone backbone() {
        LFM3AudioStageModels models;
        for (const auto& plan : config.callPlans())
            for (const std::size_t index : {0, 1}) {
                const auto load = [this, plan, index] {
                    ++loads;
                    if (failingLoads-- > 0) throw LFM3AudioError::modelNotFound("now");
                    return stage(plan.q, plan.span, index == 1);
                };
                const std::string key = lfm3AudioStageKey(index, plan.calls[index]);
                if (plan.q == 16)
                    models.emplace(key, load);
                else
                    models.emplace(key, stage(plan.q, plan.span, index == 1));
            }
        // The row of token 7 is 7, 0, 0.
        const auto rows = std::make_shared<std::vector<Float16>>(50 * hidden);
        for (int id = 0; id < 50; ++id) (*rows)[std::size_t(id * hidden)] = Float16(float(id));
        return {config, {50, hidden, {rows, rows->data()}}, models, head()};
    }
};

Ids someTokens(int count) {
    Ids ids;
    for (int i = 0; i < count; ++i) ids.push_back((i * i + 3) % 50);
    return ids;
}

constexpr auto failure = test::failure<LFM3AudioError>;

TEST_F(LFM3AudioBackboneTest, ResultDoesNotDependOnTheSplitIntoCalls) {
    for (const bool padFirst : {true, false}) {
        config.prefill.padFirst = padFirst;
        auto model = backbone();
        for (const auto& feeds : std::vector<std::vector<int>>{
                 {37}, {1, 1, 1}, {3, 37, 1}, {32, 9}, {16, 1, 16, 8, 30}, {5, 5, 5, 5, 5}}) {
            model.reset();
            std::vector<int> all;
            for (const int count : feeds) {
                const Ids ids = someTokens(count);
                all.insert(all.end(), ids.begin(), ids.end());
                const int expected = answers(answers(all, int(all.size())), window).back();
                EXPECT_EQ(model.feed(LFM3AudioRows::tokens(ids), lfm3AudioWant::Token{}).token, expected)
                    << all.size() << " " << padFirst;
            }
        }
    }
}

TEST_F(LFM3AudioBackboneTest, SoundReplacesItsPlaceholderTokens) {
    auto model = backbone();
    const std::vector<Float16> sound{5, 0, 0, 6, 0, 0};
    const auto rowAfter = [&](const LFM3AudioRows& rows) {
        model.reset();
        const LFM3AudioFeedResult result = model.feed(rows, lfm3AudioWant::HiddenRow{});
        EXPECT_EQ(result.token, -1);
        EXPECT_EQ(result.hiddenRow.size(), std::size_t(hidden));
        return float(result.hiddenRow.at(0));
    };
    const Ids mixed{1, 99, 99, 2}, same{1, 5, 6, 2}, sounds{5, 6}, many{99, 99, 99}, unknown{50};
    EXPECT_EQ(rowAfter(LFM3AudioRows::mixed(mixed, sound, 99)), rowAfter(LFM3AudioRows::tokens(same)));
    EXPECT_EQ(rowAfter(LFM3AudioRows::embeddings(sound)), rowAfter(LFM3AudioRows::tokens(sounds)));
    const std::string failed = "LFM3-Audio processing failed: ";
    EXPECT_EQ(failure([&] { rowAfter(LFM3AudioRows::mixed(many, sound, 99)); }),
              failed + "more placeholders than audio rows");
    EXPECT_EQ(failure([&] { rowAfter(LFM3AudioRows::tokens(unknown)); }),
              failed + "token id 50 out of range");
    EXPECT_EQ(failure([&] { rowAfter(LFM3AudioRows::tokens({})); }), failed + "empty feed");
}

TEST_F(LFM3AudioBackboneTest, ChoosesTheFirstBestAllowedToken) {
    auto model = backbone();
    const Ids one{0}; // the first stage turns it into 1, the second into 2
    const auto without = [&](const Ids& suppressed) {
        model.reset();
        return model.feed(LFM3AudioRows::tokens(one), lfm3AudioWant::Token{suppressed}).token;
    };
    EXPECT_EQ(without({}), 2);
    EXPECT_EQ(without({2}), 100);
    EXPECT_EQ(without({2, 100}), 3);
    EXPECT_EQ(failure([&] {
                  without({2, 3, 100});
              }),
              "LFM3-Audio processing failed: head returned no candidate");
}

TEST_F(LFM3AudioBackboneTest, LoadsOnFirstUseAndRetriesAfterAFailure) {
    auto model = backbone();
    EXPECT_EQ(loads, 0);
    failingLoads = 1;
    const Ids ids = someTokens(16);
    const auto feed = [&] { return model.feed(LFM3AudioRows::tokens(ids), lfm3AudioWant::Token{}).token; };
    EXPECT_THROW(feed(), LFM3AudioError);
    model.prepare(16);
    EXPECT_EQ(loads, 3);
    EXPECT_EQ(feed(), answers(answers({ids.begin(), ids.end()}, 16), window).back());
    for (int i = 0; i < 4; ++i) feed();
    EXPECT_EQ(failure(feed), "LFM3-Audio context full: 96 positions needed, 80 available");
    model.reset();
    feed();
    EXPECT_EQ(loads, 3);

    config.stages.back().functions.erase(config.stages.back().functions.begin(),
                                         config.stages.back().functions.begin() + 2);
    EXPECT_EQ(failure([&] { backbone(); }), "Invalid LFM3-Audio model: pack has no decode function");
    config.headDim = 6;
    config.stages.back().functions = {{"far", 1, {}, "decode"}};
    EXPECT_EQ(failure([&] { backbone(); }), "Invalid LFM3-Audio model: tensor cos_g has 4 values, 6 needed");
}

TEST(LFM3AudioPrefillTest, SplitsRowsIntoAvailableCallSizes) {
    using Chunk = LFM3AudioChunk;
    const auto plan = LFM3AudioPrefill::plan;
    EXPECT_THAT(plan(37, {8, 16, 8}, true, 0),
                ElementsAre(Chunk{0, 8, 3}, Chunk{8, 16, 0}, Chunk{24, 16, 0}));
    EXPECT_THAT(plan(32, {16, 8}, true, 0), ElementsAre(Chunk{0, 16, 0}, Chunk{16, 16, 0}));
    EXPECT_THAT(plan(29, {16, 13}, true, 5), ElementsAre(Chunk{5, 16, 0}, Chunk{21, 13, 0}));
    EXPECT_THAT(plan(18, {16, 8}, false, 0), ElementsAre(Chunk{0, 16, 0}, Chunk{16, 1, 0}, Chunk{17, 1, 0}));
    EXPECT_TRUE(plan(5, {0}, true, 0).empty());

    Float16 cosines[4], sines[4];
    LFM3AudioRope(10000, 1, 4).write(2, 1, cosines, sines);
    EXPECT_THAT(std::vector<float>(cosines, cosines + 4),
                ElementsAre(FloatNear(-0.416f, 0.001f), 1, FloatNear(-0.416f, 0.001f), 1));
    EXPECT_THAT(std::vector<float>(sines, sines + 4),
                ElementsAre(FloatNear(0.909f, 0.001f), 0, FloatNear(0.909f, 0.001f), 0));
}

} // namespace
