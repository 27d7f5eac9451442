#include "Platform/Tasks/Cancellation.h"
#include "Tests/VantorAudio/Transducer/ScriptedTransducer.h"
#include "VantorAudio/Recognition/ASRError.h"
#include "VantorAudio/Transducer/TdtDecoderV3.h"
#include "VantorAudio/Transducer/TdtModelInference.h"

#include <gmock/gmock.h>

using namespace vantor;
using testing::ElementsAre;
using testing::IsEmpty;
using Answer = ScriptedTransducer::Answer;

class TdtDecoderTest : public testing::Test {
protected:
    static constexpr int blank = 1024;

    ScriptedTransducer networks;
    ASRConfig config{.tdtConfig = {.blankId = blank}};
    TdtDecoderState state{2};
    TokenPieces vocabulary;

    TdtHypothesis decode(int frames, const TdtWindowPlacement& placement = {}) {
        return TdtDecoderV3(config, networks.decoder(), networks.joint())
            .decodeWithTimings({ScriptedTransducer::frames(frames), frames, frames}, placement, state,
                               &vocabulary, {99});
    }
    std::string failure(const std::function<void()>& operation) {
        try {
            operation();
        } catch (const ASRError& error) {
            return std::string(error.what()).substr(std::string("ASR processing failed: ").size());
        }
        return "";
    }
};

TEST_F(TdtDecoderTest, AdvancesByTheDurations) {
    const std::deque<Answer> answers{{blank, 2}, {5, 0, 0.5f}, {6, 0}, {7, 4, 0.25f}, {blank, 0}, {9, 2}};
    networks.answers = answers;
    const TdtHypothesis heard = decode(10);
    EXPECT_THAT(heard.ySequence, ElementsAre(5, 6, 7));
    EXPECT_THAT(heard.timestamps, ElementsAre(2, 2, 3));
    EXPECT_THAT(heard.tokenDurations, ElementsAre(0, 1, 4)); // a frame has at most two tokens
    EXPECT_THAT(heard.tokenConfidences, ElementsAre(0.5f, 1, 0.25f));
    EXPECT_EQ(heard.score, 1.75f);
    EXPECT_THAT(networks.framesRead, ElementsAre(0, 2, 2, 3, 7, 8));
    EXPECT_THAT(networks.tokensFed, ElementsAre(blank, 5, 6, 7));
    EXPECT_EQ(state.timeJump, 0);
    EXPECT_EQ(state.lastToken, 7);
    EXPECT_EQ(state.hiddenState[0], 4);

    // The end of the last window is decoded again.
    networks.answers = answers;
    networks.framesRead.clear();
    state = TdtDecoderState(2);
    EXPECT_THAT(decode(10, {.isLastChunk = true}).ySequence, ElementsAre(5, 6, 7));
    EXPECT_THAT(networks.framesRead, ElementsAre(0, 2, 2, 3, 7, 8, 9, 9, 8, 9, 9));
    EXPECT_EQ(state.timeJump, std::nullopt);

    networks.answers = answers;
    state = TdtDecoderState(2);
    const TdtHypothesis later = decode(10, {.globalFrameOffset = 90, .emitTokensAfterGlobalFrame = 93});
    EXPECT_THAT(later.ySequence, ElementsAre(7));
    EXPECT_THAT(later.timestamps, ElementsAre(93));
    EXPECT_THAT(later.suppressedTokens, ElementsAre(5, 6));
    EXPECT_THAT(later.suppressedTimestamps, ElementsAre(92, 92));
    EXPECT_EQ(later.score, 0.25f);
}

