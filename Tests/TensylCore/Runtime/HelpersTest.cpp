#include "TensylCore/Runtime/Collections.h"
#include "TensylCore/Runtime/Concurrency.h"
#include "TensylCore/Runtime/Text.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

using namespace tensyl;
using testing::ElementsAre;

TEST(Collections, GlobsMatchAcrossFolders) {
    const std::vector<std::string> names = {"a.json", "x/b.json", ".c.json", "x/y/d.bin"};
    EXPECT_THAT(matching(names, "*.json"), ElementsAre("a.json", "x/b.json", ".c.json"));
    EXPECT_THAT(matching(names, "x/*"), ElementsAre("x/b.json", "x/y/d.bin"));
    EXPECT_THAT(matching(names, "?.[jk]son"), ElementsAre("a.json"));
}

TEST(Collections, BatchesAndFirstOccurrencesKeepTheOrder) {
    EXPECT_THAT(orderedSet<std::string>({"b", "a", "b", "c", "a"}), ElementsAre("b", "a", "c"));
    EXPECT_THAT(batched<int>({1, 2, 3, 4, 5, 6, 7}, 3),
                ElementsAre(ElementsAre(1, 2, 3), ElementsAre(4, 5, 6), ElementsAre(7)));
    EXPECT_TRUE(batched<int>({}, 3).empty());
}

TEST(Text, TrimsAtMostTheGivenNumberOfCharacters) {
    EXPECT_EQ(trimmingFromEnd("a///", "/", 2), "a/");
    EXPECT_EQ(trimmingFromEnd("///", "/", 5), "");
    EXPECT_EQ(trimmingFromEnd("a/", "/", 0), "a/");
    EXPECT_EQ(trimmingFromStart("  a", " ", 1), " a");
    EXPECT_EQ(trimmingFromStart("e\u0301a", "e"), "e\u0301a") << "an accented letter is another character";
}

TEST(Text, RoundsHalvesAwayFromZero) {
    EXPECT_EQ(rounded(2.5f, 0), 3);
    EXPECT_EQ(rounded(-2.5f, 0), -3);
    EXPECT_EQ(rounded(2.345f, 2), 2.35f);
    EXPECT_EQ(rounded(1249, -2), 1200);
}

TEST(Text, CutsAtTheLastNaturalBoundary) {
    // This tokenizer makes one token of each word. Only the number of tokens matters here.
    const auto encode = [](std::string_view text) {
        return std::vector<int>(std::size_t(std::count(text.begin(), text.end(), ' ')) + !text.empty());
    };
    struct {
        const char* text;
        std::size_t minTokenCount;
        std::optional<std::string_view> expected;
    } cases[] = {
        {"Hello there. And now", 2, "Hello there. "},
        {"Hello there. And now", 3, "Hello there. And"}, // the sentence has only two tokens
        {"Hello there. And now", 10, {}},
        {"He said \"Come here.\"", 4, "He said \"Come here.\""},
        {"First line\n", 2, "First line\n"},
        {"one two, three four", 2, "one two,"},
        {"one two,three four", 2, "one two,three"},
        {"word", 1, {}},
        {"", 0, {}},
    };
    for (const auto& [text, minTokenCount, expected] : cases)
        EXPECT_EQ(lastNaturalBoundary(text, minTokenCount, encode), expected) << text << " " << minTokenCount;
}

TEST(Concurrency, CopiesOfProtectedShareAValueThatIsModifiedAtomically) {
    Protected<int> original;
    const Protected<int> copy = original;
    {
        std::vector<std::jthread> threads;
        for (int i = 0; i < 4; ++i)
            threads.emplace_back([&] {
                for (int j = 0; j < 1000; ++j) original.modify([](int& value) { ++value; });
            });
    }
    EXPECT_EQ(copy.get(), 4 * 1000);
}

TEST(Concurrency, CopiesOfPropertyLockHaveTheirOwnValues) {
    PropertyLock<int> original(7);
    const PropertyLock<int> copy = original;
    original.set(8);
    EXPECT_EQ(copy.get(), 7);
}

TEST(Concurrency, EarlyStopFlagsLastUntilRemoved) {
    EarlyStopActor flags;
    EXPECT_FALSE(flags.get("a"));
    EXPECT_EQ(flags.remove("a"), std::nullopt);
    flags.set(true, "a");
    EXPECT_TRUE(flags.get("a"));
    EXPECT_EQ(flags.remove("a"), true);
    EXPECT_FALSE(flags.get("a"));
}
