#include "Auralex/Text/SegmentSeeker.h"

#include "Auralex/Models/Constants.h"
#include "Auralex/Models/WhisperError.h"
#include "Tests/Auralex/Text/SpeechMini.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>

using namespace auralex;
using platform::MLMultiArray;
using testing::ElementsAre;
using Words = std::vector<std::string>;

namespace {

const WhisperTokenizer& tokenizer() { return *SpeechMini::shared().tokenizer; }

constexpr std::int64_t second = 16'000, windowLength = 30 * second; // in samples
constexpr std::int64_t earlierSegments = 7;                         // their number; new ids continue from it

SegmentSeeking::SeekPointAndSegments findSegments(const DecodingResult& result,
                                                  const DecodingOptions& options = {},
                                                  std::int64_t windowStart = 0) {
    return SegmentSeeker().findSeekPointAndSegments(result, options, earlierSegments, windowStart,
                                                    windowLength, /*sampleRate=*/16'000,
                                                    tokenizer().specialTokens().timeTokenBegin, tokenizer());
}

/// Returns the result of a decoder that has written this text.
DecodingResult resultOf(const std::string& text) {
    const std::vector<int> tokens = tokensOf(text);
    return {.tokens = tokens, .tokenLogProbs = std::vector<TokenLogProbs>(tokens.size())};
}

/// Returns the decoder's alignment weights for tokens that are heard one after the other. A frame is 0.02 s.
MLMultiArray alignment(std::size_t tokenCount, std::int64_t framesPerToken) {
    MLMultiArray weights({Constants::maxTokenContext, 1500}, platform::MLMultiArrayDataType::float16);
    for (std::int64_t token = 0; token < std::int64_t(tokenCount); ++token)
        for (std::int64_t i = 0; i < framesPerToken; ++i) weights.set({token, token * framesPerToken + i}, 1);
    return weights;
}

WordTiming word(const std::string& text, float start, float end, float probability = 1) {
    return {text, tokensOf(text), start, end, probability};
}

/// Returns words that follow each other without a pause.
std::vector<WordTiming> wordsWithoutPauses(const Words& texts, float duration) {
    std::vector<WordTiming> words;
    for (const auto& text : texts) {
        const float start = static_cast<float>(words.size()) * duration;
        words.push_back(word(text, start, start + duration));
    }
    return words;
}

/// Returns the texts of the words, without empty ones.
Words textsOf(const std::vector<WordTiming>& words) {
    Words texts;
    for (const auto& word : words)
        if (!word.word.empty()) texts.push_back(word.word);
    return texts;
}

constexpr float typicalDuration = 0.4f; // of a word

std::vector<TranscriptionSegment> withWords(std::vector<TranscriptionSegment> segments,
                                            const std::vector<WordTiming>& words, float endOfEarlierSpeech) {
    return SegmentSeeker().updateSegmentsWithWordTimings(std::move(segments), words, /*windowStart=*/0,
                                                         endOfEarlierSpeech, typicalDuration,
                                                         2 * typicalDuration, tokenizer());
}

} // namespace