TEST_F(TdtDecoderTest, BeginsWhereTheLastWindowEnded) {
    const struct {
        std::optional<int> timeJump;
        TdtWindowPlacement placement;
        int start;
    } cases[] = {{{}, {}, 0},
                 {{}, {.contextFrameAdjustment = 4}, 4},
                 {3, {}, 3},
                 {3, {.contextFrameAdjustment = -5}, 0},
                 {0, {}, 25},
                 {0, {.contextFrameAdjustment = 1}, 1},
                 {0, {.initialTimeIndexOverride = 7}, 7}};
    for (const auto& c : cases) {
        networks.framesRead.clear();
        state = TdtDecoderState(2);
        state.timeJump = c.timeJump;
        decode(30, c.placement);
        EXPECT_EQ(networks.framesRead.front(), c.start);
    }
    state.timeJump = 40;
    networks.framesRead.clear();
    EXPECT_THAT(decode(30).ySequence, IsEmpty());
    EXPECT_EQ(state.timeJump, 40);
    state.timeJump.reset();
    EXPECT_THAT(decode(1).ySequence, IsEmpty());
    EXPECT_THAT(networks.framesRead, IsEmpty());
}

TEST_F(TdtDecoderTest, FeedsTheLastTokenAgain) {
    networks.answers = {{5, 4}};
    decode(3); // the token's jump leaves the window, so it doesn't count yet
    EXPECT_EQ(state.lastToken, std::nullopt);
    networks.answers = {{5, 1}};
    decode(3);
    networks.tokensFed.clear();
    state.timeJump = 1;
    decode(3, {.isLastChunk = true});
    // Once for the window, and once for each attempt at its end.
    EXPECT_THAT(networks.tokensFed, ElementsAre(5, 5, 5, 5, 5, 5));

    networks.tokensFed.clear();
    state.predictorOutput = ScriptedTransducer::frames(640, 1);
    state.predictorOutput->set(0, 5);
    networks.tokensFed = {5}; // the token of the cached result
    networks.answers = {{blank, 1}, {blank, 1}, {99, 0}};
    decode(3);
    EXPECT_THAT(networks.tokensFed, ElementsAre(5, 99));
    EXPECT_FALSE(state.predictorOutput); // a sentence has ended
}

TEST_F(TdtDecoderTest, LimitsTheNumberOfTokens) {
    config.tdtConfig.maxTokensPerChunk = 12;
    networks.answers = std::deque<Answer>(50, Answer{5, 0});
    const TdtHypothesis heard = decode(100);
    EXPECT_THAT(heard.timestamps, ElementsAre(0, 0, 1, 1, 2, 2, 3, 3, 4, 4, 5, 5));
    EXPECT_EQ(state.timeJump, 6 - 100);

    // With at most one token per frame, each token moves on to the next one.
    config.tdtConfig = {.maxSymbolsPerStep = 1, .blankId = blank, .maxTokensPerChunk = 3};
    state = TdtDecoderState(2);
    EXPECT_THAT(decode(100).timestamps, ElementsAre(0, 1, 2));
}

TEST_F(TdtDecoderTest, KeepsTheLanguage) {
    vocabulary = {{5, "▁dom"}, {6, "▁дом"}, {7, "▁maison"}, {506, "▁the"}};
    const Answer cyrillic{6, 1, 0.9f, {6, 506, 5}, {3, 2, 2}},
        english{506, 1, 0.9f, {506, blank, 6, 7}, {3, 2, 2, 1}};
    const auto heard = [&](const Answer& answer, std::optional<Language> language) {
        state = TdtDecoderState(2);
        networks.answers = {{blank, 1}, answer};
        return decode(9, {.language = language}).ySequence;
    };
    EXPECT_THAT(heard(cyrillic, {}), ElementsAre(6));
    EXPECT_THAT(heard(cyrillic, Language::russian), ElementsAre(6));
    EXPECT_THAT(heard(cyrillic, Language::polish), ElementsAre(506));
    EXPECT_THAT(heard(cyrillic, Language::french), ElementsAre(5));
    EXPECT_THAT(heard(english, Language::polish), ElementsAre(506));
    EXPECT_THAT(heard(english, Language::french), ElementsAre(7));
    EXPECT_THAT(heard({6, 1, 1, {6}, {3}}, Language::polish), ElementsAre(6)); // no better candidate
    EXPECT_THAT(heard({6, 1}, Language::polish), ElementsAre(6));              // a model without candidates
    EXPECT_EQ(failure([&] {
                  heard({6, 1, 1, {6}, {}}, Language::polish);
              }),
              "Joint decision top-K outputs must be present as a pair (top_k_ids + top_k_logits)");
    EXPECT_EQ(failure([&] {
                  heard({6, 1, 1, {6, 5}, {1}}, Language::polish);
              }),
              "Joint decision top-K length mismatch: 2 vs 1");
}

