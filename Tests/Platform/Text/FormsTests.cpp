#include "Platform/Text/Forms.h"

#include "Platform/Text/Characters.h"
#include "Platform/Text/Utf8.h"

#include <gtest/gtest.h>

using namespace platform;

namespace {

TEST(FormsTests, FoldsForSearch) {
    struct Row {
        const char *text, *expected;
    };
    for (const Row& row :
         {Row{"Za\u017C\u00F3\u0142\u0107 G\u0119\u015Bl\u0105 Ja\u017A\u0144", "zazo\u0142c gesla jazn"},
          Row{"Zaz\u0307o\u0301\u0142c\u0301", "zazo\u0142c"}, Row{"ＡＢＣ ｶﾞ", "abc \u30AB"},
          Row{"STRASSE Straße", "strasse strasse"}, Row{"İI ΟΔΟΣ Ёлка", "ii οδοσ елка"},
          Row{"각 각", "각 각"}, // folding takes syllables apart, and puts them together again
          Row{"a\xFF", "a\uFFFD"}})
        EXPECT_EQ(text::foldedForSearch(row.text), row.expected) << row.text;
}

TEST(FormsTests, FoldingTwiceChangesNothing) {
    for (char32_t codePoint = 1; codePoint < 0x20000; ++codePoint) {
        const std::string once = text::foldedForSearch(utf8::fromCodePoints({&codePoint, 1}));
        ASSERT_EQ(text::foldedForSearch(once), once) << std::hex << static_cast<unsigned>(codePoint);
    }
}

// Without precautions, the underlying library takes time quadratic in the number of marks.
TEST(FormsTests, NormalisesManyMarksQuickly) {
    std::string text = "a", above, below;
    for (int i = 0; i < 500'000; ++i) {
        above += "\u0301";
        below += "\u0316"; // comes before the marks above the letter
        text += "\u0301\u0316";
    }
    EXPECT_TRUE(text::nfd(text + "b") == "a" + below + above + "b");
    EXPECT_TRUE(text::replacingEquivalent(text + "b", "b", "c") == text + "c");
}

TEST(FormsTests, RemovesOnlyMarks) { EXPECT_EQ(text::withoutMarks("Café Ñ ł Ａ 각"), "Cafe N ł Ａ 각"); }

TEST(FormsTests, CaseDoesNotDependOnTheLanguage) {
    EXPECT_EQ(text::lowercased("ŁÓDŹ I İ"), "łódź i i\u0307");
    EXPECT_EQ(text::uppercased("żółć i ß"), "ŻÓŁĆ I SS");
    EXPECT_EQ(text::lowercased("AZ[@`{"), "az[@`{");
    EXPECT_EQ(text::lowercased("Ą\xFF"), "ą\uFFFD");
}

TEST(FormsTests, ConvertsToNormalForms) {
    EXPECT_EQ(text::nfc("e\u0301 \uFB01"), "\u00E9 \uFB01");
    EXPECT_EQ(text::nfd("\u00E9 \uFB01"), "e\u0301 \uFB01");
    EXPECT_EQ(text::nfkc("e\u0301 \uFB01"), "\u00E9 fi");
    EXPECT_EQ(text::nfkd("\u00E9 \uFB01"), "e\u0301 fi");
    EXPECT_EQ(text::nfd("\u00E9\xE2\x82"), "e\u0301\uFFFD");
}

} // namespace
