#include "VantorAudio/Transducer/SeamGap.h"

#include <gmock/gmock.h>

using namespace vantor;

namespace {

enum Token { capitalHello = 1, hello, accentedHello, big, ger, world, fullStop, comma };
const TokenPieces vocabulary{{capitalHello, "▁Hello"},
                             {hello, "▁hello"},
                             {accentedHello, "▁Héllo"},
                             {big, "▁big"},
                             {ger, "ger"},
                             {world, "▁world"},
                             {fullStop, "."},
                             {comma, ","}};
/// All but "ger", which continues a word.
const std::optional<std::set<int>> wordStartsAndPunctuation{
    {capitalHello, hello, accentedHello, big, world, fullStop, comma}};

RecognizedTokens tokens(const std::vector<std::pair<int, int>>& idsAndFrames) {
    RecognizedTokens all;
    for (const auto& [id, frame] : idsAndFrames)
        all.push_back({.token = id, .timestamp = frame, .confidence = 0.9f, .duration = 1});
    return all;
}

} // namespace

TEST(SeamGap, InsertsOnlyWholeNewWords) {
    // The text so far is "hello world", with a gap between the words.
    constexpr int helloFrame = 97, gapStart = 100, gapEnd = 130;
    constexpr int jitter = 6; // equal words up to this many frames apart are the same one
    SeamGap gap{.startFrame = gapStart,
                .endFrame = gapEnd,
                .leadWord = NeighborWord{"hello", helloFrame},
                .tailWord = {"world", gapEnd}};
    const struct {
        const char* name;
        std::vector<std::pair<int, int>> heard, inserted; ///< tokens with their frames
    } cases[] = {
        {"drops words outside the gap", {{big, gapStart - 10}, {big, gapEnd + 10}}, {}},
        {"drops a word that begins in the gap's last frame", {{big, gapEnd - 1}}, {}},
        {"drops a word that ends after the gap", {{big, 110}, {big, 127}, {ger, gapEnd + 1}}, {{big, 110}}},
        {"keeps a word that ends in the gap's last frame",
         {{big, 120}, {ger, gapEnd - 1}, {world, gapEnd + 1}},
         {{big, 120}, {ger, gapEnd - 1}}},
        {"drops the rest of a word", {{ger, 101}, {big, 110}}, {{big, 110}}},
        {"drops the word before the gap, even with an accent",
         {{accentedHello, helloFrame + jitter}, {big, 110}},
         {{big, 110}}},
        {"keeps the same word if it comes later, because it was said again",
         {{hello, helloFrame + jitter + 1}, {big, 110}},
         {{hello, helloFrame + jitter + 1}, {big, 110}}},
        {"keeps only one punctuation mark at the end",
         {{big, 110}, {fullStop, 112}, {comma, 113}},
         {{big, 110}, {fullStop, 112}}},
    };
    const WordRules rules{wordStartsAndPunctuation, vocabulary};
    for (const auto& c : cases)
        EXPECT_EQ(spliceCandidate(tokens(c.heard), gap, rules), tokens(c.inserted)) << c.name;

    // If the vocabulary doesn't mark where words begin, each token is a word, even "ger" from "bigger".
    const std::optional<std::set<int>> unmarked;
    const RecognizedTokens wordAndFullStop = tokens({{ger, 110}, {fullStop, 112}});
    EXPECT_EQ(spliceCandidate(wordAndFullStop, gap, {unmarked, vocabulary}), wordAndFullStop);

    // A gap at the start of the recording has no word before it.
    gap.startFrame = 0;
    gap.leadWord.reset();
    const RecognizedTokens firstWord = tokens({{big, 0}, {ger, 2}});
    EXPECT_EQ(spliceCandidate(firstWord, gap, rules), firstWord);
}

TEST(SeamGap, FindsWholeAdjacentWords) {
    const WordRules rules{wordStartsAndPunctuation, vocabulary};
    const RecognizedTokens text =
        tokens({{capitalHello, 10}, {big, 20}, {ger, 22}, {fullStop, 24}, {comma, 40}, {world, 44}});
    const NeighborWord beforeFullStop = neighborWord(text, /*index=*/3, Direction::backwards, rules),
                       afterComma = neighborWord(text, /*index=*/4, Direction::forwards, rules);
    EXPECT_EQ(beforeFullStop.text, "bigger");
    EXPECT_EQ(beforeFullStop.timestamp, 20);
    EXPECT_EQ(afterComma.text, "world");
}

TEST(SeamGap, ComparesWordsWithoutAccentsAndPunctuation) {
    constexpr int unknown = 99; // not in the vocabulary
    EXPECT_EQ(comparableWord(tokens({{accentedHello, 1}, {comma, 2}, {unknown, 3}}), vocabulary), "hello#99");
}

/// The sound around a gap is decoded again. Words found there are inserted only if they are certain enough.
TEST(SeamGap, RequiresAMedianConfidenceOf70Percent) {
    const auto isConfident = [](const std::vector<float>& confidences) {
        RecognizedTokens all;
        for (const float confidence : confidences) all.push_back({.token = world, .confidence = confidence});
        return isConfidentSplice(all);
    };
    EXPECT_TRUE(isConfident({0.9f, 0.6f, 0.8f, 0.5f})); // of the middle two, the higher one counts
    EXPECT_FALSE(isConfident({0.9f, 0.6f, 0.65f}));
    EXPECT_FALSE(isConfident({}));
}
