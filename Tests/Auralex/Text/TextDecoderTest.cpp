#include "Auralex/Text/TextDecoder.h"

#include "Auralex/Models/WhisperError.h"
#include "Auralex/Text/GreedyTokenSampler.h"
#include "Platform/Tasks/Task.h"
#include "Tests/Auralex/Text/ScriptedDecoder.h"
#include "Tests/Auralex/Text/SpeechMini.h"
#include "Tests/Support/Failure.h"
#include "Tests/Support/RefusedThreads.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <numeric>

using namespace auralex;
using testing::ElementsAre;
using Tokens = std::vector<int>;

namespace {

const WhisperTokenizer& tokenizer() { return *SpeechMini::shared().tokenizer; }
const SpecialTokens& special() { return tokenizer().specialTokens(); }

DecodingResult decode(TextDecoder& decoder, DecodingInputs& inputs, const DecodingOptions& options,
                      const TranscriptionCallback& callback = {}) {
    GreedyTokenSampler sampler(/*temperature=*/0, special().endToken, options);
    inputs.reset(Constants::maxTokenContext);
    decoder.prefillDecoderInputs(inputs, options);
    return decoder.decodeText(scriptedWindow(), inputs, sampler, options, callback);
}

DecodingResult decode(TextDecoder& decoder, const DecodingOptions& options = {},
                      const TranscriptionCallback& callback = {}) {
    DecodingInputs inputs = decoder.prepareDecoderInputs({special().startOfTranscriptToken});
    return decode(decoder, inputs, options, callback);
}

const DecodingOptions withoutTimes{.withoutTimestamps = true};

} // namespace

TEST(TextDecoderTest, BuildsThePromptFromTheOptions) {
    const auto decoder = scriptedDecoder(writing(""));
    DecodingInputs inputs = decoder->prepareDecoderInputs(tokensOf(" one two"));
    const auto prompt = [&](const std::optional<DecodingOptions>& options) {
        decoder->prefillDecoderInputs(inputs, options);
        return tokenizer().decode(inputs.initialPrompt);
    };
    const std::string byDefault = "<|startoftranscript|><|en|><|transcribe|><|0.00|>";
    EXPECT_EQ(tokenizer().decode(inputs.initialPrompt), " one two");
    EXPECT_EQ(prompt(std::nullopt), "<|startoftranscript|>");
    EXPECT_EQ(prompt(DecodingOptions{}), byDefault);
    EXPECT_EQ(
        prompt(DecodingOptions{.task = DecodingTask::translate, .language = "pl", .withoutTimestamps = true}),
        "<|startoftranscript|><|pl|><|translate|><|notimestamps|>");
    EXPECT_EQ(prompt(DecodingOptions{.language = "nowhere"}), byDefault);
    EXPECT_EQ(prompt(DecodingOptions{.promptTokens = tokensOf("<|startoftranscript|><|0.00|>")}), byDefault)
        << "special tokens aren't earlier text";

    decoder->isModelMultilingual = false;
    EXPECT_EQ(prompt(DecodingOptions{}), "<|startoftranscript|><|0.00|>");
}

TEST(TextDecoderTest, ThePromptHasOnlyTheEndsOfLongTexts) {
    // The tokens 0 to 198, and a timestamp. The timestamp takes up room while the text is cut, but is then
    // left out. The prefix, which is cut last, gets the room of the earlier text's timestamp, but not that of
    // its own.
    Tokens text(200);
    std::iota(text.begin(), text.end(), 0);
    text.back() = special().timeTokenBegin;
    const auto decoder = scriptedDecoder(writing(""));
    DecodingInputs inputs = decoder->prepareDecoderInputs({});
    decoder->prefillDecoderInputs(inputs, DecodingOptions{.promptTokens = text, .prefixTokens = text});
    const Tokens& prompt = inputs.initialPrompt;
    constexpr int room = Constants::maxTokenContext, prefixTimestamp = 1;
    EXPECT_EQ(prompt.size(), room - 2 - prefixTimestamp) << "leaves room for a new token and the end token";
    EXPECT_EQ(prompt[0], special().startOfPreviousToken);
    EXPECT_EQ(prompt[1], 200 - (room / 2 - 1))
        << "with the token before it, earlier text gets half of the room";
    EXPECT_EQ(prompt.back(), 198);
}

TEST(TextDecoderTest, DecodesUntilTheEndToken) {
    const auto decoder = scriptedDecoder(writing("<|0.50|> one two<|2.00|>"));
    const DecodingResult result = decode(*decoder);
    EXPECT_EQ(tokenizer().decode(result.tokens),
              "<|startoftranscript|><|en|><|transcribe|><|0.50|> one two<|2.00|><|endoftext|>")
        << "the model's first timestamp replaces that of the prompt";
    EXPECT_EQ(result.tokenLogProbs.size(), result.tokens.size());
    EXPECT_EQ(result.language, "en");
    EXPECT_EQ(result.fallback, std::nullopt);
    EXPECT_EQ(result.timings->totalDecodingLoops, 7) << "one for each token but the end token";
    EXPECT_EQ(result.timings->totalKVUpdateRuns, 6) << "the last step needs no update";
}

