#include "Auralex/Text/TextDecoder.h"

#include "Auralex/Models/WhisperError.h"
#include "Auralex/Text/GreedyTokenSampler.h"
#include "Platform/Tasks/Task.h"
#include "Tests/Auralex/Text/ScriptedDecoder.h"
#include "Tests/Auralex/Text/SpeechMini.h"
#include "Tests/Support/RefusedThreads.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <numeric>

using namespace auralex;
using testing::ElementsAre;
using Tokens = std::vector<int>;

namespace {

std::shared_ptr<const WhisperTokenizer> tokenizer() { return SpeechMini::shared().tokenizer; }
const SpecialTokens& special() { return tokenizer()->specialTokens(); }
int idOf(const char* token) { return tokenizer()->convertTokenToId(token).value(); }
int timeToken(int place) { return special().timeTokenBegin + place; }

/// Answers each token with the next one of the chain, and the last one with the end token.
Script chain(Tokens tokens, float score = 20) {
    return [=](int, int token) {
        const auto found = std::find(tokens.begin(), tokens.end(), token);
        const bool hasNext = found != tokens.end() && found + 1 != tokens.end();
        return Step{hasNext ? found[1] : special().endToken, score, token % static_cast<int>(scriptedFrames)};
    };
}

DecodingResult decode(TextDecoder& decoder, DecodingInputs& inputs, const DecodingOptions& options,
                      const TranscriptionCallback& callback = {}) {
    GreedyTokenSampler sampler(0, special().endToken, options);
    inputs.reset(Constants::maxTokenContext);
    decoder.prefillDecoderInputs(inputs, options);
    return decoder.decodeText(scriptedWindow(), inputs, sampler, options, callback);
}

DecodingResult decode(TextDecoder& decoder, const DecodingOptions& options = {},
                      const TranscriptionCallback& callback = {}) {
    DecodingInputs inputs = decoder.prepareDecoderInputs({special().startOfTranscriptToken});
    return decode(decoder, inputs, options, callback);
}

} // namespace

TEST(TextDecoderTest, BuildsThePromptFromTheOptions) {
    const int start = special().startOfTranscriptToken, begin = special().timeTokenBegin;
    const int en = idOf("<|en|>"), pl = idOf("<|pl|>"), transcribe = special().transcribeToken;
    const auto decoder = scriptedDecoder(tokenizer(), chain({}));
    DecodingInputs inputs = decoder->prepareDecoderInputs({1, 2, 3});
    const auto prompt = [&](const std::optional<DecodingOptions>& options) {
        decoder->prefillDecoderInputs(inputs, options);
        return inputs.initialPrompt;
    };
    EXPECT_THAT(inputs.initialPrompt, ElementsAre(1, 2, 3));
    EXPECT_THAT(prompt(std::nullopt), ElementsAre(start));
    EXPECT_THAT(prompt(DecodingOptions{}), ElementsAre(start, en, transcribe, begin));
    EXPECT_THAT(
        prompt(DecodingOptions{.task = DecodingTask::translate, .language = "pl", .withoutTimestamps = true}),
        ElementsAre(start, pl, special().translateToken, special().noTimestampsToken));
    EXPECT_THAT(prompt(DecodingOptions{.language = "nowhere"}), ElementsAre(start, en, transcribe, begin));
    EXPECT_THAT(prompt(DecodingOptions{.promptTokens = Tokens{start, begin}}),
                ElementsAre(start, en, transcribe, begin))
        << "no earlier text is left of these";

    Tokens many(200);
    std::iota(many.begin(), many.end(), 0);
    many[199] = begin;
    const Tokens full = prompt(DecodingOptions{.promptTokens = many, .prefixTokens = many});
    EXPECT_EQ(full.size(), 1 + 110 + 4 + 106) << "111 and 107 places, of which one each is no text";
    EXPECT_EQ(full.front(), special().startOfPreviousToken);
    EXPECT_EQ(full[1], 89);
    EXPECT_EQ(full.back(), 198);

    decoder->isModelMultilingual = false;
    EXPECT_THAT(prompt(DecodingOptions{}), ElementsAre(start, begin));
}

