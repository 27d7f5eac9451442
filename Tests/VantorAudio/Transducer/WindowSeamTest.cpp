#include "VantorAudio/Transducer/WindowSeam.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>

using namespace vantor;
using namespace vantor::WindowSeam;

namespace {

/// Pieces with their frames. Equal pieces are equal tokens.
struct Line {
    std::vector<std::pair<std::string, int>> pieces;
};

class Reconciliation {
public:
    Dropped operator()(const Line& previous, int trailingWordStart, const Line& current,
                       const Line& suppressed = {}, int stableTokenFloor = 0) {
        const Lists a = listsOf(previous), b = listsOf(current), c = listsOf(suppressed);
        return reconcileFinalWindowSeam({a.tokens, a.frames, a.pieces}, trailingWordStart,
                                        {b.tokens, b.frames, b.pieces}, {c.tokens, c.frames, c.pieces},
                                        stableTokenFloor);
    }

private:
    struct Lists {
        std::vector<int> tokens, frames;
        Pieces pieces;
    };
    Lists listsOf(const Line& line) {
        Lists lists;
        for (const auto& [piece, frame] : line.pieces) {
            lists.tokens.push_back(ids_.try_emplace(piece, int(ids_.size())).first->second);
            lists.frames.push_back(frame);
            lists.pieces.push_back(piece);
        }
        return lists;
    }
    std::map<std::string, int> ids_;
};

} // namespace

TEST(WindowSeam, JoinsWords) {
    const Line bro{{{"▁the", 100}, {"▁quick", 110}, {"▁bro", 120}}},
        brown{{{"▁the", 100}, {"▁quick", 110}, {"▁brown", 120}}},
        stop{{{"▁the", 100}, {"▁end", 110}, {".", 114}}};
    const struct {
        const char* what;
        Line previous;
        int trailingWordStart;
        Line current;
        Dropped dropped;
        Line suppressed = {};
        int stableTokenFloor = 0;
    } cases[] = {
        {"the new window hears the last word whole", bro, 2, {{{"▁brown", 120}, {"▁fox", 130}}}, {1, 0}},
        {"it hears the last word again", brown, 2, {{{"▁brown", 121}, {"▁fox", 130}}}, {0, 1}},
        {"it hears an earlier word otherwise",
         brown,
         2,
         {{{"▁quack", 110}, {"▁brown", 121}, {"▁fox", 130}}},
         {2, 0}},
        {"which can't be taken back",
         brown,
         2,
         {{{"▁quack", 110}, {"▁brown", 121}, {"▁fox", 130}}},
         {0, 2},
         {},
         2},
        {"it begins within a word", brown, 2, {{{"ick", 112}, {"▁brown", 121}, {"▁fox", 130}}}, {0, 2}},
        {"it hears the last word whole, and nothing after it",
         bro,
         2,
         {{{"▁brown", 121}, {".", 124}}},
         {1, 0}},
        {"it goes no further, and has misheard what its start has cut",
         stop,
         1,
         {{{"▁hand", 110}, {".", 115}}},
         {0, 2}},
        {"it hears the last word otherwise, and nothing after it",
         bro,
         2,
         {{{"▁fox", 119}, {".", 123}}},
         {1, 0},
         {{{"▁quick", 110}}}},
        {"it goes no further, and hears a word more",
         stop,
         1,
         {{{"▁end", 110}, {"▁it", 114}, {".", 118}}},
         {0, 1},
         {{{"▁the", 100}}}},
        {"the last word was suppressed already: the same one was said again",
         brown,
         2,
         {{{"▁brown", 127}, {"▁fox", 140}}},
         {0, 0},
         {{{"▁brown", 120}}}},
        {"the sentence's end is heard again too",
         stop,
         1,
         {{{"▁end", 111}, {".", 115}, {"▁Now", 130}}},
         {0, 2}},
        {"the last word was said twice",
         {{{"▁eleven", 399}, {"▁five", 404}, {"▁eleven", 408}}},
         2,
         {{{"▁five", 404}, {"▁eleven", 408}, {"▁three", 413}}},
         {0, 2}},
        {"a word before it is said again after it",
         {{{"▁one", 101}, {"▁two", 107}, {"▁six", 110}}},
         2,
         {{{"▁two", 107}, {"▁six", 110}, {"▁two", 115}}},
         {0, 2}},
        {"the last word was said twice, and the first time suppressed",
         {{{"▁two", 100}, {"▁six", 104}, {"▁six", 110}}},
         2,
         {{{"▁six", 110}, {"▁two", 125}}},
         {0, 1},
         {{{"▁two", 100}, {"▁six", 104}}}},
        {"signs within a word belong to it",
         {{{"▁I", 100}, {"▁don", 110}, {"'", 111}, {"t", 112}}},
         1,
         {{{"▁don", 111}, {"’", 112}, {"t", 113}, {"▁know", 130}}},
         {0, 3}},
        {"the last word was cut behind the mark of its start",
         {{{"▁at", 100}, {"▁eleven", 110}, {"▁", 121}}},
         2,
         {{{"▁days", 121}, {"▁ago", 130}}},
         {1, 0}},
        {"the new window begins with the rest of it",
         {{{"▁at", 100}, {"▁eleven", 110}, {"▁", 121}}},
         2,
         {{{"days", 122}, {"▁ago", 130}}},
         {0, 0}},
        {"nothing to compare", bro, 0, {{{"▁brown", 120}}}, {0, 0}},
        {"nothing new", bro, 2, {}, {0, 0}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(
            Reconciliation()(c.previous, c.trailingWordStart, c.current, c.suppressed, c.stableTokenFloor),
            c.dropped)
            << c.what;
}

TEST(WindowSeam, FindsFinalTokens) {
    using enum AsrModelVersion;
    EXPECT_EQ(trailingWordStartIndex({"▁hello"}), std::nullopt);
    EXPECT_EQ(trailingWordStartIndex({"▁hel", "lo", "▁wor", "ld"}), 2);
    EXPECT_EQ(stableTokenCount({"▁hel", "lo", " wor", "ld"}, {}, v3), 2);
    EXPECT_EQ(stableTokenCount({"▁hello"}, {}, std::nullopt), 0);
    const Pieces japanese{"a", "b", "c", "d"};
    EXPECT_EQ(stableTokenCount(japanese, std::vector{0, 5, 20, 30}, tdtJa), 2);
    EXPECT_EQ(stableTokenCount(japanese, std::vector{0, 5}, tdtJa), 0);
    EXPECT_TRUE(opensMidWord({"<unk>", "ing", "▁now"}, v3));
    EXPECT_FALSE(opensMidWord({"", "▁now"}, v3));
    EXPECT_FALSE(opensMidWord({"<unk>"}, std::nullopt));
    EXPECT_FALSE(opensMidWord({"ing"}, tdtJa));
}
