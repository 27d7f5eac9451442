#include "LavenaCore/Speakers/DiarizationScore.h"

#include <gmock/gmock.h>

using namespace lavena;

namespace {

using Matrix = std::vector<std::vector<std::int64_t>>;
using Pairs = std::vector<std::pair<std::size_t, std::size_t>>;

TEST(DiarizationScoreTests, AssignsEachSpeakerToOneLabel) {
    const auto withMoreRows = [](Matrix matrix, std::size_t count) {
        matrix.insert(matrix.end(), count, std::vector<std::int64_t>(matrix.front().size()));
        return matrix;
    };
    struct {
        Matrix matrix;
        std::int64_t total;
        Pairs pairs;
    } const cases[] = {
        {{}, 0, {}},
        {{{0, 0}, {0, 0}}, 0, {}},
        {{{5, 5}}, 5, {{0, 0}}},
        {{{2}, {2}}, 2, {{1, 0}}}, // in a tie, the later row wins
        {{{5, 4}, {4, 0}}, 8, {{0, 1}, {1, 0}}},
        // For up to eight rows, all pairings are tried. For more, the largest cell is paired first.
        {withMoreRows({{5, 4}, {4, 0}}, 6), 8, {{0, 1}, {1, 0}}},
        {withMoreRows({{5, 4}, {4, 0}}, 7), 5, {{0, 0}}},
    };
    for (const auto& row : cases)
        EXPECT_EQ(DiarizationScore::bestAssignment(row.matrix),
                  (DiarizationScore::Assignment{row.total, row.pairs}))
            << testing::PrintToString(row.matrix);
}

TEST(DiarizationScoreTests, ComparesFrameByFrame) {
    struct {
        const char* what;
        std::vector<LabelledSegment> reference;
        std::vector<SpeakerTurn> found;
        double step;
        /// Shares of correct, confused and missed frames; number of speakers expected and found
        DiarizationScore score;
    } const cases[] = {
        {"nothing", {}, {}, 0.01, {0, 0, 0, 0, 0, {}}},
        {"all right", {{0, 10, "A"}}, {{0, 10, 1}}, 0.01, {1, 0, 0, 1, 1, {{"A", 1}}}},
        {"half of it", {{0, 10, "A"}}, {{0, 5, 1}}, 0.01, {0.5, 0, 0.5, 1, 1, {{"A", 1}}}},
        {"overlap isn't scored, numbers needn't be in order",
         {{0, 6, "A"}, {4, 10, "B"}},
         {{0, 5, 7}, {5, 9, 3}},
         1,
         {0.875, 0, 0.125, 2, 2, {{"A", 7}, {"B", 3}}}},
        {"one speaker found instead of two: the later label wins the tie",
         {{0, 2, "A"}, {2, 4, "B"}},
         {{0, 4, 1}},
         1,
         {0.5, 0.5, 0, 2, 1, {{"B", 1}}}},
        {"a frame whose centre is where A ends and B begins counts for B",
         {{0, 0.5, "A"}, {0.5, 1, "B"}},
         {{0, 1, 1}},
         1,
         {1, 0, 0, 2, 1, {{"B", 1}}}},
    };
    for (const auto& row : cases)
        EXPECT_EQ(DiarizationScore::compute(row.reference, row.found, row.step), row.score) << row.what;
}

} // namespace
