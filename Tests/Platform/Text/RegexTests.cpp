#include "Platform/Text/Regex.h"

#include <gmock/gmock.h>

using platform::Regex;
using testing::ElementsAre;

namespace {

std::vector<std::string> found(const Regex& regex, std::string_view text) {
    std::vector<std::string> result;
    for (const auto& match : regex.all(text)) result.emplace_back(match.range.in(text));
    return result;
}

TEST(RegexTests, RangesAreBytesOfTheSearchedText) {
    // One, two, three and four bytes, and a byte that isn't UTF-8.
    const std::string text = "zażółć 中文 😀x \xFFx";
    EXPECT_THAT(found(Regex("\\w+"), text), ElementsAre("zażółć", "中文", "x", "x"));
    EXPECT_THAT(found(Regex("😀|\uFFFD"), text), ElementsAre("😀", "\xFF"));
    // Like the patterns that split a text for a language model.
    EXPECT_THAT(
        found(Regex("'s| ?\\p{L}+| ?\\p{N}+| ?[^\\s\\p{L}\\p{N}]+|\\s+(?!\\S)|\\s+"), "it's  ok 12! "),
        ElementsAre("it", "'s", " ", " ok", " 12", "!", " "));

    const auto match = Regex("(x)|(ł)(y)?").first(text);
    ASSERT_TRUE(match);
    EXPECT_EQ(match->range.in(text), "ł");
    // The groups are numbered from 1, and groups[0] is group 1.
    EXPECT_FALSE(match->groups[0]);
    EXPECT_EQ(match->groups[1]->in(text), "ł");
    EXPECT_FALSE(match->groups[2]);
    EXPECT_EQ(Regex("x").first(text, match->range.end)->range.begin, text.find('x'));
    EXPECT_FALSE(Regex("x").first(text, text.size()));
}

TEST(RegexTests, ContinuesAfterEmptyMatches) {
    const std::string text = "ąbaab";
    std::vector<std::size_t> begins;
    for (const auto& match : Regex("a*").all(text)) begins.push_back(match.range.begin);
    EXPECT_THAT(begins, ElementsAre(0, 2, 3, 5, 6));
    EXPECT_EQ(Regex("").replacing("ąb", "-"), "-ą-b-");
}

TEST(RegexTests, ExpandsTemplates) {
    struct Row {
        const char *pattern, *text, *with, *expected;
    };
    // "\$" stands for "$", and "\\" for "\". A "$" without a digit and a "\" at the end stand for themselves.
    for (const Row& row :
         {Row{"\\s(\\.|n't)", "do n't .", "$1", "don't."}, Row{"(a)(b)?", "ab a", "[$2$1]", "[ba] [a]"},
          Row{"a", "cat", "$", "c$t"}, Row{"a", "ca.", R"($ 5 \$1 \\ \)", R"(c$ 5 $1 \ \.)"},
          Row{"(a)", "cat", "$12", "ca2t"}, Row{"a", "cat", "<$0$7>", "c<a>t"}})
        EXPECT_EQ(Regex(row.pattern).replacing(row.text, row.with), row.expected) << row.with;
}

TEST(RegexTests, FailureIsNotReportedAsNoMatch) {
    EXPECT_THROW(Regex("(a|b)*c").all(std::string(5'000'000, 'a')), platform::RegexError); // takes too long
    EXPECT_THROW(Regex("(").all("a"), platform::RegexError);
    // The length of a text alone is no reason to give up.
    EXPECT_EQ(Regex("(?:a|b|c|d|e|f|g|h|i|j){100}").all(std::string(4'000'000, 'j')).size(), 40'000u);
}

TEST(RegexTests, CanIgnoreLetterCase) {
    EXPECT_THAT(found(Regex("ŁÓDŹ", {.ignoreCase = true}), "w łodzi, łódź"), ElementsAre("łódź"));
}

} // namespace
