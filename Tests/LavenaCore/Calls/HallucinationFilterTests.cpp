#include "LavenaCore/Calls/HallucinationFilter.h"

#include <gtest/gtest.h>

using namespace lavena;

namespace {

TEST(HallucinationFilterTests, RejectsWhatNobodySaid) {
    const HallucinationFilter filter(HallucinationFilter::defaultPhrases());
    const char* rejected[] = {"",
                              "   ",
                              "...",
                              "♪♪",
                              "100%",
                              "1. 2. 3.",
                              "Thank you.",
                              "...Thank you...",
                              "thank you!",
                              "  Thank   you  ",
                              "Dziękuję!",
                              "Dzie\u0328kuje\u0328",
                              " Subtitles by the Amara.org community"};
    for (const char* text : rejected) EXPECT_FALSE(filter.accepts(text)) << text;
    const char* accepted[] = {"Thank you very much", "Thank\nyou", "Dziekuje", "OK", "안녕"};
    for (const char* text : accepted) EXPECT_TRUE(filter.accepts(text)) << text;

    const HallucinationFilter empty({});
    EXPECT_TRUE(empty.accepts("Thank you"));
    EXPECT_FALSE(empty.accepts("2024"));
}

} // namespace
