#include "Auralex/Text/LogitsFilters.h"
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>

using namespace auralex;
using testing::ElementsAre;
using Tokens = std::vector<int>;

namespace {

// The whole vocabulary: text, special tokens, and the times 0, 1 and 2.
constexpr int word = 0, space = 1, end = 2, task = 3, noTimes = 4, t0 = 5, t1 = 6, t2 = 7;
constexpr int vocabularySize = 8;

const SpecialTokens special{.endToken = end,
                            .noTimestampsToken = noTimes,
                            .specialTokenBegin = end,
                            .timeTokenBegin = t0,
                            .transcribeToken = task,
                            .translateToken = task,
                            .whitespaceToken = space};

using Scores = std::map<int, float>; ///< by token
/// With this score, text is likelier than all timestamps together. Otherwise, only these would be allowed.
const Scores likelyText = {{word, 5}};

/// Returns the tokens that may follow the given ones. All scores are 0 except those given.
Tokens allowedAfter(const Tokens& tokens, const LogitsFiltering& filter, const Scores& scores = {}) {
    const platform::MLMultiArray logits({1, 1, vocabularySize}, platform::MLMultiArrayDataType::float16);
    for (const auto& [token, score] : scores) logits.set(token, score);
    filter.filterLogits(logits, tokens);
    Tokens allowed;
    for (int token = 0; token < vocabularySize; ++token)
        if (std::isfinite(logits[token])) allowed.push_back(token);
    return allowed;
}

} // namespace

TEST(LogitsFiltersTest, SuppressesListedTokens) {
    constexpr int unknown = 4000;
    EXPECT_THAT(allowedAfter({}, SuppressTokensFilter({-1, task, word, unknown})),
                ElementsAre(space, end, noTimes, t0, t1, t2));
}

TEST(LogitsFiltersTest, TextBeginsNeitherWithASpaceNorWithItsEnd) {
    const SuppressBlankFilter filter(special, /*promptLength=*/2);
    EXPECT_THAT(allowedAfter({task, t0}, filter), ElementsAre(word, task, noTimes, t0, t1, t2));
    EXPECT_EQ(allowedAfter({task, t0, word}, filter).size(), vocabularySize) << "later, both are allowed";
}

TEST(LogitsFiltersTest, AllowsOnlyLanguageTokens) {
    const std::set<int> languages = {word, noTimes, t2}; // any tokens will do
    EXPECT_THAT(allowedAfter({task}, LanguageLogitsFilter(languages, /*promptLength=*/0)),
                testing::ElementsAreArray(languages));
}

TEST(LogitsFiltersTest, TimestampsFollowTheirRules) {
    const struct {
        const char* rule;
        Tokens text;
        Scores scores;
        Tokens allowed;
    } cases[] = {
        {"anything may come first", {}, likelyText, {word, space, end, task, t0, t1, t2}},
        {"after a start time, no other time", {t0}, likelyText, {word, space, end, task}},
        {"after text, a time must be later", {t0, word}, likelyText, {word, space, end, task, t1, t2}},
        {"after an end time, no text", {t0, word, t1}, {{end, 5}}, {end, task, t1, t2}},
        {"after the next start time, no time", {t0, word, t1, t1}, likelyText, {word, space, end, task}},
        // If all times together are likelier than any other token, only they are allowed.
        {"the times are likelier", {t0, word}, {}, {t1, t2}},
        {"a word is likelier", {t0, word}, {{word, 2}}, {word, space, end, task, t1, t2}},
        {"the end is as likely as the only possible time",
         {t0, word, t1},
         {{end, 1}, {t1, 1}, {t2, -INFINITY}},
         {end, task, t1}},
    };
    for (const auto& [rule, text, scores, allowed] : cases) {
        Tokens tokens = {task};
        tokens.insert(tokens.end(), text.begin(), text.end());
        for (const bool isMultilingual : {false, true}) {
            const TimestampRulesFilter filter(special, /*promptLength=*/1, isMultilingual);
            EXPECT_EQ(allowedAfter(tokens, filter, scores), allowed) << rule;
        }
    }
}

TEST(LogitsFiltersTest, EarlierTextDoesNotAffectTimestampRules) {
    const Tokens prompt = {word, word, space, task, t0};
    for (const bool isMultilingual : {false, true}) {
        const TimestampRulesFilter filter(special, /*promptLength=*/5, isMultilingual);
        EXPECT_THAT(allowedAfter(prompt, filter), ElementsAre(t0, t1, t2));
    }
}

TEST(LogitsFiltersTest, NoRulesBeforeAMultilingualModelHasChosenItsTask) {
    const TimestampRulesFilter filter(special, /*promptLength=*/1, /*isModelMultilingual=*/true);
    EXPECT_EQ(allowedAfter({word, word}, filter).size(), vocabularySize);
    EXPECT_THAT(allowedAfter({word, word, task}, filter), ElementsAre(t0, t1, t2));
}

TEST(LogitsFiltersTest, TheFirstSegmentEndsLaterThanThePromptsTimestamp) {
    const TimestampRulesFilter filter(special, /*promptLength=*/2, /*isModelMultilingual=*/true);
    EXPECT_THAT(allowedAfter({task, t1, word}, filter, likelyText), ElementsAre(word, space, end, task, t2));
    EXPECT_THAT(allowedAfter({task, t1}, filter, likelyText), ElementsAre(word, space, end, task, t0, t1, t2))
        << "without text, there is no segment to end";
}
