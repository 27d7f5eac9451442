#include "VantorAudio/Recognition/TokenMerge.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <sstream>

using namespace vantor;
using TokenMerge::Rules;
using TokenMerge::SeamWindows;

namespace {

/// Parses "A@100 b@102": each letter is a token, and capitals start a word.
RecognizedTokens tokens(const std::string& text) {
    RecognizedTokens all;
    std::istringstream words(text);
    for (std::string word; words >> word;) all.push_back({word[0], std::stoi(word.substr(2)), 0.5f, 1});
    return all;
}
std::string text(const RecognizedTokens& all) {
    std::string text;
    for (const RecognizedToken& token : all)
        text += (text.empty() ? "" : " ") + std::string(1, char(token.token)) + "@" +
                std::to_string(token.timestamp);
    return text;
}

} // namespace

TEST(TokenMerge, JoinsTwoWindows) {
    std::set<int> capitals;
    for (char c = 'A'; c <= 'Z'; ++c) capitals.insert(c);
    const Rules plain, words{capitals}, anyCase{std::nullopt, {{'T', 't'}, {'t', 't'}}};
    const SeamWindows seam{{0, 187}, {160, 347}};
    const struct {
        const char *left, *right, *merged;
        const Rules& rules;
        std::optional<SeamWindows> windows = {};
    } cases[] = {
        {"", "A@1", "A@1", plain},
        {"A@1", "", "A@1", plain},
        {"A@100", "B@101", "A@100 B@101", plain},
        {"A@150 B@160 C@170 D@175", "B@161 C@171 D@176 E@185", "A@150 B@160 C@170 D@175 E@185", plain},
        // A word that continues after the last common token is taken whole from the right.
        {"A@150 J@160 u@162", "K@159 u@163 b@165 E@180", "A@150 K@159 u@163 b@165 E@180", words},
        {"A@150 J@160 u@162", "K@159 u@163 b@165 E@180", "A@150 J@160 u@162 b@165 E@180", plain},
        {"A@150 B@160 C@170 D@180", "B@163 C@172 D@183 E@190", "A@150 B@160 C@172 D@183 E@190", plain, seam},
        // A window that begins within a word may repeat tokens. Extra ones far from its edge are real.
        {"A@161 B@164 X@167 C@170 S@173 D@176 Y@182", "A@161 B@164 Z@167 C@170 S@171 S@173 D@176 Q@183",
         "A@161 B@164 X@167 C@170 S@173 D@176 Q@183", plain, seam},
        {"A@167 B@170 X@173 C@176 S@179 D@182 Y@185", "A@167 B@170 Z@173 C@176 S@177 S@179 D@182 Q@185",
         "A@167 B@170 X@173 C@176 S@177 S@179 D@182 Q@185", plain, seam},
        // Nothing in common: the cut is in the middle, but not within a word.
        {"A@100 B@110", "C@108", "A@100", plain},
        {"A@100 B@110 c@112 D@113", "E@109 f@112 G@118", "A@100 B@110 c@112 G@118", words},
        {"A@150 T@160", "t@161 B@170 C@171", "A@150 T@160 B@170 C@171", anyCase},
        // One word between two pauses, heard a little earlier or later the second time.
        {"A@100 B@150", "B@149 C@190", "A@100 B@150 C@190", plain},
        {"A@100 B@150", "B@151 C@190", "A@100 B@150 C@190", plain},
        {"A@100 B@150", "B@154 C@190", "A@100 B@150 B@154 C@190", plain},
    };
    for (const auto& c : cases)
        EXPECT_EQ(text(TokenMerge::mergeChunks(tokens(c.left), tokens(c.right), c.rules, c.windows)),
                  c.merged)
            << c.left << " + " << c.right;
    EXPECT_EQ(text(TokenMerge::enforceMonotonicTimestamps(tokens("A@10 B@8 C@12"))), "A@10 B@10 C@12");
}

TEST(TokenMerge, ClassifiesVocabularyPieces) {
    const TokenPieces vocabulary{{1, "▁The"}, {2, "▁the"}, {3, "s"},  {4, ","},
                                 {5, ""},     {6, " a"},   {7, "▁A"}, {8, "▁THE"}};
    EXPECT_EQ(TokenMerge::spliceSafeTokenIds(vocabulary), (std::set{1, 2, 4, 6, 7, 8}));
    EXPECT_EQ(TokenMerge::spliceSafeTokenIds({}), std::nullopt);
    EXPECT_EQ(TokenMerge::caseVariantCanonicalIds(vocabulary), (std::map<int, int>{{1, 2}, {2, 2}, {8, 2}}));
}

TEST(TokenMerge, CollapsesWordsThatDifferOnlyInCase) {
    const TokenPieces vocabulary{{'T', "▁The"}, {'t', "▁the"}, {'.', "."}, {'e', "▁end"}};
    for (const auto& [heard, kept] : {std::pair("t@10 T@35", "t@10"),
                                      {"T@10 t@35", "t@35"},
                                      {"t@10 t@12", "t@10 t@12"},
                                      {"t@10 T@36", "t@10 T@36"},
                                      {"t@10 .@11 T@12", "t@10 .@11 T@12"},
                                      {"e@8 t@10 T@12 e@14", "e@8 t@10 e@14"}})
        EXPECT_EQ(text(TokenMerge::collapseSeamWordDuplicates(tokens(heard), vocabulary)), kept) << heard;
}
