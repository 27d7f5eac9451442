#include "Platform/Text/Characters.h"

#include "Platform/Text/Utf8.h"

#include <gmock/gmock.h>
#include <unicode/brkiter.h>

#include <random>
#include <unordered_set>

using namespace platform;
using testing::ElementsAre;

namespace {

/// Splits random texts, and compares the result with that of ICU's iterator. The texts consist of code points
/// that may combine to characters in various ways.
TEST(CharactersTests, SplitsLikeIcu) {
    const std::u32string alphabet =
        U"a \r\n\u0001ąé\u00AD©\u0301\u0308\u200D\uFE0F\u0600\u0903\u0E33각가각"
        U"\U0001F1F5\U0001F1F1\U0001F468\U0001F469❤\U0001F3FD中\U000E0020";
    std::mt19937 random(1);
    UErrorCode status = U_ZERO_ERROR;
    std::unique_ptr<icu::BreakIterator> breaks(
        icu::BreakIterator::createCharacterInstance(icu::Locale::getRoot(), status));
    for (int round = 0; round < 20000; ++round) {
        std::u32string codePoints(1 + random() % 8, U' ');
        for (char32_t& codePoint : codePoints) codePoint = alphabet[random() % alphabet.size()];
        const std::string text = utf8::fromCodePoints(codePoints);

        std::vector<std::string> expected;
        const auto units = icu::UnicodeString::fromUTF8(text);
        breaks->setText(units);
        for (int begin = breaks->first(), end; (end = breaks->next()) != icu::BreakIterator::DONE;
             begin = end) {
            expected.emplace_back();
            units.tempSubStringBetween(begin, end).toUTF8String(expected.back());
        }
        const auto characters = text::characters(text);
        ASSERT_EQ(std::vector<std::string>(characters.begin(), characters.end()), expected) << text;
        ASSERT_EQ(text::characterCount(text), expected.size());
        const std::size_t count = random() % (expected.size() + 2);
        const std::size_t kept = std::min(count, expected.size());
        std::size_t suffixBegin = 0; // in bytes
        for (std::size_t i = 0; i < expected.size() - kept; ++i) suffixBegin += expected[i].size();
        ASSERT_EQ(text::suffix(text, count), std::string_view(text).substr(suffixBegin)) << text << count;
        ASSERT_EQ(text::droppingLast(text, count), std::string_view(text).substr(0, suffixBegin));
        ASSERT_EQ(std::string(text::prefix(text, count)) + std::string(text::droppingFirst(text, count)),
                  text);
        ASSERT_EQ(text::characterCount(text::prefix(text, count)), kept);
    }
}

TEST(CharactersTests, EquivalentTextsAreEqual) {
    EXPECT_TRUE(text::equal("caf\u00E9", "cafe\u0301"));
    EXPECT_FALSE(text::equal("caf\u00E9", "cafe"));
    EXPECT_TRUE(text::equal("\u212A", "K"));    // the sign for kelvin
    EXPECT_TRUE(text::equal("\xFF", "\uFFFD")); // an invalid byte
    std::unordered_set<std::string, text::Hash, text::Equal> names{"Zo\u00EB"};
    EXPECT_TRUE(names.contains(std::string_view("Zoe\u0308")));
    EXPECT_FALSE(names.contains(std::string_view("Zoe")));
}

TEST(CharactersTests, FindsEquivalentText) {
    const std::string text = "e\u0301 \u00E9 e, Z\u0307ab \u017B";
    EXPECT_THAT(text::occurrences(text, "\u00E9"), ElementsAre("e\u0301", "\u00E9"));
    EXPECT_THAT(text::occurrences(text, "e\u0301"), ElementsAre("e\u0301", "\u00E9"));
    EXPECT_THAT(text::occurrences(text, "Ża"), ElementsAre("Z\u0307a"));
    const auto plain = text::occurrences(text, "e");
    ASSERT_EQ(plain.size(), 1u);
    EXPECT_EQ(plain[0].data() - text.data(), static_cast<std::ptrdiff_t>(text.find("e,")));
    EXPECT_THAT(text::occurrences("aaa", "aa"), ElementsAre("aa"));
    EXPECT_THAT(text::occurrences("aaa", ""), ElementsAre());
    EXPECT_EQ(text::replacingEquivalent("▁Ala▁ma", "▁", " "), " Ala ma");
    EXPECT_EQ(text::replacingEquivalent(text, "Z\u0307", "*"), "e\u0301 \u00E9 e, *ab *");
}

TEST(CharactersTests, SentencesCoverTheText) {
    EXPECT_THAT(text::sentences("Dzień dobry. Jak się masz?\nŚwietnie"),
                ElementsAre("Dzień dobry. ", "Jak się masz?\n", "Świetnie"));
    EXPECT_THAT(text::sentences(""), ElementsAre());
}

} // namespace
