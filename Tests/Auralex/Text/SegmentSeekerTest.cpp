#include "Auralex/Text/SegmentSeeker.h"

#include "Auralex/Models/Constants.h"
#include "Auralex/Models/WhisperError.h"
#include "Tests/Auralex/Text/SpeechMini.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>

using namespace auralex;
using testing::ElementsAre;
using Tokens = std::vector<int>;
using Words = std::vector<std::string>;

namespace {

const WhisperTokenizer& tokenizer() { return *SpeechMini::shared().tokenizer; }
const int timeBegin = tokenizer().specialTokens().timeTokenBegin;
const int endToken = tokenizer().specialTokens().endToken;
int T(int place) { return timeBegin + place; }

SegmentSeeking::SeekPointAndSegments seek(const DecodingResult& result, const DecodingOptions& options = {},
                                          std::int64_t currentSeek = 0) {
    return SegmentSeeker().findSeekPointAndSegments(result, options, 7, currentSeek, 480'000, 16'000,
                                                    timeBegin, tokenizer());
}

DecodingResult resultOf(const Tokens& tokens) {
    return {.tokens = tokens, .tokenLogProbs = std::vector<TokenLogProbs>(tokens.size())};
}

std::vector<WordTiming> timings(const Words& words, float duration = 0.3f) {
    std::vector<WordTiming> result;
    for (const auto& word : words) {
        const auto i = static_cast<float>(result.size());
        result.push_back({word, {static_cast<int>(result.size())}, i * duration, (i + 1) * duration, 1});
    }
    return result;
}

Words wordsOf(const std::vector<WordTiming>& timed) {
    Words words;
    for (const auto& word : timed)
        if (!word.word.empty()) words.push_back(word.word);
    return words;
}

} // namespace

