#include "VantorAudio/Recognition/SequenceMatcher.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>

using namespace vantor;
using namespace vantor::SequenceMatcher;
using testing::ElementsAre;
using testing::IsEmpty;
using List = std::vector<int>;

TEST(SequenceMatcher, FindsTheLongestOverlap) {
    EXPECT_EQ(findSuffixPrefixMatch(List{1, 2, 3, 4}, List{3, 4, 5}, 9), SequenceMatch(2, 0, 2));
    EXPECT_EQ(findSuffixPrefixMatch(List{7, 7, 7}, List{7, 7, 7, 8}, 9), SequenceMatch(0, 0, 3));
    EXPECT_EQ(findSuffixPrefixMatch(List{7, 7, 7}, List{7, 7, 7, 8}, 2), SequenceMatch(1, 0, 2));
    EXPECT_EQ(findSuffixPrefixMatch(List{1, 2, 3, 4}, List{4, 5}, 9), std::nullopt);
    EXPECT_EQ(findSuffixPrefixMatch(List{1, 2, 3, 4}, List{3, 4, 5}, 1), std::nullopt);
    const auto close = [](int a, int b) { return std::abs(a - b) <= 1; };
    EXPECT_EQ(findSuffixPrefixMatch(List{10, 20, 30}, List{21, 29, 40}, 9, close), SequenceMatch(1, 0, 2));
}

TEST(SequenceMatcher, FindsRunsNearTheBoundary) {
    const List previous{9, 1, 2, 3}, current{5, 1, 2, 3, 6};
    EXPECT_EQ(findBoundedSubstringMatch(previous, current, 4, 2), SequenceMatch(1, 1, 3));
    EXPECT_EQ(findBoundedSubstringMatch(previous, current, 2, 3), SequenceMatch(2, 2, 2));
    for (const int boundary : {1, 0}) // no run starts at the front
        EXPECT_EQ(findBoundedSubstringMatch(previous, current, 4, boundary), std::nullopt);
    EXPECT_EQ(findBoundedSubstringMatch(List{1, 2, 8, 1, 2}, List{1, 2, 1, 2}, 9, 9), SequenceMatch(0, 0, 2));
    EXPECT_EQ(findBoundedSubstringMatch(List{1}, List{1, 2}, 9, 9), std::nullopt);
}

TEST(SequenceMatcher, FindsTheLongestCommonSubsequence) {
    EXPECT_THAT(findLongestCommonSubsequence(List{1, 2}, List{2, 1}), ElementsAre(SequenceMatch(1, 0, 1)));
    EXPECT_THAT(findLongestCommonSubsequence(List{1, 2, 3, 4}, List{0, 1, 3, 4, 9}),
                ElementsAre(SequenceMatch(0, 1, 1), SequenceMatch(2, 2, 1), SequenceMatch(3, 3, 1)));
    EXPECT_THAT(findLongestCommonSubsequence(List{1, 2}, List{3}), IsEmpty());
}
