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
    static constexpr int blank = 1024, fullStop = 99, dom = 5, cyrillicDom = 6, maison = 7;
    static constexpr int the = 506; // among the tokens that the decoder knows as English words

    ScriptedTransducer networks;
    ASRConfig config{.tdtConfig = {.blankId = blank}};
    TdtDecoderState state{/*decoderLayers=*/2};
    const TokenPieces vocabulary{{dom, "▁dom"}, {cyrillicDom, "▁дом"}, {maison, "▁maison"}, {the, "▁the"}};

    /// Decodes a window, and updates `state` for the next one.
    TdtHypothesis decode(int frameCount, const TdtWindowOptions& options = {}) {
        return TdtDecoderV3(config, networks.decoder(), networks.joint())
            .decodeWithTimings({.encoderOutput = ScriptedTransducer::frames(frameCount),
                                .encoderSequenceLength = frameCount,
                                .actualAudioFrames = frameCount},
                               options, state, &vocabulary, /*punctuationTokenIds=*/{fullStop});
    }
    /// The best of the candidates is first.
    static Answer withCandidates(const std::vector<int>& candidates, const std::vector<float>& scores) {
        return {.token = candidates[0], .duration = 1, .topKIds = candidates, .topKLogits = scores};
    }
    /// Returns what the scripted prediction network returns for a token.
    static scripted::Array predictionFor(int token) {
        scripted::Array prediction({1, 640, 1}, scripted::float32);
        prediction.set(0, token);
        return prediction;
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

TEST_F(TdtDecoderTest, AdvancesByEachTokensDuration) {
    networks.answers = {
        // Token, frames to advance, and confidence.
        {blank, 2},    // at frame 0
        {5, 0, 0.5f},  // at frame 2
        {6, 0},        // also at frame 2; a frame's second token always moves on, by at least one frame
        {7, 4, 0.25f}, // at frame 3
        {blank, 0},    // at frame 7; blanks always move on, too
        {9, 2},        // at frame 8; doesn't count, because it leads out of the window
    };
    const TdtHypothesis heard = decode(/*frameCount=*/10);
    EXPECT_THAT(heard.ySequence, ElementsAre(5, 6, 7));
    EXPECT_THAT(heard.timestamps, ElementsAre(2, 2, 3));
    EXPECT_THAT(heard.tokenDurations, ElementsAre(0, 1, 4));
    EXPECT_THAT(heard.tokenConfidences, ElementsAre(0.5f, 1, 0.25f));
    EXPECT_EQ(heard.score, 0.5f + 1 + 0.25f);
    EXPECT_THAT(networks.framesRead, ElementsAre(0, 2, 2, 3, 7, 8));
    EXPECT_THAT(networks.tokensFed, ElementsAre(blank, 5, 6, 7));
    EXPECT_EQ(state.timeJump, 0);
    EXPECT_EQ(state.lastToken, 7);
    EXPECT_EQ(state.hiddenState[0], 4) << "counts the tokens fed";
}

TEST_F(TdtDecoderTest, SearchesTheEndOfAStreamAgain) {
    networks.answers = {{5, 2}, {9, 2}}; // 9 doesn't count, because it leads out of the window
    EXPECT_THAT(decode(/*frameCount=*/4, {.isLastChunk = true}).ySequence, ElementsAre(5));
    // Three frames are searched in turn: the one where decoding has ended, the last one, and the one before
    // that. Here, the first two are the same: frame 3. Five blanks in a row end the search.
    EXPECT_THAT(networks.framesRead, ElementsAre(0, 2, /*again:*/ 3, 3, 2, 3, 3));
    EXPECT_EQ(state.timeJump, std::nullopt);
}

TEST_F(TdtDecoderTest, SuppressesTokensFromBeforeAFrame) {
    networks.answers = {{5, 1}, {6, 1, 0.25f}}; // in frames 92 and 93; tokens are wanted from 93 on
    const TdtHypothesis heard = decode(10, {.globalFrameOffset = 92, .emitTokensAfterGlobalFrame = 93});
    EXPECT_THAT(heard.ySequence, ElementsAre(6));
    EXPECT_THAT(heard.timestamps, ElementsAre(93));
    EXPECT_THAT(heard.suppressedTokens, ElementsAre(5));
    EXPECT_THAT(heard.suppressedTimestamps, ElementsAre(92));
    EXPECT_EQ(heard.score, 0.25f);
}

TEST_F(TdtDecoderTest, BeginsWhereThePreviousWindowEnded) {
    // `framesBeyond` tells how far decoding went beyond the end of the previous window, if there was one.
    const auto firstFrame = [&](std::optional<int> framesBeyond, const TdtWindowOptions& options = {}) {
        networks.framesRead.clear();
        state = TdtDecoderState(/*decoderLayers=*/2);
        state.timeJump = framesBeyond;
        decode(30, options);
        return networks.framesRead.front();
    };
    EXPECT_EQ(firstFrame({}), 0);
    EXPECT_EQ(firstFrame(3), 3);
    EXPECT_EQ(firstFrame(0), 25) << "0 is special: the windows share 2 s, which are skipped";

    // A window with context doesn't begin with shared sound. Decoding begins after the context.
    EXPECT_EQ(firstFrame({}, {.contextFrameAdjustment = 4}), 4);
    EXPECT_EQ(firstFrame(0, {.contextFrameAdjustment = 1}), 1);
    EXPECT_EQ(firstFrame(3, {.contextFrameAdjustment = -5}), 0) << "there is no frame -2";
    EXPECT_EQ(firstFrame(0, {.initialTimeIndexOverride = 7}), 7);
}

TEST_F(TdtDecoderTest, SkipsWindowsWithoutSpeech) {
    state.timeJump = 40; // the previous window's last token lasts beyond this one
    EXPECT_THAT(decode(30).ySequence, IsEmpty());
    EXPECT_EQ(state.timeJump, 40) << "a skipped window doesn't change the state";
    state.timeJump.reset();
    EXPECT_THAT(decode(1).ySequence, IsEmpty()) << "in a window that is too short for speech";
    EXPECT_THAT(networks.framesRead, IsEmpty());
}

TEST_F(TdtDecoderTest, LeavesATokenAtTheEndToTheNextWindow) {
    networks.answers = {{5, 4}};
    EXPECT_THAT(decode(3).ySequence, IsEmpty());
    EXPECT_EQ(state.lastToken, std::nullopt);
}

TEST_F(TdtDecoderTest, ContinuesFromTheLastToken) {
    state.lastToken = 5;
    decode(3, {.isLastChunk = true});
    // The token is fed once for the window. As it is the last window, its end is then searched again, until
    // there are five blanks in a row. Each of these searches feeds the token, too.
    EXPECT_THAT(networks.tokensFed, ElementsAre(5, 5, 5, 5, 5, 5));
}

TEST_F(TdtDecoderTest, ContinuesFromASavedPredictionWithinASentence) {
    state.lastToken = 5;
    state.predictorOutput = predictionFor(5);
    networks.tokensFed = {5}; // in the previous window
    networks.answers = {{blank, 1}, {fullStop, 1}};
    decode(3);
    EXPECT_THAT(networks.tokensFed, ElementsAre(5, fullStop)) << "token 5 isn't fed again";
    EXPECT_FALSE(state.predictorOutput) << "a new sentence begins after the full stop";
}

TEST_F(TdtDecoderTest, LimitsTheNumberOfTokens) {
    networks.answers = std::deque<Answer>(50, Answer{.token = 5, .duration = 0});
    config.tdtConfig.maxTokensPerChunk = 12;
    const TdtHypothesis heard = decode(100); // a frame's second token always moves on
    EXPECT_THAT(heard.timestamps, ElementsAre(0, 0, 1, 1, 2, 2, 3, 3, 4, 4, 5, 5));
    EXPECT_EQ(state.timeJump, 6 - 100) << "stopped at frame 6 of 100";

    config.tdtConfig = {.maxSymbolsPerStep = 1, .blankId = blank, .maxTokensPerChunk = 3};
    state = TdtDecoderState(/*decoderLayers=*/2);
    EXPECT_THAT(decode(100).timestamps, ElementsAre(0, 1, 2)) << "one token per frame";
}

TEST_F(TdtDecoderTest, ReplacesWordsOfOtherLanguages) {
    const auto heard = [&](const std::vector<int>& candidates, std::optional<Language> language) {
        state = TdtDecoderState(/*decoderLayers=*/2);
        networks.answers = {{blank, 1}, withCandidates(candidates, /*scores=*/{4, 3, 2, 1})};
        return decode(9, {.language = language}).ySequence;
    };
    // The first candidate is replaced by the next one in the language's script.
    const std::vector<int> cyrillicFirst{cyrillicDom, dom, the, maison};
    EXPECT_THAT(heard(cyrillicFirst, {}), ElementsAre(cyrillicDom));
    EXPECT_THAT(heard(cyrillicFirst, Language::russian), ElementsAre(cyrillicDom));
    EXPECT_THAT(heard(cyrillicFirst, Language::polish), ElementsAre(dom));

    // In French, English words are replaced, too, but not other words in Latin script, such as "dom".
    const std::vector<int> englishFirst{the, blank, cyrillicDom, maison};
    EXPECT_THAT(heard(englishFirst, Language::polish), ElementsAre(the));
    EXPECT_THAT(heard(englishFirst, Language::french), ElementsAre(maison));
    EXPECT_THAT(heard({cyrillicDom, the, dom, maison}, Language::french), ElementsAre(dom));
}

TEST_F(TdtDecoderTest, NeedsCandidatesToReplaceAWord) {
    const auto hear = [&](const Answer& answer) {
        state = TdtDecoderState(/*decoderLayers=*/2);
        networks.answers = {answer};
        return decode(9, {.language = Language::polish}).ySequence;
    };
    // A Polish text should have no Cyrillic words, but here, there is nothing else to choose.
    EXPECT_THAT(hear(withCandidates({cyrillicDom}, {3})), ElementsAre(cyrillicDom));
    EXPECT_THAT(hear({.token = cyrillicDom, .duration = 1}), ElementsAre(cyrillicDom));
    EXPECT_EQ(failure([&] { hear(withCandidates({cyrillicDom}, /*scores=*/{})); }),
              "Joint decision top-K outputs must be present as a pair (top_k_ids + top_k_logits)");
    EXPECT_EQ(failure([&] {
                  hear(withCandidates({cyrillicDom, dom}, {1}));
              }),
              "Joint decision top-K length mismatch: 2 vs 1");
}

TEST_F(TdtDecoderTest, ReportsFailures) {
    networks.answers = {{.token = 5, .duration = 5}};
    EXPECT_EQ(failure([&] { decode(10); }), "Duration bin index out of range: 5");
    EXPECT_EQ(failure([&] { decode(10, {.contextFrameAdjustment = -3}); }),
              "Encoder frame index out of range: -3");
    const platform::Cancellation cancellation;
    const platform::CancellationScope scope(cancellation);
    cancellation.cancel();
    EXPECT_THROW(decode(10), platform::CancellationError);
}

TEST_F(TdtDecoderTest, OnlyCopyMakesAnIndependentState) {
    state.lastToken = 3;
    state.timeJump = 2;
    state.predictorOutput = predictionFor(3);
    const TdtDecoderState shared = state, copy = state.copy();
    EXPECT_EQ(copy.lastToken, 3);
    EXPECT_EQ(copy.timeJump, 2);
    EXPECT_FALSE(copy.predictorOutput); // the decoder calculates it again
    state.predictorOutput.reset();
    decode(10); // feeds one token, which the network counts in both arrays of the state
    EXPECT_EQ(shared.hiddenState[0], 1);
    EXPECT_EQ(shared.cellState[0], 1);
    EXPECT_EQ(copy.hiddenState[0], 0);
    EXPECT_EQ(copy.cellState[0], 0);
}

TEST_F(TdtDecoderTest, AcceptsPredictionsOfEitherLayout) {
    using platform::MLMultiArray;
    using enum platform::MLMultiArrayDataType;
    TdtModelInference inference(networks.decoder(), networks.joint(), /*encoderHiddenSize=*/1024, state);
    // The prediction is every other number of a longer array.
    const MLMultiArray numbers({2 * 640}, float32);
    const MLMultiArray::Shape strides{2 * 640, 2, 2};
    numbers.set(0, 7);
    networks.tokensFed = {7}; // the joint network checks that it gets the prediction for this token
    for (const MLMultiArray::Shape& shape : {MLMultiArray::Shape{1, 640, 1}, {1, 1, 640}}) {
        inference.normalizeDecoderProjection({numbers.memory(), shape, float32, strides});
        inference.runJoint({ScriptedTransducer::frames(2), 2, 1024}, /*frame=*/1, /*needsTopK=*/false);
    }
    const auto refusal = [&](const MLMultiArray& prediction) {
        return failure([&] { inference.normalizeDecoderProjection(prediction); });
    };
    EXPECT_EQ(refusal({{1, 640}, float32}), "Invalid decoder projection rank: [1, 640]");
    EXPECT_EQ(refusal({{2, 640, 1}, float32}), "Unsupported decoder batch dimension: 2");
    EXPECT_EQ(refusal({{1, 640, 1}, float16}), "Unsupported decoder projection type: 65552"); // float16
    EXPECT_EQ(refusal({{1, 512, 1}, float32}), "Decoder projection hidden size mismatch: [1, 512, 1]");
    EXPECT_EQ(refusal({{1, 2, 640}, float32}), "Decoder projection time axis must be 1: [1, 2, 640]");
}

TEST_F(TdtDecoderTest, RejectsAnIncompatibleJointNetwork) {
    const auto failureWith = [&](const std::string& missingOutput, std::int64_t probabilityCount) {
        const platform::MLModel joint({}, [=](const auto&, const auto*, const auto&) {
            std::map<std::string, platform::MLFeatureValue> output{
                {"token_id", scripted::Array({1}, scripted::int32)},
                {"token_prob", scripted::Array({probabilityCount}, scripted::float32)},
                {"duration", scripted::Array({1}, scripted::int32)}};
            output.erase(missingOutput);
            return scripted::features(std::move(output));
        });
        return failure([&] {
            TdtDecoderV3(config, networks.decoder(), joint)
                .decodeWithTimings({ScriptedTransducer::frames(5), 5, 5}, {}, state, nullptr, {});
        });
    };
    EXPECT_EQ(failureWith(/*missingOutput=*/"duration", /*probabilityCount=*/1),
              "Joint decision output missing duration");
    EXPECT_EQ(failureWith(/*missingOutput=*/"none", /*probabilityCount=*/2),
              "Joint decision returned unexpected tensor shapes");
}
