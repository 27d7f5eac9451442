#include "VantorAudio/Transducer/SeamGap.h"

#include <gmock/gmock.h>

using namespace vantor;

namespace {

const TokenPieces vocabulary{{1, "▁Hello"}, {2, "▁hello"}, {3, "▁big"},   {4, "ger"},
                             {5, "▁world"}, {6, "."},      {7, "▁Héllo"}, {8, ","}};
const std::optional<std::set<int>> wordStarts{{1, 2, 3, 5, 6, 7, 8}};

RecognizedTokens tokens(const std::vector<std::pair<int, int>>& idsAndFrames) {
    RecognizedTokens all;
    for (const auto& [id, frame] : idsAndFrames) all.push_back({id, frame, 0.9f, 1});
    return all;
}

} // namespace

TEST(SeamGap, InsertsOnlyWholeNewWords) {
    const SeamGap gap{100, 130, NeighborWord{"hello", 97}, {"world", 130}}, first{0, 130, {}, {"world", 130}};
    const struct {
        const char* name;
        const SeamGap& gap;
        std::vector<std::pair<int, int>> heard, candidate;
    } cases[] = {
        {"repeated neighbours go",
         gap,
         {{1, 99}, {2, 102}, {3, 106}, {4, 108}, {2, 127}, {4, 131}},
         {{3, 106}, {4, 108}}},
        {"all outside", gap, {{3, 90}, {3, 129}, {3, 140}}, {}},
        {"a neighbour's accents don't matter", gap, {{7, 103}, {3, 110}}, {{3, 110}}},
        {"the same word again, later", gap, {{2, 104}, {3, 110}}, {{2, 104}, {3, 110}}},
        {"the start of the recording", first, {{3, 0}, {4, 2}}, {{3, 0}, {4, 2}}},
        {"the rest of a word", gap, {{4, 101}, {3, 110}}, {{3, 110}}},
        {"a word's end behind the gap's", gap, {{3, 120}, {4, 129}, {5, 131}}, {{3, 120}, {4, 129}}},
        {"one sign at the end", gap, {{3, 110}, {6, 112}, {8, 113}}, {{3, 110}, {6, 112}}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(spliceCandidate(tokens(c.heard), c.gap, {wordStarts, vocabulary}), tokens(c.candidate))
            << c.name;
    // If word beginnings aren't marked, each token is a word.
    EXPECT_EQ(spliceCandidate(tokens({{4, 110}, {6, 112}}), gap, {std::nullopt, vocabulary}),
              tokens({{4, 110}, {6, 112}}));
}

TEST(SeamGap, FindsWholeAdjacentWords) {
    const WordRules rules{wordStarts, vocabulary};
    const RecognizedTokens all = tokens({{1, 10}, {3, 20}, {4, 22}, {6, 24}, {8, 40}, {5, 44}});
    const NeighborWord before = neighborWord(all, 3, -1, rules), after = neighborWord(all, 4, 1, rules);
    EXPECT_EQ(before.text, "bigger");
    EXPECT_EQ(before.timestamp, 20);
    EXPECT_EQ(after.text, "world");
    EXPECT_EQ(comparableWord(tokens({{7, 1}, {8, 2}, {99, 3}}), vocabulary), "hello#99");
}

TEST(SeamGap, RequiresHighConfidence) {
    const auto isConfident = [](const std::vector<float>& confidences) {
        RecognizedTokens all;
        for (const float confidence : confidences) all.push_back({1, 1, confidence, 1});
        return isConfidentSplice(all);
    };
    EXPECT_TRUE(isConfident({0.9f, 0.6f, 0.8f, 0.5f}));
    EXPECT_FALSE(isConfident({0.9f, 0.6f, 0.65f}));
    EXPECT_FALSE(isConfident({}));
}
