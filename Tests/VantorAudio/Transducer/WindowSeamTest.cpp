#include "VantorAudio/Transducer/WindowSeam.h"
#include "Platform/Text/Utf8.h"
#include "Platform/Text/WhiteSpace.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>

using namespace vantor;
using namespace vantor::WindowSeam;
namespace text = platform::text;

namespace {

/// The tokens that a window has heard, written as a text. Each word or punctuation mark is a token, which
/// begins in the frame with the number of its column. A hyphen continues a word from before the window.
struct Heard {
    std::vector<int> tokens, frames;
    std::vector<std::string> pieces;

    explicit Heard(const std::string& text) {
        const auto isLetter = [](char32_t c) { return c >= 'A' && c <= 'z'; };
        char32_t previous = ' ';
        for (int column = 0; const char32_t c : platform::utf8::codePoints(text)) {
            if (c != ' ' && c != '-') {
                if (!isLetter(previous) || !isLetter(c)) {
                    const bool needsMark = previous == ' ' && c != U'▁'; // a text may end with a mark alone
                    pieces.emplace_back(needsMark ? "▁" : "");
                    frames.push_back(column);
                }
                platform::utf8::append(pieces.back(), c);
            }
            previous = c;
            ++column;
        }
        for (const std::string& piece : pieces) tokens.push_back(int(std::hash<std::string>()(piece)));
    }
    /// Returns the tokens that begin in these frames.
    TokenLists between(int firstFrame, int endFrame = 1000) const {
        const auto indexOf = [&](int frame) {
            return std::ranges::lower_bound(frames, frame) - frames.begin();
        };
        const auto first = indexOf(firstFrame), end = indexOf(endFrame);
        return {{tokens.begin() + first, tokens.begin() + end},
                {frames.begin() + first, frames.begin() + end},
                {pieces.begin() + first, pieces.begin() + end}};
    }
};

/// Joins the texts of two windows. A bar marks where the new text begins.
std::string join(const Heard& oldText, const Heard& newText, int finalTokenCount) {
    const TokenLists old = oldText.between(0);
    const int lastWord = trailingWordStartIndex(old.pieces).value_or(0);
    // As in a live stream, the new window's text is used from about the start of the last old word, which may
    // have been cut off. Earlier tokens of the new window are only compared with the old text.
    const int seam = old.timestamps[std::size_t(lastWord)] - jitterFrames;
    const TokenLists beforeSeam = newText.between(0, seam), afterSeam = newText.between(seam);
    const DropCounts dropped =
        reconcileFinalWindowSeam(old, lastWord, afterSeam, beforeSeam, finalTokenCount);
    const Pieces kept(old.pieces.begin(), old.pieces.end() - dropped.fromOld),
        added(afterSeam.pieces.begin() + dropped.fromNew, afterSeam.pieces.end());
    const std::string joined = text::joined(kept, "") + "|" + text::joined(added, "");
    return text::replacing(joined, "▁", " ").substr(1); // without the leading space
}

} // namespace

TEST(WindowSeam, JoinsWords) {
    const struct {
        const char *oldText, *newText; ///< what two windows have heard; a letter's column is its time
        const char* joined;            ///< a bar marks where the new text begins
        int finalTokenCount = 0;       ///< how many old tokens must stay
    } cases[] = {
        {"the quick bro", // the last word was cut off
         "          brown fox", "the quick| brown fox"},
        {"the quick brown", // the last word is repeated
         "           brown fox", "the quick brown| fox"},
        {"one two three", // the new window has heard "two" differently, and is believed
         "    too three ten", "one| too three ten"},
        {"one two three", // unless "two" is final
         "    too three ten", "one two three| ten", /*finalTokenCount=*/2},
        {"the quick brown", // the new window begins within a word, which the hyphen means
         "     -ick brown fox", "the quick brown| fox"},
        {"the quick bro", // the last word was cut off, and no other follows
         "          brown.", "the quick| brown."},
        {"the end.", // the new window has misheard the last word, because it begins there
         "    hand.", "the end.|"},
        {"the quick bro", // the new window began before the last word, so its version is believed
         "    quick fox.", "the quick| fox."},
        {"please do.", // the old window has missed a word at its end, but its full stop stays
         "please do it.", "please do.| it."},
        {"he said no", // "no" is said twice, and the new window places the first "no" earlier
         "  no          no way", "he said no| no way"},
        {"the end.", // the last word is repeated with its full stop
         "     end. Now then", "the end.| Now then"},
        {"ten two ten", // two words are repeated; "ten" was also said before them
         "    two ten six", "ten two ten| six"},
        {"one two six", // two words are repeated; "two" is also said after them
         "    two six two", "one two six| two"},
        {"two six   six", // "six" was said twice, and both are repeated
         "two six   six      two", "two six six| two"},
        {"I don't", // a word with an apostrophe is repeated
         "  don’t know that", "I don't| know that"},
        {"at ten ▁", // the last word was cut off right after the mark with which words begin
         "       weeks ago", "at ten| weeks ago"},
        {"at ten ▁", // the new window begins right after that mark
         "       -weeks ago", "at ten |weeks ago"},
        {"bro", // the old text's first word always stays, even if it was cut off
         "brown", "bro| brown"},
        {"the quick bro", // the new window has heard nothing
         "", "the quick bro|"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(join(Heard(c.oldText), Heard(c.newText), c.finalTokenCount), c.joined);
}

TEST(WindowSeam, FindsTheStartOfTheLastWord) {
    EXPECT_EQ(trailingWordStartIndex({"▁hel", "lo", "▁wor", "ld"}), 2);
    EXPECT_EQ(trailingWordStartIndex({"▁hello"}), std::nullopt) << "the text's first word doesn't count";
}

TEST(WindowSeam, CountsFinalTokens) {
    using enum AsrModelVersion;
    // The last word isn't final.
    EXPECT_EQ(stableTokenCount({"▁hel", "lo", " wor", "ld"}, /*timestamps=*/{}, v3), 2);
    EXPECT_EQ(stableTokenCount({"▁hello"}, /*timestamps=*/{}, std::nullopt), 0);
    // Japanese words have no marks. There, the tokens of the last 12 frames aren't final.
    const Pieces japanese{"今", "日", "は", "雨"};
    EXPECT_EQ(stableTokenCount(japanese, std::vector{0, 5, 20, 30}, tdtJa), 2);
    EXPECT_EQ(stableTokenCount(japanese, std::vector{0, 5}, tdtJa), 0) << "without a frame for each token";
}

TEST(WindowSeam, TellsWhetherAWindowBeginsWithinAWord) {
    using enum AsrModelVersion;
    EXPECT_TRUE(opensMidWord({"<unk>", "ing", "▁now"}, v3)); // unknown tokens don't count
    EXPECT_FALSE(opensMidWord({"", "▁now"}, v3));
    EXPECT_FALSE(opensMidWord({"<unk>"}, std::nullopt));
    EXPECT_FALSE(opensMidWord({"ing"}, tdtJa)) << "Japanese words have no marks";
}
