#include "LavenaCore/Calls/HallucinationFilter.h"

#include <gtest/gtest.h>

using namespace lavena;

namespace {

TEST(HallucinationFilterTests, RejectsKnownPhrasesAndTextsWithoutLetters) {
    const HallucinationFilter filter(HallucinationFilter::defaultPhrases());
    for (const char* text : {"", "   ", "...", "♪♪", "100%", "1. 2. 3."})
        EXPECT_FALSE(filter.accepts(text)) << text;
    for (const char* text : {"Thank you.", "...Thank you...", "thank you!", "  Thank   you  ", "Dziękuję!",
                             "Dzie\u0328kuje\u0328", " Subtitles by the Amara.org community"})
        EXPECT_FALSE(filter.accepts(text)) << text;
    const char* const oneWord = "Thank\nyou"; // only spaces separate words
    for (const char* text : {"Thank you very much", oneWord, "Dziekuje", "OK", "안녕"})
        EXPECT_TRUE(filter.accepts(text)) << text;

    const HallucinationFilter withoutPhrases({});
    EXPECT_TRUE(withoutPhrases.accepts("Thank you"));
    EXPECT_FALSE(withoutPhrases.accepts("2024"));
}

} // namespace
