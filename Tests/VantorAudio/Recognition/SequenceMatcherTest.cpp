#include "VantorAudio/Recognition/SequenceMatcher.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>

using namespace vantor;
using namespace vantor::SequenceMatcher;
using testing::ElementsAre;
using testing::IsEmpty;
using List = std::vector<int>;
using Match = SequenceMatch; // start in the first list, start in the second one, and length

constexpr int unlimited = 9; // longer than the lists

TEST(SequenceMatcher, FindsTheLongestOverlap) {
    EXPECT_EQ(findSuffixPrefixMatch(List{1, 2, 3, 4}, List{3, 4, 5}, unlimited), Match(2, 0, 2));
    EXPECT_EQ(findSuffixPrefixMatch(List{7, 7, 7}, List{7, 7, 7, 8}, unlimited), Match(0, 0, 3));
    EXPECT_EQ(findSuffixPrefixMatch(List{7, 7, 7}, List{7, 7, 7, 8}, /*maxOverlap=*/2), Match(1, 0, 2));
    const auto close = [](int a, int b) { return std::abs(a - b) <= 1; };
    EXPECT_EQ(findSuffixPrefixMatch(List{10, 20, 30}, List{21, 29, 40}, unlimited, close), Match(1, 0, 2));
    // A single element isn't enough.
    EXPECT_EQ(findSuffixPrefixMatch(List{1, 2, 3, 4}, List{4, 5}, unlimited), std::nullopt);
    EXPECT_EQ(findSuffixPrefixMatch(List{1, 2, 3, 4}, List{3, 4, 5}, /*maxOverlap=*/1), std::nullopt);
}

TEST(SequenceMatcher, FindsRunsNearTheBoundary) {
    // Searches the last `searched` elements of the first list for runs that begin in the first
    // `possibleStarts` elements of the second list.
    const auto find = [](const List& previous, const List& current, int searched, int possibleStarts) {
        return findBoundedSubstringMatch(previous, current, searched, possibleStarts);
    };
    const List previous{9, 1, 2, 3}, current{5, 1, 2, 3, 6};
    EXPECT_EQ(find(previous, current, /*searched=*/4, /*possibleStarts=*/2), Match(1, 1, 3));
    EXPECT_EQ(find(previous, current, /*searched=*/2, /*possibleStarts=*/3), Match(2, 2, 2));
    for (const int possibleStarts : {1, 0}) // the run begins with the second element of `current`
        EXPECT_EQ(find(previous, current, /*searched=*/4, possibleStarts), std::nullopt);
    EXPECT_EQ(find({1, 2, 8, 1, 2}, {1, 2, 1, 2}, unlimited, unlimited), Match(0, 0, 2)) << "the earliest";
    EXPECT_EQ(find({1}, {1, 2}, unlimited, unlimited), std::nullopt) << "a single element isn't enough";
}

TEST(SequenceMatcher, FindsTheLongestCommonSubsequence) {
    // Returns one match per element, even for neighbours.
    EXPECT_THAT(findLongestCommonSubsequence(List{1, 2, 3, 4}, List{0, 1, 3, 4, 9}),
                ElementsAre(Match(0, 1, 1), Match(2, 2, 1), Match(3, 3, 1)));
    EXPECT_THAT(findLongestCommonSubsequence(List{1, 2}, List{2, 1}), ElementsAre(Match(1, 0, 1)));
    EXPECT_THAT(findLongestCommonSubsequence(List{1, 2}, List{3}), IsEmpty());
}
