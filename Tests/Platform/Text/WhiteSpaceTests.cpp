#include "Platform/Text/WhiteSpace.h"

#include <gmock/gmock.h>

using namespace platform::text;
using testing::ElementsAre;

namespace {

TEST(WhiteSpaceTests, EachSetHasTheExpectedCharacters) {
    const std::u32string candidates = U" \t\n\v\u0085\u00A0\u2003\u2028\u3000\u200B\u001Ca";
    const std::pair<Space, std::u32string> cases[] = {
        {Space::blanks, U" \t\u00A0\u2003\u3000"},
        {Space::blanksAndBreaks, U" \t\n\v\u0085\u00A0\u2003\u2028\u3000"},
        {Space::unicode, U" \t\n\v\u0085\u00A0\u2003\u2028\u3000"}, // at present the same as blanksAndBreaks
        {Space::ascii, U" \t\n\v"},
    };
    for (const auto& [set, expected] : cases) {
        std::u32string found;
        for (const char32_t codePoint : candidates)
            if (isSpace(codePoint, set)) found += codePoint;
        EXPECT_EQ(found, expected);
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