TEST(SegmentSeekerTest, CutsBetweenTwoTimestamps) {
    struct Segment {
        const char* text;
        float start, end;
    };
    const struct {
        const char* what;
        std::vector<Segment> segments;
        const char* rest;        ///< what the window's text has after these segments
        std::int64_t nextWindow; ///< its distance from this one, in samples
    } cases[] = {
        {"two segments",
         {{"<|0.00|> one two<|1.00|>", 0, 1}, {"<|1.00|> three<|2.00|>", 1, 2}},
         "<|endoftext|>",
         2 * second},
        {"without an end time, the last of several segments ends where it begins",
         {{"<|0.00|> one two<|1.00|>", 0, 1}, {"<|1.00|> three four<|endoftext|>", 1, 1}},
         "",
         windowLength},
        {"a start without text is left for the next window",
         {{"<|0.00|> one two<|1.60|>", 0, 1.6f}},
         "<|1.60|><|endoftext|>",
         25'599}, // 1.6 s, less a sample that is lost by rounding
        {"one segment", {{"<|0.00|> one two<|2.40|><|endoftext|>", 0, 2.4f}}, "", windowLength},
        {"without an end time, a single segment fills the window",
         {{"<|0.00|> one two<|endoftext|>", 0, 30}},
         "",
         windowLength},
        {"even if it begins later", {{"<|1.00|> one two<|endoftext|>", 0, 30}}, "", windowLength},
        // Here, the caller makes sure that the next window begins later.
        {"times without text", {{"<|0.00|>", 0, 0}}, "<|0.00|><|endoftext|>", 0},
        {"nothing", {{"<|endoftext|>", 0, 30}}, "", windowLength},
    };
    for (const auto& [what, expected, rest, nextWindow] : cases) {
        SCOPED_TRACE(what);
        std::string text;
        for (const Segment& segment : expected) text += segment.text;
        for (const int startSeconds : {0, 10}) {
            const std::int64_t start = startSeconds * second;
            const auto found = findSegments(resultOf(text + rest), {}, start);
            EXPECT_EQ(found.seek, start + nextWindow);
            ASSERT_EQ(found.segments->size(), expected.size());
            for (std::size_t i = 0; i < expected.size(); ++i) {
                const auto& segment = (*found.segments)[i];
                EXPECT_EQ(segment.id, earlierSegments + std::int64_t(i));
                EXPECT_EQ(segment.seek, start);
                EXPECT_FLOAT_EQ(segment.start, float(startSeconds) + expected[i].start);
                EXPECT_FLOAT_EQ(segment.end, float(startSeconds) + expected[i].end);
                EXPECT_EQ(segment.tokens, tokensOf(expected[i].text));
                EXPECT_EQ(segment.tokenLogProbs.size(), segment.tokens.size());
            }
        }
    }
}

TEST(SegmentSeekerTest, KeepsTheUsablePartOfATextThatIsCutShort) {
    const struct {
        const char* usablePart;
        const char* text; ///< each token, even a special one or a full stop, is heard for a second
        const char* expectedText;
        float seconds; ///< length of the usable part: its last end time, or else the number of its tokens
        bool hasEndTime;
    } cases[] = {
        {"up to the last end time", "<|0.00|> one<|2.00|><|2.00|> two three<|4.00|><|4.40|> four",
         " one two three", 4, true},
        {"up to the last end time, after which there is nothing", "<|0.00|> one<|2.00|><|2.00|> two<|4.00|>",
         " one two", 4, true},
        {"up to the full stop", "<|notimestamps|> one two. three four", " one two.", 4, false},
        {"all but the last word, as the full stop is in the first half",
         "<|notimestamps|> one. two three four five six seven", " one. two three four five six", 8, false},
        {"all but the last word, as there is only a start time", "<|1.00|> one two three", " one two", 3,
         false},
    };
    for (const auto& [usablePart, text, expectedText, seconds, hasEndTime] : cases) {
        SCOPED_TRACE(usablePart);
        DecodingResult result = resultOf(std::string(text) + "<|endoftext|>");
        result.isCutShort = true;
        constexpr int framesPerSecond = 50;
        result.cache.emplace().alignmentWeights = alignment(result.tokens.size(), framesPerSecond);
        const auto found = findSegments(result, {.skipSpecialTokens = true}, /*windowStart=*/1 * second);
        EXPECT_NEAR(static_cast<float>(found.seek) / second, 1 + seconds, 0.03);
        EXPECT_TRUE(found.isTextIncomplete);
        std::string foundText;
        for (const auto& segment : *found.segments) foundText += segment.text;
        EXPECT_EQ(foundText, expectedText);
        EXPECT_NEAR(found.segments->back().end, 1 + seconds, 0.03);

        result.cache.reset(); // and with it the alignment weights
        EXPECT_EQ(findSegments(result).isTextIncomplete, hasEndTime)
            << "without alignment weights, the text is only cut at an end time";
    }
}

TEST(SegmentSeekerTest, SkipsSilenceUnlessTheDecoderIsSure) {
    DecodingResult result = resultOf("<|0.00|> one<|endoftext|>");
    result.noSpeechProb = 0.8f; // the threshold is 0.6
    result.avgLogProb = -0.5f;  // the threshold is -1
    EXPECT_TRUE(findSegments(result).segments);
    result.avgLogProb = -1.5f;
    EXPECT_FALSE(findSegments(result).segments);
    EXPECT_EQ(findSegments(result, {}, /*windowStart=*/1 * second).seek, second + windowLength);
    EXPECT_TRUE(findSegments(result, {.noSpeechThreshold = std::nullopt}).segments);
}

TEST(SegmentSeekerTest, AlignmentFollowsTheGreatestWeights) {
    // One row for each token, and one column for each audio frame.
    const auto weights = MLMultiArray::ofFloats({3, 4}, {.5, .5, 0, 0,  //
                                                         0, 0, .5, .25, //
                                                         0, 0, 0, .25});
    const auto path = SegmentSeeker().dynamicTimeWarping(weights);
    EXPECT_THAT(path.textIndices, ElementsAre(0, 0, 1, 1, 1, 2));
    EXPECT_THAT(path.timeIndices, ElementsAre(0, 1, 1, 2, 3, 3));
    EXPECT_THROW(SegmentSeeker().dynamicTimeWarping(MLMultiArray::ofFloats({2}, {1, 2})), WhisperError);
}

TEST(SegmentSeekerTest, MergesPunctuationWithWords) {
    const auto merge = [](const Words& words) {
        return SegmentSeeker().mergePunctuations(wordsWithoutPauses(words, /*duration=*/1),
                                                 Constants::defaultPrependPunctuations,
                                                 Constants::defaultAppendPunctuations);
    };
    const struct {
        Words words, expected;
    } cases[] = {
        {{" (", "Hello", ","}, {" (Hello,"}},
        {{"Hi", "!", "\""}, {"Hi!\""}},
        {{" said", " \"", "(", "Yes", ".", ")", "\"", " and"}, {" said", " \"(Yes.)\"", " and"}},
        // A mark without a space before it belongs to the previous word. If there is none, the mark becomes a
        // word without text, which textsOf() leaves out.
        {{"\"", "Hi", " you"}, {"Hi", " you"}},
        {{" I", "-", " I", " think"}, {" I-", " I", " think"}},
        {{" well", "...", " no"}, {" well", "...", " no"}}, // only single marks are merged
    };
    for (const auto& [words, expected] : cases) {
        const auto merged = merge(words);
        EXPECT_EQ(textsOf(merged), expected);
        std::size_t tokenCount = 0, expectedCount = 0;
        for (const auto& word : merged) tokenCount += word.tokens.size();
        for (const auto& word : words) expectedCount += tokensOf(word).size();
        EXPECT_EQ(tokenCount, expectedCount) << "every token stays";
    }
    const WordTiming hello = merge({" (", "Hello", ","}).front();
    EXPECT_FLOAT_EQ(hello.start, 1) << "without the marks' times";
    EXPECT_FLOAT_EQ(hello.end, 2);
}

TEST(SegmentSeekerTest, AWordLastsAtMostTwiceTheMedian) {
    const auto limits = [](const std::vector<float>& durations) {
        std::vector<WordTiming> words;
        for (const float duration : durations) words.push_back({.start = 0, .end = duration});
        return SegmentSeeker().calculateWordDurationConstraints(words);
    };
    EXPECT_FLOAT_EQ(limits({0.2f, 0.4f, 0, 1.2f}).median, 0.4f) << "the 0 doesn't count";
    EXPECT_FLOAT_EQ(limits({0.2f, 0.4f, 0, 1.2f}).max, 2 * 0.4f);
    EXPECT_FLOAT_EQ(limits({2, 2}).max, 2 * 0.7f) << "the median counts as 0.7 s at most";
    EXPECT_EQ(limits({}).max, 0);
}

TEST(SegmentSeekerTest, ShortensLongWordsAtTheEndsOfSentences) {
    // The full stop and the word after it make room for a pause between them.
    constexpr float maxDuration = 0.8f;
    const auto cut = SegmentSeeker().truncateLongWordsAtSentenceBoundaries(
        wordsWithoutPauses({"Stop", ".", " Then", " go"}, /*duration=*/2), maxDuration);
    EXPECT_FLOAT_EQ(cut[0].end, 2);
    EXPECT_FLOAT_EQ(cut[1].end, 2 + maxDuration);
    EXPECT_FLOAT_EQ(cut[2].start, 6 - maxDuration);
    EXPECT_FLOAT_EQ(cut[3].start, 6);
}

TEST(SegmentSeekerTest, ASegmentBeginsWithItsFirstWord) {
    const struct {
        const char* rule;
        float wordStart, wordEnd;
        float newWordStart, newSegmentStart;
    } cases[] = {
        {"the segment begins with its word", 4.8f, 5.3f, 4.8f, 4.8f},
        {"unless the word begins more than 0.5 s before the segment; then the word is shortened", 4, 5.3f,
         5.3f - typicalDuration, 5},
        {"a very short first word stays as it is", 5.3f, 5.32f, 5.3f, 5.3f},
    };
    for (const auto& [rule, wordStart, wordEnd, newWordStart, newSegmentStart] : cases) {
        const auto segment = withWords({{.start = 5, .end = 5.4f, .tokens = tokensOf(" one")}},
                                       {word(" one", wordStart, wordEnd)}, /*endOfEarlierSpeech=*/4)
                                 .front();
        EXPECT_FLOAT_EQ(segment.words->front().start, newWordStart) << rule;
        EXPECT_FLOAT_EQ(segment.start, newSegmentStart) << rule;
    }
}

TEST(SegmentSeekerTest, AVeryShortWordBeginsInTheGapBeforeIt) {
    const auto segment = withWords({{.start = 0, .end = 2, .tokens = tokensOf(" one two")}},
                                   {word(" one", 0.5f, 1, /*probability=*/0.819f), word(" two", 1.3f, 1.32f)},
                                   /*endOfEarlierSpeech=*/0)
                             .front();
    EXPECT_FLOAT_EQ(segment.words->at(1).start, 1.3f - typicalDuration / 2);
    EXPECT_FLOAT_EQ(segment.words->at(0).probability, 0.82f) << "rounded";
    EXPECT_FLOAT_EQ(segment.end, 1.32f) << "the end of its last word";
}

TEST(SegmentSeekerTest, AssignsWordsToSegmentsByCountingTextTokens) {
    WordTiming markWithoutText = word(".", 0.5f, 1); // no segment gets this mark, but its token counts
    markWithoutText.word.clear();
    const auto segments = withWords({{.start = 0, .end = 1, .tokens = tokensOf("<|0.00|> one.<|1.00|>")},
                                     {.start = 1, .end = 2, .tokens = tokensOf("<|1.00|> two<|2.00|>")}},
                                    {word("<|0.00|>", 0, 0), word(" one", 0, 0.5f), markWithoutText,
                                     word("<|1.00|><|1.00|>", 1, 1), word(" two", 1, 2)},
                                    /*endOfEarlierSpeech=*/0);
    EXPECT_THAT(textsOf(*segments[0].words), ElementsAre(" one"));
    EXPECT_THAT(textsOf(*segments[1].words), ElementsAre(" two"));
}

TEST(SegmentSeekerTest, TimesWordsByTheirAlignment) {
    TranscriptionSegment segment{.start = 0, .end = 2, .tokens = tokensOf(" Please open.")};
    for (const int token : segment.tokens) segment.tokenLogProbs.emplace_back(token, -0.2f);
    const auto timed = [&](const MLMultiArray& weights) {
        return SegmentSeeker()
            .addWordTimestamps({segment}, weights, tokenizer(), /*windowStart=*/1 * second,
                               /*prependPunctuations=*/"(", /*appendPunctuations=*/".",
                               /*lastSpeechTimestamp=*/1)
            .front();
    };
    const MLMultiArray weights = alignment(segment.tokens.size(), /*framesPerToken=*/10); // 0.2 s
    const auto words = *timed(weights).words;
    EXPECT_THAT(textsOf(words), ElementsAre(" Please", " open."));
    EXPECT_NEAR(words[0].start, 1, 0.021);
    EXPECT_NEAR(words[1].start, words[0].end, 0.001);
    EXPECT_NEAR(words[1].end, 1 + 2 * 0.2, 0.021) << "without the full stop's time";
    EXPECT_FLOAT_EQ(words[0].probability, 0.82f) << "exp(-0.2), rounded";
    const MLMultiArray tooFewRows({1, 100}, platform::MLMultiArrayDataType::float16);
    EXPECT_THROW(timed(tooFewRows), WhisperError);

    segment.tokenLogProbs.clear();
    EXPECT_EQ(timed(weights).words->front().probability, 1) << "exp(0), as the log probability is unknown";
    segment.tokens.resize(1);
    EXPECT_TRUE(timed(weights).words->empty()) << "one word alone can't be aligned";
}
