#include "Platform/Text/Utf8.h"

#include <gtest/gtest.h>

using namespace platform;

namespace {

TEST(Utf8Tests, ReplacesInvalidBytes) {
    struct Row {
        const char* text;
        const char* expected;
    };
    for (const Row& row : {Row{"ok ąę中😀", "ok ąę中😀"}, Row{"\xE2\x82", "\uFFFD"}, // cut off at the end
                           Row{"\xE2\x82x\xF0\x9F\x98", "\uFFFDx\uFFFD"},       // cut off by another letter
                           Row{"\xC0\xAF", "\uFFFD\uFFFD"},                     // overlong
                           Row{"\xED\xA0\x80", "\uFFFD\uFFFD\uFFFD"},           // a surrogate
                           Row{"\xF4\x90\x80\x80", "\uFFFD\uFFFD\uFFFD\uFFFD"}, // above U+10FFFF
                           Row{"a\xFF\xFE"
                               "b",
                               "a\uFFFD\uFFFDb"}}) {
        EXPECT_EQ(utf8::repaired(row.text), row.expected);
        EXPECT_EQ(utf8::isValid(row.text), std::string_view(row.text) == row.expected);
        EXPECT_EQ(utf8::fromUtf16(utf8::toUtf16(row.text)), row.expected);
    }
    EXPECT_EQ(utf8::fromUtf16(u"a\xD83D"), "a\uFFFD");
    EXPECT_EQ(utf8::fromCodePoints(U"\x110000\x61"), "\uFFFDa");
}

TEST(Utf8Tests, PrefixNeverSplitsACodePoint) {
    const std::string text = "aą中😀"; // of 1, 2, 3 and 4 bytes
    const std::size_t expected[] = {0, 1, 1, 3, 3, 3, 6, 6, 6, 6, 10, 10};
    for (std::size_t bytes = 0; bytes < std::size(expected); ++bytes)
        EXPECT_EQ(utf8::prefixOfBytes(text, bytes).size(), expected[bytes]) << bytes;
}

} // namespace