TEST_F(TdtDecoderTest, ReportsFailures) {
    networks.answers = {{5, 5}};
    EXPECT_EQ(failure([&] { decode(10); }), "Duration bin index out of range: 5");
    EXPECT_EQ(failure([&] { decode(10, {.contextFrameAdjustment = -3}); }),
              "Encoder frame index out of range: -3");
    const platform::Cancellation cancellation;
    const platform::CancellationScope scope(cancellation);
    cancellation.cancel();
    EXPECT_THROW(decode(10), platform::CancellationError);
}

TEST_F(TdtDecoderTest, OnlyACopyOfTheStateIsIndependent) {
    state.lastToken = 3;
    state.timeJump = 2;
    state.predictorOutput = ScriptedTransducer::frames(640, 1);
    const TdtDecoderState same = state, other = state.copy();
    EXPECT_EQ(other.lastToken, 3);
    EXPECT_EQ(other.timeJump, 2);
    EXPECT_FALSE(other.predictorOutput);
    state.predictorOutput.reset();
    decode(10);
    EXPECT_EQ(same.hiddenState[0], 1);
    EXPECT_EQ(same.cellState[0], 1);
    EXPECT_EQ(other.hiddenState[0], 0);
    EXPECT_EQ(other.cellState[0], 0);
}

TEST_F(TdtDecoderTest, AcceptsProjectionsOfEitherLayout) {
    using platform::MLMultiArray;
    using enum platform::MLMultiArrayDataType;
    TdtModelInference inference(networks.decoder(), networks.joint(), 1024, state);
    const auto take = [&](const MLMultiArray& projection) {
        return failure([&] { inference.normalizeDecoderProjection(projection); });
    };
    // Every other element of a longer array.
    const MLMultiArray run({1280}, float32);
    run.set(0, 7);
    networks.tokensFed = {7}; // the joint network checks this
    for (const MLMultiArray::Shape& shape : {MLMultiArray::Shape{1, 640, 1}, {1, 1, 640}}) {
        EXPECT_EQ(take({run.memory(), shape, float32, {1280, 2, 2}}), "");
        inference.runJoint({ScriptedTransducer::frames(2), 2, 1024}, 1, false);
    }
    EXPECT_EQ(take({{1, 640}, float32}), "Invalid decoder projection rank: [1, 640]");
    EXPECT_EQ(take({{2, 640, 1}, float32}), "Unsupported decoder batch dimension: 2");
    EXPECT_EQ(take({{1, 640, 1}, float16}), "Unsupported decoder projection type: 65552");
    EXPECT_EQ(take({{1, 512, 1}, float32}), "Decoder projection hidden size mismatch: [1, 512, 1]");
    EXPECT_EQ(take({{1, 2, 640}, float32}), "Decoder projection time axis must be 1: [1, 2, 640]");
}

TEST_F(TdtDecoderTest, RejectsAnIncompatibleJointNetwork) {
    const auto decodeWith = [&](const char* missing, std::int64_t count) {
        const platform::MLModel joint({}, [=](const auto&, const auto*, const auto&) {
            std::map<std::string, platform::MLFeatureValue> output{
                {"token_id", scripted::Array({1}, scripted::int32)},
                {"token_prob", scripted::Array({count}, scripted::float32)},
                {"duration", scripted::Array({1}, scripted::int32)}};
            output.erase(missing);
            return scripted::features(std::move(output));
        });
        return failure([&] {
            TdtDecoderV3(config, networks.decoder(), joint)
                .decodeWithTimings({ScriptedTransducer::frames(5), 5, 5}, {}, state, nullptr, {});
        });
    };
    EXPECT_EQ(decodeWith("duration", 1), "Joint decision output missing duration");
    EXPECT_EQ(decodeWith("", 2), "Joint decision returned unexpected tensor shapes");
}
