#include "TensylCore/Tokenizers/StringSplitting.h"

#include <gmock/gmock.h>

using namespace tensyl;
using platform::Regex;
using testing::ElementsAre;

TEST(StringSplitting, RemovesIsolatesOrMergesSeparators) {
    using enum SplitDelimiterBehavior;
    const Separator comma = ",", digits = Regex("\\d+");
    EXPECT_THAT(split("a,b,,c", comma, removed), ElementsAre("a", "b", "c"));
    EXPECT_THAT(split("a,b,,c", comma, isolated), ElementsAre("a", ",", "b", ",", ",", "c"));
    EXPECT_THAT(split("a,b,c", comma, mergedWithPrevious), ElementsAre("a,", "b,", "c"));
    EXPECT_THAT(split("12a345b", digits, mergedWithNext), ElementsAre("12a", "345b"));
    EXPECT_THAT(split("", comma, isolated), ElementsAre());
    EXPECT_THAT(split("ab", Regex("x*"), removed), ElementsAre("a", "b"));
}

TEST(StringSplitting, KeepsTheGroupOfAnExpression) {
    EXPECT_THAT(split("a <x> b", Regex("\\s*(<x>)\\s*|(<y>)")), ElementsAre("a", "<x>", "b"));
    EXPECT_THAT(split("a-b", Regex("-")), ElementsAre("a", "-", "b")); // no group: the separator stays
    EXPECT_THAT(split("ab", Regex("-")), ElementsAre("ab"));
}