TEST(TextDecoderTest, EachStepFillsAColumnOfTheCaches) {
    const auto decoder = scriptedDecoder(writing(" one two"));
    DecodingInputs inputs = decoder->prepareDecoderInputs({special().startOfTranscriptToken});
    decode(*decoder, inputs, {});
    // The four tokens of the prompt and the first word have filled five columns, with the values 1 to 5. The
    // second word has filled none, because only the end follows.
    const auto key = [&](std::int64_t column) {
        return inputs.keyCache[{0, valuesPerCacheColumn - 1, 0, column}];
    };
    const auto value = [&](std::int64_t column) {
        return inputs.valueCache[{0, valuesPerCacheColumn - 1, 0, column}];
    };
    EXPECT_THAT((std::vector{key(0), key(4), value(4), value(5)}), ElementsAre(1, 5, 5, 0));
    EXPECT_EQ(inputs.kvCacheUpdateMask[5], 1) << "the next column to be filled";
    EXPECT_EQ(inputs.decoderKeyPaddingMask[5], 0);
    EXPECT_EQ(inputs.decoderKeyPaddingMask[6], -10'000) << "later columns are hidden";
}

TEST(TextDecoderTest, StopsAtItsLimits) {
    const auto decoder = scriptedDecoder(repeatingOneWord());
    EXPECT_EQ(decode(*decoder, withoutTimes).tokens.size(), 224) << "the most that a window can have";
    const auto decoderWithSmallCache = scriptedDecoder(repeatingOneWord(), /*maxTokens=*/20);
    EXPECT_EQ(decode(*decoderWithSmallCache, withoutTimes).tokens.size(), 20);
    for (const int sampleLength : {3, 0})
        EXPECT_EQ(decode(*decoder, {.sampleLength = sampleLength, .withoutTimestamps = true}).tokens.size(),
                  promptLength + sampleLength + 1)
            << "the prompt, the new tokens and the end token";
}

TEST(TextDecoderTest, ReportsTextThatDoesNotFit) {
    const auto isCutShort = [](const Script& script, int maxTokens, const DecodingOptions& options) {
        return decode(*scriptedDecoder(script, maxTokens), options).isCutShort;
    };
    const Script twelveWords = writing(" one two three four five six seven eight nine ten eleven twelve");
    constexpr int needed = promptLength + 12 + 1; // with the end token
    EXPECT_TRUE(isCutShort(twelveWords, needed - 1, withoutTimes));
    EXPECT_FALSE(isCutShort(twelveWords, needed, withoutTimes));
    EXPECT_FALSE(isCutShort(twelveWords, needed - 1, {.sampleLength = 10, .withoutTimestamps = true}))
        << "the caller wants no more than ten";
    EXPECT_FALSE(isCutShort(repeatingOneWord(), 224, withoutTimes))
        << "text that repeats itself isn't cut short, but rejected";
}

TEST(TextDecoderTest, RejectsTextWithAnUnlikelyBeginning) {
    EXPECT_EQ(decode(*scriptedDecoder(writing(" one two three"))).fallback, std::nullopt);

    // Some 2200 other tokens have a score of 0, so a score of 5 is a log probability of only about -2.8.
    const auto unsure = scriptedDecoder(writing(" one two three", /*score=*/5));
    DecodingOptions options = withoutTimes;
    EXPECT_EQ(decode(*unsure, options).fallback->fallbackReason, "firstTokenLogProbThreshold");
    EXPECT_EQ(decode(*unsure, options).tokens.size(), promptLength + 1) << "only the end token is added";
    options.firstTokenLogProbThreshold = std::nullopt;
    EXPECT_EQ(decode(*unsure, options).tokens.size(), promptLength + 3 + 1) << "nothing stops the decoder";
}

TEST(TextDecoderTest, RejectsTextThatRepeatsItself) {
    EXPECT_EQ(decode(*scriptedDecoder(repeatingOneWord()), withoutTimes).fallback->fallbackReason,
              "compressionRatioThreshold");
    EXPECT_EQ(decode(*scriptedDecoder(writing(""))).fallback, std::nullopt)
        << "a window without text doesn't repeat itself";
}

TEST(TextDecoderTest, AlignmentRowsMatchTheResultsTokens) {
    // Each token of the result is heard in the audio frame with its own number: token 1 in frame 1 and so on.
    const auto scriptAfter = [](int earlierTokens) -> Script {
        return [=, text = writing(" one two three")](int position) {
            // The result doesn't have the earlier tokens, so they don't count.
            const int current = std::max(position - earlierTokens, 0), next = current + 1;
            return Prediction{.token = text(current).token, .frame = next};
        };
    };
    const auto rows = [](const DecodingResult& result) {
        std::vector<float> weights = result.cache->alignmentWeights->toFloats();
        weights.resize(result.tokens.size() * scriptedFrames);
        return weights;
    };
    const DecodingResult alone = decode(*scriptedDecoder(scriptAfter(0)));
    ASSERT_EQ(alone.tokens.size(), promptLength + 3 + 1) << "the prompt, three words and the end token";
    const std::vector<float> expected = rows(alone);
    EXPECT_EQ(expected[5 * scriptedFrames + 5], 1) << "row 5, frame 5";

    // Neither earlier text in the prompt nor the weights of an earlier decoding change anything.
    const Tokens earlierText(50, tokensOf(" four").front());
    const auto decoder = scriptedDecoder(scriptAfter(1 + 50)); // startOfPreviousToken and the earlier text
    DecodingInputs inputs = decoder->prepareDecoderInputs({special().startOfTranscriptToken});
    inputs.alignmentWeights.fill(1);
    const DecodingResult afterOtherText = decode(*decoder, inputs, {.promptTokens = earlierText});
    EXPECT_EQ(afterOtherText.tokens, alone.tokens);
    EXPECT_EQ(rows(afterOtherText), expected);
}

TEST(TextDecoderTest, ReportsProgressInOrderAndStopsOnRequest) {
    // Each step takes a while, so that the callback's answer arrives before the decoder is full.
    const auto decoder = scriptedDecoder(repeatingOneWord([](int) { platform::sleepSeconds(0.01); }));
    auto reportedLengths = std::make_shared<std::vector<std::size_t>>();
    const DecodingOptions options{.skipSpecialTokens = true, .withoutTimestamps = true};
    const auto result = decode(*decoder, options, [reportedLengths](const TranscriptionProgress& progress) {
        reportedLengths->push_back(progress.tokens.size());
        const Tokens text(progress.tokens.begin() + promptLength, progress.tokens.end());
        EXPECT_EQ(progress.text, tokenizer().decode(text));
        const bool shouldContinue = progress.tokens.size() < 8;
        return shouldContinue;
    });
    platform::waitForAllTasks();
    EXPECT_GE(result.tokens.size(), 8);
    EXPECT_LT(result.tokens.size(), 200) << "without the request, there would be 224";
    EXPECT_TRUE(std::is_sorted(reportedLengths->begin(), reportedLengths->end()));
    EXPECT_EQ(reportedLengths->front(), promptLength);
    EXPECT_EQ(reportedLengths->back(), result.tokens.size() - 1)
        << "all tokens but the end token are reported";
}

TEST(TextDecoderTest, DetectsTheLanguage) {
    constexpr float score = 3; // of Polish; the other languages have 0
    const auto decoder = scriptedDecoder(writing("<|pl|>", score));
    DecodingInputs inputs = decoder->prepareDecoderInputs({});
    GreedyTokenSampler sampler(/*temperature=*/0, special().endToken, {});
    const auto detected = decoder->detectLanguage(scriptedWindow(), inputs, sampler, {}, /*temperature=*/0);
    EXPECT_EQ(detected.language, "pl");
    const double others = double(tokenizer().allLanguageTokens().size()) - 1;
    const float logProbability = detected.languageProbs.at("pl"); // despite the field's name
    EXPECT_NEAR(logProbability, std::log(std::exp(score) / (std::exp(score) + others * std::exp(0))), 1e-3);
    EXPECT_THAT(detected.tokens, ElementsAre());
}

TEST(TextDecoderTest, ReportsWrongInputAndMissingModels) {
    const auto decoder = scriptedDecoder(writing(""));
    DecodingInputs inputs = decoder->prepareDecoderInputs({special().startOfTranscriptToken});
    const auto failure = test::failure<WhisperError>;
    EXPECT_EQ(failure([&] {
                  GreedyTokenSampler sampler(/*temperature=*/0, special().endToken, {});
                  const platform::MLFeatureValue number(std::int64_t{1});
                  decoder->decodeText(number, inputs, sampler, {}, {});
              }),
              "Input must be MLMultiArray");
    decoder->unloadModel();
    EXPECT_EQ(failure([&] { decode(*decoder, inputs, {}); }), "Unable to decode logits");
    EXPECT_EQ(failure([&] { decoder->prepareDecoderInputs({}); }), "Unable to determine kvCacheEmbedDim");
    decoder->tokenizer = nullptr;
    EXPECT_EQ(failure([&] { decode(*decoder, inputs, {}); }), "Tokenizer is unavailable");
}

TEST(TextDecoderTest, DecodesWithoutAThreadForReports) {
    const auto decoder = scriptedDecoder(writing(" one"));
    const test::RefusedThreads noThreadCanStart;
    const auto stop = [](const auto&) -> std::optional<bool> { return false; };
    const auto result = decode(*decoder, {}, stop);
    EXPECT_THAT(tokenizer().decode(result.tokens), testing::HasSubstr(" one"))
        << "nothing calls back, so nothing stops the decoder";
}