TEST(TextDecoderTest, DecodesUntilTheEndToken) {
    const int start = special().startOfTranscriptToken, transcribe = special().transcribeToken;
    const auto decoder =
        scriptedDecoder(tokenizer(), chain({transcribe, timeToken(24), 40, 41, timeToken(90)}));
    DecodingInputs inputs = decoder->prepareDecoderInputs({start});
    const DecodingResult result = decode(*decoder, inputs, {});
    EXPECT_THAT(result.tokens, ElementsAre(start, idOf("<|en|>"), transcribe, timeToken(24), 40, 41,
                                           timeToken(90), special().endToken))
        << "the model's first timestamp takes the place of the forced one";
    EXPECT_EQ(result.tokenLogProbs.size(), result.tokens.size());
    EXPECT_EQ(result.language, "en");
    EXPECT_EQ(result.fallback, std::nullopt);
    EXPECT_EQ(result.timings->totalDecodingLoops, 7);
    EXPECT_EQ(result.timings->totalKVUpdateRuns, 6);
    // Six steps have filled their columns; the seventh returned the end token.
    EXPECT_THAT((std::vector{inputs.keyCache[{0, 2, 0, 0}], inputs.keyCache[{0, 2, 0, 5}],
                             inputs.valueCache[{0, 1, 0, 5}], inputs.valueCache[{0, 1, 0, 6}]}),
                ElementsAre(1, 6, 6, 0));
    EXPECT_EQ(inputs.kvCacheUpdateMask[6], 1);
    EXPECT_EQ(inputs.decoderKeyPaddingMask[6], 0);
    EXPECT_EQ(inputs.decoderKeyPaddingMask[7], -10'000);
}

TEST(TextDecoderTest, StopsAtItsLimits) {
    const Script endless = [](int, int) { return Step{40}; };
    const auto decoder = scriptedDecoder(tokenizer(), endless);
    const DecodingOptions plain{.withoutTimestamps = true};
    EXPECT_EQ(decode(*decoder, plain).tokens.size(), 224);
    EXPECT_EQ(decode(*scriptedDecoder(tokenizer(), endless, 20), plain).tokens.size(), 20)
        << "a shorter cache";
    DecodingOptions few = plain;
    few.sampleLength = 3;
    EXPECT_EQ(decode(*decoder, few).tokens.size(), 4 + 3 + 1);
    few.sampleLength = 0;
    EXPECT_EQ(decode(*decoder, few).tokens.size(), 4 + 0 + 1);
}

TEST(TextDecoderTest, ReportsTextThatDoesNotFit) {
    const DecodingOptions plain{.withoutTimestamps = true};
    const auto isCutShort = [](std::int64_t places, const Tokens& text, const DecodingOptions& options) {
        const auto decoder = scriptedDecoder(
            tokenizer(),
            [&](int position, int) {
                const auto next = static_cast<std::size_t>(std::max(position - 3, 0));
                return Step{next < text.size() ? text[next] : special().endToken};
            },
            places);
        return decode(*decoder, options).isCutShort;
    };
    Tokens text(20);
    std::iota(text.begin(), text.end(), 40);
    EXPECT_TRUE(isCutShort(24, text, plain));
    EXPECT_FALSE(isCutShort(25, text, plain)) << "it fits, with its end";
    EXPECT_FALSE(isCutShort(24, text, {.sampleLength = 10, .withoutTimestamps = true})) << "as asked for";
    EXPECT_FALSE(isCutShort(224, Tokens(300, 40), plain)) << "it runs in circles";
}

TEST(TextDecoderTest, RejectsUnlikelyAndRepetitiveText) {
    const Tokens spoken = {special().timeTokenBegin, 40, 41, 42, timeToken(100)};
    EXPECT_EQ(decode(*scriptedDecoder(tokenizer(), chain(spoken))).fallback, std::nullopt);

    // Some 2200 other tokens share the rest, so a score of 5 has a log probability of about -2.8.
    const auto unsure = scriptedDecoder(tokenizer(), chain(spoken, 5));
    DecodingOptions options{.withoutTimestamps = true};
    EXPECT_EQ(decode(*unsure, options).fallback->fallbackReason, "firstTokenLogProbThreshold");
    EXPECT_EQ(decode(*unsure, options).tokens.size(), 5) << "not worth going on";
    options.firstTokenLogProbThreshold = std::nullopt;
    EXPECT_EQ(decode(*unsure, options).tokens.size(), 5) << "the end follows the token for no timestamps";

    const auto repeating = scriptedDecoder(tokenizer(), [](int, int) { return Step{40}; });
    EXPECT_EQ(decode(*repeating, {.withoutTimestamps = true}).fallback->fallbackReason,
              "compressionRatioThreshold");
    EXPECT_EQ(decode(*scriptedDecoder(tokenizer(), chain({}))).fallback, std::nullopt)
        << "a window without text doesn't repeat itself";
}

TEST(TextDecoderTest, AlignmentRowsMatchTheResultsTokens) {
    const Tokens text = {special().transcribeToken, timeToken(0), 40, 41, 42, timeToken(100)};
    const auto rows = [](const DecodingResult& result) {
        std::vector<float> weights = result.cache->alignmentWeights->toFloats();
        weights.resize(result.tokens.size() * scriptedFrames);
        return weights;
    };
    const auto decoder = scriptedDecoder(tokenizer(), chain(text));
    const DecodingResult alone = decode(*decoder);
    ASSERT_EQ(alone.tokens.size(), 9);
    const std::vector<float> expected = rows(alone);
    EXPECT_EQ(expected[5 * scriptedFrames + 40], 1)
        << "the step that is fed token 40 gives 41, the sixth token";

    // With a vocabulary as the prompt, and arrays that a longer decoding has left full.
    DecodingInputs inputs = decoder->prepareDecoderInputs({special().startOfTranscriptToken});
    inputs.alignmentWeights.fill(1);
    const DecodingResult afterVocabulary = decode(*decoder, inputs, {.promptTokens = Tokens(50, 33)});
    EXPECT_EQ(afterVocabulary.tokens, alone.tokens);
    EXPECT_EQ(rows(afterVocabulary), expected);
}

TEST(TextDecoderTest, ReportsProgressInOrderAndStopsOnRequest) {
    std::atomic<bool> isStopRequested = false;
    const auto decoder = scriptedDecoder(tokenizer(), [&](int position, int) {
        // Leaves time for the callback's answer to arrive.
        if (position > 10) platform::sleepSeconds(isStopRequested ? 0.01 : 0.001);
        return Step{40};
    });
    auto lengths = std::make_shared<std::vector<std::size_t>>();
    const DecodingOptions options{.skipSpecialTokens = true, .withoutTimestamps = true};
    const auto result =
        decode(*decoder, options, [&isStopRequested, lengths](const TranscriptionProgress& progress) {
            lengths->push_back(progress.tokens.size());
            const Tokens sampled(progress.tokens.begin() + 4, progress.tokens.end());
            EXPECT_EQ(progress.text, tokenizer()->decode(sampled));
            isStopRequested = progress.tokens.size() >= 8;
            return !isStopRequested;
        });
    platform::waitForAllTasks();
    EXPECT_GE(result.tokens.size(), 8);
    EXPECT_LT(result.tokens.size(), 200);
    EXPECT_TRUE(std::is_sorted(lengths->begin(), lengths->end()));
    EXPECT_EQ(lengths->front(), 4);
    EXPECT_EQ(lengths->back(), result.tokens.size() - 1) << "all is told, even when the window has ended";
}

TEST(TextDecoderTest, DetectsTheLanguage) {
    const auto decoder = scriptedDecoder(tokenizer(), [](int, int) { return Step{idOf("<|pl|>"), 3}; });
    DecodingInputs inputs = decoder->prepareDecoderInputs({});
    GreedyTokenSampler sampler(0, special().endToken, {});
    const auto detected = decoder->detectLanguage(scriptedWindow(), inputs, sampler, {}, 0);
    EXPECT_EQ(detected.language, "pl");
    EXPECT_NEAR(detected.languageProbs.at("pl"),
                3 - std::log(std::exp(3) + double(tokenizer()->allLanguageTokens().size()) - 1), 1e-3);
    EXPECT_THAT(detected.tokens, ElementsAre());
}

TEST(TextDecoderTest, ReportsWrongInputAndMissingModels) {
    const auto decoder = scriptedDecoder(tokenizer(), chain({}));
    DecodingInputs inputs = decoder->prepareDecoderInputs({special().startOfTranscriptToken});
    const auto failure = [&](const std::function<void()>& action) {
        try {
            action();
        } catch (const WhisperError& error) {
            return std::string(error.what());
        }
        return std::string();
    };
    EXPECT_EQ(failure([&] {
                  GreedyTokenSampler sampler(0, 0, {});
                  decoder->decodeText(platform::MLFeatureValue(std::int64_t{1}), inputs, sampler, {}, {});
              }),
              "Input must be MLMultiArray");
    decoder->unloadModel();
    EXPECT_EQ(failure([&] { decode(*decoder, inputs, {}); }), "Unable to decode logits");
    EXPECT_EQ(failure([&] { decoder->prepareDecoderInputs({}); }), "Unable to determine kvCacheEmbedDim");
    decoder->tokenizer = nullptr;
    EXPECT_EQ(failure([&] { decode(*decoder, inputs, {}); }), "Tokenizer is unavailable");
}

TEST(TextDecoderTest, DecodesWithoutAThreadForReports) {
    const auto decoder = scriptedDecoder(tokenizer(), chain({special().transcribeToken, timeToken(0), 40}));
    const test::RefusedThreads refused;
    const auto result = decode(*decoder, {}, [](const auto&) -> std::optional<bool> { return false; });
    EXPECT_THAT(result.tokens, testing::Contains(40));
}
