#include "Platform/Text/WhiteSpace.h"

#include <gmock/gmock.h>

using namespace platform::text;
using testing::ElementsAre;

namespace {

TEST(WhiteSpaceTests, EachSetHasItsOwnCharacters) {
    struct Row {
        char32_t codePoint;
        bool blanks, blanksAndBreaks, unicode, ascii;
    };
    for (const Row& row : {Row{' ', true, true, true, true}, Row{'\t', true, true, true, true},
                           Row{'\n', false, true, true, true}, Row{'\v', false, true, true, true},
                           Row{0x85, false, true, true, false}, Row{0xA0, true, true, true, false},
                           Row{0x2003, true, true, true, false}, Row{0x2028, false, true, true, false},
                           Row{0x3000, true, true, true, false}, Row{0x200B, false, false, false, false},
                           Row{0x1C, false, false, false, false}, Row{'a', false, false, false, false}}) {
        const auto name = static_cast<unsigned>(row.codePoint);
        EXPECT_EQ(isSpace(row.codePoint, Space::blanks), row.blanks) << name;
        EXPECT_EQ(isSpace(row.codePoint, Space::blanksAndBreaks), row.blanksAndBreaks) << name;
        EXPECT_EQ(isSpace(row.codePoint, Space::unicode), row.unicode) << name;
        EXPECT_EQ(isSpace(row.codePoint, Space::ascii), row.ascii) << name;
    }
}

TEST(WhiteSpaceTests, TrimsAndSplits) {
    EXPECT_EQ(trimmed("\u3000\u00A0 ą b ę\u2028\n", Space::unicode), "ą b ę");
    EXPECT_EQ(trimmed(" \n x \n ", Space::blanks), "\n x \n");
    EXPECT_EQ(trimmed(" \u00A0\t", Space::blanks), "");
    EXPECT_EQ(trimmedEnd("a\xA0 ", Space::blanks), "a\xA0"); // a stray byte, not U+00A0
    EXPECT_THAT(splitAtSpace("  a\u3000ą \n b", Space::unicode), ElementsAre("a", "ą", "b"));
    EXPECT_THAT(lines("a\r\nb\n\nc\u2028d\u0085e\r"), ElementsAre("a", "b", "", "c", "d", "e", ""));
    EXPECT_THAT(split("a\r\nb\n", "\n"), ElementsAre("a\r", "b", ""));
    EXPECT_THAT(split("", ","), ElementsAre(""));
    EXPECT_EQ(joined(split("a,b,,c", ","), ", "), "a, b, , c");
    EXPECT_EQ(replacing("aaa", "aa", "b"), "ba");
    EXPECT_EQ(replacing("a", "", "b"), "a");
}

} // namespace
