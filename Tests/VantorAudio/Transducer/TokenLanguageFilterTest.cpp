#include "VantorAudio/Transducer/TokenLanguageFilter.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <limits>

using namespace vantor;
using namespace vantor::TokenLanguageFilter;

TEST(TokenLanguageFilter, RecognisesScripts) {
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
    for (const LanguageInfo& info : allLanguages()) {
        EXPECT_EQ(languageFromRawValue(info.rawValue), info.language);
        EXPECT_EQ(languageInfo(info.language).rawValue, info.rawValue);
    }
    for (const char* text : {"", "PL", "pol", "ja"}) EXPECT_EQ(languageFromRawValue(text), std::nullopt);
}

TEST(TokenLanguageFilter, ChoosesTheBestCandidateOfTheScript) {
    const TokenPieces vocabulary{{5, "a"}, {9, "b"}, {12, "д"}};
    const auto choose = [&](const std::vector<int>& ids, const std::vector<float>& logits) {
        return filterTopK(ids, logits, vocabulary, Script::latin);
    };
    const auto best = choose({5, 9, 12}, {2, 1, 3});
    EXPECT_EQ(best->tokenId, 5);
    EXPECT_NEAR(best->probability, 0.2447, 1e-4); // the sum includes the foreign one
    EXPECT_EQ(choose({9, 5}, {1, 1})->tokenId, 9);
    EXPECT_EQ(choose({12, 77}, {1, 1}), std::nullopt);
    EXPECT_EQ(choose({}, {}), std::nullopt);
    EXPECT_EQ(choose({5, 12}, {1, std::numeric_limits<float>::infinity()}), (Choice{5, 0}));
}
