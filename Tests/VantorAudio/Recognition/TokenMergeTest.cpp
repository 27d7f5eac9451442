#include "VantorAudio/Recognition/TokenMerge.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <sstream>

using namespace vantor;
using TokenMerge::Rules;
using TokenMerge::SeamWindows;

namespace {

/// Parses "A@100 b@102": the tokens "A" in frame 100 and "b" in frame 102.
RecognizedTokens tokens(const std::string& text) {
    RecognizedTokens all;
    std::istringstream words(text);
    for (std::string word; words >> word;)
        all.push_back(
            {.token = word[0], .timestamp = std::stoi(word.substr(2)), .confidence = 0.5f, .duration = 1});
    return all;
}
std::string text(const RecognizedTokens& all) {
    std::string text;
    for (const RecognizedToken& token : all)
        text += (text.empty() ? "" : " ") + std::string(1, char(token.token)) + "@" +
                std::to_string(token.timestamp);
    return text;
}

/// Joins the tokens of two windows.
std::string merged(const std::string& left, const std::string& right, const Rules& rules = {},
                   const std::optional<SeamWindows>& seam = {}) {
    return text(TokenMerge::mergeChunks(tokens(left), tokens(right), rules, seam));
}

/// Rules for a vocabulary in which capitals start a word: "Ab" is a word of two tokens.
Rules capitalsStartWords() {
    std::set<int> capitals;
    for (char c = 'A'; c <= 'Z'; ++c) capitals.insert(c);
    return {.spliceSafeTokenIds = capitals};
}

} // namespace

TEST(TokenMerge, TakesCommonTokensOnce) {
    EXPECT_EQ(merged("", "A@1"), "A@1");
    EXPECT_EQ(merged("A@1", ""), "A@1");
    EXPECT_EQ(merged("A@100", "B@101"), "A@100 B@101");
    EXPECT_EQ(merged("A@100 B@110 C@120", "B@111 C@121 D@130"), "A@100 B@110 C@120 D@130");
    // B is the same token in both windows, even if the right window has it up to 2 frames later.
    EXPECT_EQ(merged("A@100 B@150", "B@149 C@190"), "A@100 B@150 C@190");
    EXPECT_EQ(merged("A@100 B@150", "B@152 C@190"), "A@100 B@150 C@190");
    EXPECT_EQ(merged("A@100 B@150", "B@153 C@190"), "A@100 B@150 B@153 C@190");
    const Rules ignoringCase{.caseVariantIds = {{'T', 't'}, {'t', 't'}}};
    EXPECT_EQ(merged("A@150 T@160", "t@161 B@170 C@171", ignoringCase), "A@150 T@160 B@170 C@171");
}

TEST(TokenMerge, TakesAWordFromASingleWindow) {
    // The left window ends within a word, which it takes for "Ju". The right one has the whole word, "Kub".
    const std::string left = "A@150 J@160 u@162", right = "K@159 u@163 b@165 E@180";
    EXPECT_EQ(merged(left, right, capitalsStartWords()), "A@150 K@159 u@163 b@165 E@180");
    EXPECT_EQ(merged(left, right), "A@150 J@160 u@162 b@165 E@180") << "without rules for words";
}

TEST(TokenMerge, CutsInTheMiddleIfNothingIsCommon) {
    // The overlap is from C (108) to the end of B (111). The left window is used up to the overlap's
    // middle, 109.5, and the right one from there on. So both B and C are lost.
    EXPECT_EQ(merged("A@100 B@110", "C@108"), "A@100");
    // Here, the middle (111.5) is within the words "Bc" and "Ef", so the left window is used up to the end of
    // "Bc", and the right one from the end of "Ef" on.
    EXPECT_EQ(merged("A@100 B@110 c@112 D@113", "E@109 f@112 G@118", capitalsStartWords()),
              "A@100 B@110 c@112 G@118");
}

/// In these windows, the frames 100 to 130 are common.
const SeamWindows seam{.left = {.decodeStart = 0, .end = 130}, .right = {.decodeStart = 100, .end = 230}};

TEST(TokenMerge, TakesTimesFromTheRightWindowExceptNearItsStart) {
    // B is within the first 5 frames of the right window, which begins in frame 100.
    EXPECT_EQ(merged("A@90 B@101 C@110 D@120", "B@103 C@112 D@123 E@130", {}, seam),
              "A@90 B@101 C@112 D@123 E@130");
}

TEST(TokenMerge, TheWindowWithTheFartherEdgeDecidesAboutRepetitions) {
    // If a window begins or ends within a word, it may repeat a token there. So the window whose edge is
    // farther from the token decides. Here, only the right window has S twice. The windows also differ in X
    // and Y, so that they aren't simply joined at their longest common part.
    EXPECT_EQ(
        merged("A@104 X@106 C@108 S@110 D@112 Y@114", "A@104 x@106 C@108 S@109 S@110 D@112 y@114", {}, seam),
        "A@104 X@106 C@108 S@110 D@112 y@114")
        << "near the start of the right window, the left one decides";
    EXPECT_EQ(
        merged("A@116 X@118 C@120 S@122 D@124 Y@126", "A@116 x@118 C@120 S@121 S@122 D@124 y@126", {}, seam),
        "A@116 X@118 C@120 S@121 S@122 D@124 y@126")
        << "near the end of the left window, the right one decides";
}

TEST(TokenMerge, TimesNeverDecrease) {
    EXPECT_EQ(text(TokenMerge::enforceMonotonicTimestamps(tokens("A@10 B@8 C@12"))), "A@10 B@10 C@12");
}

TEST(TokenMerge, CutsOnlyBeforeWordsAndPunctuation) {
    const TokenPieces vocabulary{{1, "▁the"}, {2, " a"}, {3, "s"}, {4, ","}, {5, ""}};
    EXPECT_EQ(TokenMerge::spliceSafeTokenIds(vocabulary), (std::set{1, 2, 4}));
    EXPECT_EQ(TokenMerge::spliceSafeTokenIds({}), std::nullopt);
}

TEST(TokenMerge, TheTokenInLowerCaseRepresentsItsVariants) {
    const TokenPieces vocabulary{{1, "▁The"}, {2, "▁the"}, {3, "▁THE"}, {4, "s"}, {5, "▁A"}, {6, "a"}};
    EXPECT_EQ(TokenMerge::caseVariantCanonicalIds(vocabulary), (std::map<int, int>{{1, 2}, {2, 2}, {3, 2}}))
        << "\"a\" doesn't start a word, so it is no variant of \"▁A\"";
}

TEST(TokenMerge, CollapsesWordsThatDifferOnlyInCase) {
    const TokenPieces vocabulary{{'T', "▁The"}, {'t', "▁the"}, {'.', "."}, {'e', "▁end"}};
    // At a seam, where two windows meet, both may have the same word. Up to 25 frames (2 s) apart, "the The"
    // is one word, and the one in lower case is kept. Equal words stay: they were said twice.
    for (const auto& [heard, kept] : {std::pair("t@10 T@35", "t@10"),
                                      {"T@10 t@35", "t@35"},
                                      {"t@10 t@12", "t@10 t@12"},
                                      {"t@10 T@36", "t@10 T@36"},
                                      {"t@10 .@11 T@12", "t@10 .@11 T@12"},
                                      {"e@8 t@10 T@12 e@14", "e@8 t@10 e@14"}})
        EXPECT_EQ(text(TokenMerge::collapseSeamWordDuplicates(tokens(heard), vocabulary)), kept) << heard;
}
