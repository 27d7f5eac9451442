#include "LavenaCore/Transcripts/TextFolding.h"

#include <gmock/gmock.h>

using namespace lavena;
using testing::ElementsAre;

namespace {

TEST(TextFoldingTests, IgnoresCaseAccentsAndWidth) {
    EXPECT_EQ(TextFolding::fold("Zażółć Gęślą Jaźń"), "zazolc gesla jazn");
    EXPECT_EQ(TextFolding::fold("５０％ ŁÓDŹ ＡＢＣ"), "50% lodz abc");
    EXPECT_EQ(TextFolding::fold("e\u0301"), "e");
    EXPECT_EQ(TextFolding::fold("ışık"), TextFolding::fold("IŞIK"));
}

TEST(TextFoldingTests, SplitsIntoWords) {
    EXPECT_THAT(TextFolding::words("Dzień dobry, Łukasz! (2³×½)"),
                ElementsAre("dzien", "dobry", "lukasz", "2³", "½"));
    EXPECT_THAT(TextFolding::words(" – "), ElementsAre());
}

} // namespace
