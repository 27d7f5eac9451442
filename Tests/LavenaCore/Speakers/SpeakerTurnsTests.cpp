#include "LavenaCore/Speakers/SpeakerTurns.h"

#include <gmock/gmock.h>

using namespace lavena;
using testing::ElementsAre;

namespace {

std::vector<int> speakers(const std::vector<SpeakerTurn>& turns) {
    std::vector<int> result;
    for (const SpeakerTurn& turn : turns) result.push_back(turn.speaker);
    return result;
}

TEST(SpeakerTurnsTests, NumbersAndMergesSegments) {
    struct {
        const char* what;
        std::vector<LabelledSegment> segments;
        double mergeGap;
        std::vector<SpeakerTurn> turns;
    } const cases[] = {
        {"the first to speak is 1, a short gap is bridged",
         {{2.5, 3, "S1"}, {0, 1, "S2"}, {1.02, 2, "S2"}},
         0.05,
         {{0, 2, 1}, {2.5, 3, 2}}},
        {"due to rounding, 1.05 - 1 is a little more than 0.05",
         {{0, 1, "A"}, {1.05, 2, "A"}},
         0.05,
         {{0, 1, 1}, {1.05, 2, 1}}},
        {"a gap of just that length merges", {{0, 1, "A"}, {1.25, 2, "A"}}, /*mergeGap=*/0.25, {{0, 2, 1}}},
        {"overlap merges to the later end", {{0, 5, "A"}, {1, 2, "A"}}, 0, {{0, 5, 1}}},
        {"somebody in between keeps turns apart",
         {{0, 1, "A"}, {1, 2, "B"}, {1.5, 3, "A"}},
         9,
         {{0, 1, 1}, {1, 2, 2}, {1.5, 3, 1}}},
        {"segments without length take no number", {{0, 0, "A"}, {2, 1, "B"}, {3, 4, "C"}}, 0, {{3, 4, 1}}},
        {"equal starts keep their order", {{0, 9, "B"}, {0, 1, "A"}}, 0, {{0, 9, 1}, {0, 1, 2}}},
    };
    for (const auto& row : cases)
        EXPECT_EQ(SpeakerTurns::numbered(row.segments, row.mergeGap), row.turns) << row.what;
}

TEST(SpeakerTurnsTests, FindsWhoTalksLongest) {
    const std::vector<SpeakerTurn> turns{{4, 6, 2}, {0, 2, 3}, {2, 4, 1}, {6, 7, 3}};
    EXPECT_EQ(SpeakerTurns::speaker(1, 7, turns), 1) << "2 s each: the lowest number";
    EXPECT_EQ(SpeakerTurns::speaker(0, 7, turns), 3) << "its turns add up";
    EXPECT_EQ(SpeakerTurns::speaker(7, 8, turns), std::nullopt) << "touching is no overlap";
}

TEST(SpeakerTurnsTests, SpeakersKeepTheirNumbers) {
    const std::vector<SpeakerTurn> before{{0, 10, 1}, {10, 20, 3}};
    EXPECT_THAT(speakers(SpeakerTurns::relabel({{10, 20, 1}, {0, 10, 2}, {30, 40, 3}}, before)),
                ElementsAre(3, 1, 4));
    // New people are numbered in the order in which they speak, whatever the order of the list.
    EXPECT_THAT(speakers(SpeakerTurns::relabel({{40, 41, 1}, {30, 31, 2}, {0, 10, 3}}, before)),
                ElementsAre(5, 4, 1));
    EXPECT_THAT(speakers(SpeakerTurns::relabel({{0, 1, 7}}, {})), ElementsAre(7)) << "nothing to match";
    EXPECT_THAT(SpeakerTurns::relabel({}, before), ElementsAre());
}

} // namespace
