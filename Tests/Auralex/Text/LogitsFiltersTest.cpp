#include "Auralex/Text/LogitsFilters.h"
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>

using namespace auralex;
using testing::ElementsAre;
using Tokens = std::vector<int>;

namespace {

/// Ten tokens: text 0 to 3, the end 4, others, and timestamps from 7 on.
const SpecialTokens special{.endToken = 4,
                            .noTimestampsToken = 6,
                            .specialTokenBegin = 4,
                            .timeTokenBegin = 7,
                            .transcribeToken = 5,
                            .translateToken = 5,
                            .whitespaceToken = 2};

/// Returns the tokens that are left. All scores are 0 except those given.
Tokens survivors(const LogitsFiltering& filter, const Tokens& tokens,
                 const std::map<int, float>& scores = {}) {
    const platform::MLMultiArray logits({1, 1, 10}, platform::MLMultiArrayDataType::float16);
    for (const auto& [token, score] : scores) logits.set(token, score);
    filter.filterLogits(logits, tokens);
    Tokens left;
    for (int token = 0; token < 10; ++token)
        if (std::isfinite(logits[token])) left.push_back(token);
    return left;
}

} // namespace

TEST(LogitsFiltersTest, SuppressesListedTokens) {
    EXPECT_THAT(survivors(SuppressTokensFilter({-1, 3, 0, 4000}), {}), ElementsAre(1, 2, 4, 5, 6, 7, 8, 9));
}

TEST(LogitsFiltersTest, SuppressesBlanksOnlyAtTheStart) {
    const SuppressBlankFilter filter(special, 2);
    EXPECT_THAT(survivors(filter, {5, 7}), ElementsAre(0, 1, 3, 5, 6, 7, 8, 9));
    EXPECT_EQ(survivors(filter, {5, 7, 1}).size(), 10);
}

TEST(LogitsFiltersTest, AllowsOnlyLanguageTokens) {
    EXPECT_THAT(survivors(LanguageLogitsFilter({0, 6, 9}, 0), {5}), ElementsAre(0, 6, 9));
}

TEST(LogitsFiltersTest, TimestampsFollowTheirRules) {
    // A likely token keeps the timestamps' joint probability from ruling out the rest.
    const std::map<int, float> likely = {{1, 5}};
    const struct {
        const char* rule;
        Tokens sampled;
        std::map<int, float> scores;
        Tokens expected;
    } cases[] = {
        {"anything may begin, but the token for no timestamps", {}, likely, {0, 1, 2, 3, 4, 5, 7, 8, 9}},
        {"after an opening one comes text", {7}, likely, {0, 1, 2, 3, 4, 5}},
        {"after text, only later times", {7, 1}, likely, {0, 1, 2, 3, 4, 5, 8, 9}},
        {"a closing one is repeated or the text ends", {7, 1, 8}, {{4, 5}}, {4, 5, 8, 9}},
        {"after a pair comes text", {7, 1, 8, 8}, likely, {0, 1, 2, 3, 4, 5}},
        {"times are the likelier together", {7, 1}, {}, {8, 9}},
        {"a single token is likelier than all times", {7, 1}, {{1, 2}}, {0, 1, 2, 3, 4, 5, 8, 9}},
        {"as likely is not likelier", {7, 1, 8}, {{4, 1}, {8, 1}, {9, -INFINITY}}, {4, 5, 8}},
    };
    for (const auto& [rule, sampled, scores, expected] : cases) {
        Tokens tokens = {5};
        tokens.insert(tokens.end(), sampled.begin(), sampled.end());
        EXPECT_EQ(survivors(TimestampRulesFilter(special, 1, false), tokens, scores), expected) << rule;
        EXPECT_EQ(survivors(TimestampRulesFilter(special, 1, true), tokens, scores), expected) << rule;
    }
}

TEST(LogitsFiltersTest, EarlierTextDoesNotAffectTimestampRules) {
    for (const bool isMultilingual : {false, true})
        EXPECT_THAT(survivors(TimestampRulesFilter(special, 5, isMultilingual), {0, 1, 2, 5, 7}),
                    ElementsAre(7, 8, 9));
}

TEST(LogitsFiltersTest, NoRulesBeforeAMultilingualModelHasChosenItsTask) {
    const TimestampRulesFilter filter(special, 1, true);
    EXPECT_EQ(survivors(filter, {0, 1}).size(), 10);
    EXPECT_THAT(survivors(filter, {0, 1, 5}), ElementsAre(7, 8, 9));
}

TEST(LogitsFiltersTest, TheFirstSegmentEndsAfterThePromptsTimestamp) {
    const std::map<int, float> likely = {{1, 5}};
    const TimestampRulesFilter filter(special, 2, true); // the prompt: the task and a time
    EXPECT_THAT(survivors(filter, {5, 8}, likely), ElementsAre(0, 1, 2, 3, 4, 5, 7, 8, 9));
    EXPECT_THAT(survivors(filter, {5, 8, 1}, likely), ElementsAre(0, 1, 2, 3, 4, 5, 9));
}