TEST(SegmentSeekerTest, CutsAtPairsOfTimestamps) {
    const int a = 40, b = 41, c = 42, d = 43, end = endToken;
    struct Times {
        float start, end;
        std::size_t tokens;
    };
    const struct {
        Tokens tokens;
        std::vector<Times> segments;
        std::int64_t next;
    } cases[] = {
        {{T(0), a, b, T(50), T(50), c, T(100), end}, {{0, 1, 4}, {1, 2, 3}}, 32'000},
        {{T(0), a, b, T(50), T(50), c, d, end}, {{0, 1, 4}, {1, 1, 4}}, 480'000},
        {{T(0), a, b, T(80), T(80), end}, {{0, 1.6f, 4}}, 25'599},
        {{T(0), a, b, T(120), end}, {{0, 2.4f, 5}}, 480'000},
        {{T(0), a, b, end}, {{0, 30, 4}}, 480'000},
        {{T(7), a, b, end}, {{0, 30, 4}}, 480'000},
        {{T(0), T(0), end}, {{0, 0, 1}}, 0},
        {{end}, {{0, 30, 1}}, 480'000},
    };
    for (const auto& [tokens, expected, next] : cases) {
        SCOPED_TRACE(testing::PrintToString(tokens));
        for (const std::int64_t start : {0, 160'000}) {
            const auto found = seek(resultOf(tokens), {}, start);
            EXPECT_EQ(found.seek, start + next);
            ASSERT_EQ(found.segments->size(), expected.size());
            for (std::size_t i = 0; i < expected.size(); ++i) {
                const auto& segment = (*found.segments)[i];
                EXPECT_EQ(segment.id, 7 + std::int64_t(i));
                EXPECT_EQ(segment.seek, start);
                EXPECT_FLOAT_EQ(segment.start, float(start) / 16'000 + expected[i].start);
                EXPECT_FLOAT_EQ(segment.end, float(start) / 16'000 + expected[i].end);
                EXPECT_EQ(segment.tokens.size(), expected[i].tokens);
                EXPECT_EQ(segment.tokenLogProbs.size(), expected[i].tokens);
            }
        }
    }
}

TEST(SegmentSeekerTest, KeepsTheUsablePartOfAWindowCutShort) {
    // " Please open", a full stop, " Please open"; each token is heard for a second.
    const int please = 357, open = 507, stop = 13, end = endToken;
    const int plain = tokenizer().specialTokens().noTimestampsToken;
    const struct {
        const char* where;
        Tokens tokens;
        std::size_t kept; ///< of these tokens
        float seconds;
    } cases[] = {
        {"behind the last closed phrase",
         {T(0), please, T(100), T(100), please, open, T(200), T(220), please, end},
         7,
         4},
        {"behind one that just found its place", {T(0), please, T(100), T(100), please, T(200), end}, 6, 4},
        {"behind a sentence", {plain, please, open, stop, please, open, end}, 4, 4},
        {"a sentence that ended long ago",
         {plain, please, stop, please, open, please, open, please, open, end},
         8,
         8},
        {"a phrase that nothing closes", {T(7), please, open, please, end}, 3, 3},
    };
    for (const auto& [where, tokens, kept, seconds] : cases) {
        SCOPED_TRACE(where);
        DecodingResult result = resultOf(tokens);
        result.isCutShort = true;
        result.cache.emplace().alignmentWeights =
            platform::MLMultiArray({std::ssize(tokens), 1500}, platform::MLMultiArrayDataType::float16);
        for (std::int64_t row = 0; row < std::ssize(tokens); ++row)
            for (std::int64_t frame = row * 50; frame < (row + 1) * 50; ++frame)
                result.cache->alignmentWeights->set({row, frame}, 1);
        const auto found = seek(result, {.skipSpecialTokens = true}, 16'000);
        EXPECT_NEAR(static_cast<float>(found.seek) / 16'000, 1 + seconds, 0.03);
        EXPECT_TRUE(found.textContinues);
        std::string text;
        for (const auto& segment : *found.segments) text += segment.text;
        Tokens expected(tokens.begin(), tokens.begin() + static_cast<std::ptrdiff_t>(kept));
        std::erase_if(expected, [](int token) { return token >= endToken; });
        EXPECT_EQ(text, tokenizer().decode(expected));
        EXPECT_NEAR(found.segments->back().end, 1 + seconds, 0.03);

        result.cache.reset();
        const bool isClosed = std::any_of(tokens.begin(), tokens.end(), [](int t) { return t > T(7); });
        EXPECT_EQ(seek(result).textContinues, isClosed) << "nobody knows where the last word was heard";
    }
}

TEST(SegmentSeekerTest, SkipsSilenceUnlessTheDecoderIsSure) {
    DecodingResult result = resultOf({T(0), 40, endToken});
    result.noSpeechProb = 0.8f;
    result.avgLogProb = -0.5f;
    EXPECT_TRUE(seek(result).segments);
    result.avgLogProb = -1.5f;
    EXPECT_FALSE(seek(result).segments);
    EXPECT_EQ(seek(result, {}, 16'000).seek, 496'000);
    EXPECT_TRUE(seek(result, {.noSpeechThreshold = std::nullopt}).segments);
}

TEST(SegmentSeekerTest, AlignmentFollowsTheGreatestWeights) {
    const auto weights =
        platform::MLMultiArray::ofFloats({3, 4}, {.5, .5, 0, 0, 0, 0, .5, .25, 0, 0, 0, .25});
    const auto path = SegmentSeeker().dynamicTimeWarping(weights);
    EXPECT_THAT(path.textIndices, ElementsAre(0, 0, 1, 1, 1, 2));
    EXPECT_THAT(path.timeIndices, ElementsAre(0, 1, 1, 2, 3, 3));
    EXPECT_THROW(SegmentSeeker().dynamicTimeWarping(platform::MLMultiArray::ofFloats({2}, {1, 2})),
                 WhisperError);
}

TEST(SegmentSeekerTest, MergesPunctuationWithWords) {
    const struct {
        Words words, expected;
    } cases[] = {
        {{" (", "Hello", ","}, {" (Hello,"}},
        {{"Hi", "!", "\""}, {"Hi!\""}},
        {{" said", " \"", "(", "Yes", ".", ")", "\"", " and"}, {" said", " \"(Yes.)\"", " and"}},
        {{"\"", "Hi", " you"}, {"Hi", " you"}},
        {{" I", "-", " I", " think"}, {" I-", " I", " think"}},
        {{" well", "...", " no"}, {" well", "...", " no"}},
    };
    for (const auto& [words, expected] : cases) {
        const auto merged = SegmentSeeker().mergePunctuations(
            timings(words), Constants::defaultPrependPunctuations, Constants::defaultAppendPunctuations);
        EXPECT_EQ(wordsOf(merged), expected);
        Tokens tokens;
        for (const auto& word : merged) tokens.insert(tokens.end(), word.tokens.begin(), word.tokens.end());
        EXPECT_EQ(tokens.size(), words.size()) << "every token stays";
    }
    const auto hello = SegmentSeeker().mergePunctuations(timings({" (", "Hello", ","}), "(", ",").front();
    EXPECT_FLOAT_EQ(hello.start, 0.3f);
    EXPECT_FLOAT_EQ(hello.end, 0.6f);
}

TEST(SegmentSeekerTest, ShortensLongWordsAtTheEndsOfSentences) {
    const SegmentSeeker seeker;
    auto words = timings({"a", "b", "c", "d"});
    const float ends[] = {0.2f, 0.4f, 0, 1.2f};
    for (std::size_t i = 0; i < 4; ++i) words[i].start = 0, words[i].end = ends[i];
    EXPECT_FLOAT_EQ(seeker.calculateWordDurationConstraints(words).median, 0.4f);
    EXPECT_FLOAT_EQ(seeker.calculateWordDurationConstraints(words).max, 0.8f);
    EXPECT_FLOAT_EQ(seeker.calculateWordDurationConstraints(timings({"a", "b"}, 2)).max, 1.4f);
    EXPECT_EQ(seeker.calculateWordDurationConstraints({}).max, 0);

    const auto cut =
        seeker.truncateLongWordsAtSentenceBoundaries(timings({"Stop", ".", " Then", " go"}, 2), 0.8f);
    EXPECT_FLOAT_EQ(cut[0].end, 2);
    EXPECT_FLOAT_EQ(cut[1].end, 2.8f);
    EXPECT_FLOAT_EQ(cut[2].start, 5.2f);
    EXPECT_FLOAT_EQ(cut[3].start, 6);
}

TEST(SegmentSeekerTest, SegmentsTakeTheTimesOfTheirWords) {
    const auto update = [](std::vector<TranscriptionSegment> segments, const std::vector<WordTiming>& words,
                           float lastSpeech) {
        return SegmentSeeker().updateSegmentsWithWordTimings(std::move(segments), words, 0, lastSpeech, 0.4f,
                                                             0.8f, tokenizer());
    };
    const struct {
        const char* rule;
        WordTiming word;
        float wordStart, segmentStart;
    } cases[] = {
        {"the segment follows a word near its start", {" a", {40}, 4.8f, 5.3f, 1}, 4.8f, 4.8f},
        {"a word that reaches far back is cut", {" a", {40}, 4, 5.3f, 1}, 4.9f, 5},
        {"a short word begins earlier", {" a", {40}, 5.3f, 5.32f, 1}, 5.3f, 5.3f},
    };
    for (const auto& [rule, word, wordStart, segmentStart] : cases) {
        const auto segment = update({{.start = 5, .end = 5.4f, .tokens = {40}}}, {word}, 4).front();
        EXPECT_FLOAT_EQ(segment.words->front().start, wordStart) << rule;
        EXPECT_FLOAT_EQ(segment.start, segmentStart) << rule;
    }
    const auto two = update({{.start = 0, .end = 2, .tokens = {40, 41}}},
                            {{" a", {40}, 0.5f, 1, 0.819f}, {" b", {41}, 1.3f, 1.32f, 1}}, 0);
    EXPECT_FLOAT_EQ(two[0].words->at(1).start, 1.1f) << "half the median earlier, as there is room";
    EXPECT_FLOAT_EQ(two[0].words->at(0).probability, 0.82f);
    EXPECT_FLOAT_EQ(two[0].end, 1.32f);

    // The dash has lost its text, but not its place in the first segment.
    const auto split = update({{.start = 0, .end = 1, .tokens = {T(0), 40, 41, T(50)}},
                               {.start = 1, .end = 2, .tokens = {T(50), 42, T(100)}}},
                              {{"", {T(0)}, 0, 0, 1},
                               {" a", {40}, 0, 0.5f, 1},
                               {"", {41}, 0.5f, 1, 1},
                               {"<>", {T(50), T(50)}, 1, 1, 1},
                               {" c", {42}, 1, 2, 1}},
                              0);
    EXPECT_THAT(wordsOf(*split[0].words), ElementsAre(" a"));
    EXPECT_THAT(wordsOf(*split[1].words), ElementsAre(" c"));
}

TEST(SegmentSeekerTest, TimesWordsByTheirAlignment) {
    // " Please open" and a full stop, each token heard for ten frames.
    const Tokens text = {357, 507, 13};
    TranscriptionSegment segment{.start = 0, .end = 2, .tokens = text};
    for (const int token : text) segment.tokenLogProbs.emplace_back(token, -0.2f);
    const auto count = std::ssize(text);
    platform::MLMultiArray weights({count + 5, 100}, platform::MLMultiArrayDataType::float16);
    for (std::int64_t row = 0; row < count; ++row)
        for (std::int64_t frame = row * 10; frame < (row + 1) * 10; ++frame) weights.set({row, frame}, 1);
    const auto timed = [&](const platform::MLMultiArray& alignment) {
        return SegmentSeeker()
            .addWordTimestamps({segment}, alignment, tokenizer(), 16'000, "(", ".", 1)
            .front();
    };
    const auto words = *timed(weights).words;
    EXPECT_THAT(wordsOf(words), ElementsAre(" Please", " open."));
    EXPECT_NEAR(words[0].start, 1, 0.021);
    EXPECT_NEAR(words[1].start, words[0].end, 0.001);
    EXPECT_NEAR(words[1].end, 1.4, 0.021) << "without the full stop's time";
    EXPECT_FLOAT_EQ(words[0].probability, 0.82f);
    EXPECT_THROW(timed(platform::MLMultiArray({1, 100}, platform::MLMultiArrayDataType::float16)),
                 WhisperError);

    segment.tokenLogProbs.clear();
    EXPECT_EQ(timed(weights).words->front().probability, 1) << "unknown log probabilities count as 0";
    segment.tokens.resize(1);
    EXPECT_TRUE(timed(weights).words->empty()) << "one word alone can't be aligned";
}
