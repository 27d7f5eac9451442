#include "VantorAudio/Transducer/TokenLanguageFilter.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <limits>

using namespace vantor;
using namespace vantor::TokenLanguageFilter;

TEST(TokenLanguageFilter, RecognisesScripts) {
    // Digits and currency symbols fit every script, the accent U+0301 only Latin and Greek, and long dashes
    // and line breaks none. The last letter of "домa" is Latin, so the word fits no script either.
    const struct {
        const char* piece;
        bool latin, cyrillic, greek;
    } cases[] = {
        {"", true, true, true},        {"▁", true, true, true},       {"▁the", true, false, false},
        {"€50", true, true, true},     {"▁дом", false, true, false},  {"ñłșạ", true, false, false},
        {"ά", false, false, true},     {"\u0301", true, false, true}, {"a—b", false, false, false},
        {"домa", false, false, false}, {"\n", false, false, false},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(matches(c.piece, Script::latin), c.latin) << c.piece;
        EXPECT_EQ(matches(c.piece, Script::cyrillic), c.cyrillic) << c.piece;
        EXPECT_EQ(matches(c.piece, Script::greek), c.greek) << c.piece;
    }
}

TEST(TokenLanguageFilter, FindsLanguagesByTheirCode) {
    for (const LanguageInfo& info : allLanguages()) {
        EXPECT_EQ(languageFromRawValue(info.rawValue), info.language);
        EXPECT_EQ(languageInfo(info.language).rawValue, info.rawValue);
    }
    for (const char* text : {"", "PL", "pol", "ja"}) EXPECT_EQ(languageFromRawValue(text), std::nullopt);
}

TEST(TokenLanguageFilter, ChoosesTheBestCandidateOfTheScript) {
    constexpr int a = 5, b = 9, cyrillic = 12, notInVocabulary = 77;
    const TokenPieces vocabulary{{a, "a"}, {b, "b"}, {cyrillic, "д"}};
    const auto chooseLatin = [&](const std::vector<int>& ids, const std::vector<float>& scores) {
        return filterTopK(ids, scores, vocabulary, Script::latin);
    };
    const auto best = chooseLatin({a, b, cyrillic}, {2, 1, 3});
    EXPECT_EQ(best->tokenId, a);
    // The probability takes all candidates into account, even the Cyrillic one.
    EXPECT_NEAR(best->probability, std::exp(2) / (std::exp(2) + std::exp(1) + std::exp(3)), 1e-4);
    EXPECT_EQ(chooseLatin({b, a}, {1, 1})->tokenId, b) << "the first of two equal candidates should win";
    EXPECT_EQ(chooseLatin({cyrillic, notInVocabulary}, {1, 1}), std::nullopt);
    EXPECT_EQ(chooseLatin({}, {}), std::nullopt);
    EXPECT_EQ(chooseLatin({a, cyrillic}, {1, std::numeric_limits<float>::infinity()}), (Choice{a, 0}));
}
