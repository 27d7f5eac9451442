#include "VantorAudio/Vocabulary/BaseWordRanges.h"

#include "Platform/Text/Characters.h"
#include "Platform/Text/CodePoints.h"
#include "Platform/Text/Utf8.h"

#include <algorithm>
#include <array>
#include <set>
#include <utility>

namespace vantor {

namespace codepoints = platform::codepoints;
namespace utf8 = platform::utf8;

namespace {

constexpr std::array<std::string_view, 6> leadingQuotes{"\"", "“", "«", "‹", "「", "『"};
constexpr std::array<std::string_view, 6> trailingQuotes{"\"", "”", "»", "›", "」", "』"};
constexpr std::array<std::string_view, 7> trailingPunctuation{".", ",", ";", "…", "。", "、", "；"};
constexpr std::array<std::string_view, 14> technicalSymbols{"#",  "@", ".", "%", "&", "*", "/",
                                                            "\\", "_", "-", "`", "'", "’", "^"};

template<class Characters>
bool isIn(const Characters& set, std::string_view character) {
    return std::ranges::find(set, character) != set.end();
}

bool isLetterOrNumber(std::string_view character) {
    const char32_t first = utf8::first(character);
    return codepoints::isLetter(first) || codepoints::isNumber(first);
}

/// Whether a word may begin or end with this character, as in "$5" and "C++".
bool isSafeLexicalBoundary(std::string_view character) {
    if (isLetterOrNumber(character) || isIn(technicalSymbols, character)) return true;
    bool hasSymbol = false;
    for (std::size_t position = 0; position < character.size();) {
        const char32_t codePoint = utf8::next(character, position);
        const auto category = codepoints::category(codePoint);
        const bool isSymbol =
            category == codepoints::Category::mathSymbol || category == codepoints::Category::currencySymbol;
        if (!isSymbol && !codepoints::isMark(codePoint)) return false;
        hasSymbol |= isSymbol;
    }
    return hasSymbol;
}

/// A text indexed by character.
class BaseText {
public:
    explicit BaseText(std::string_view text) : text_(text), characters_(platform::text::characters(text)) {
        nextLetter_.assign(characters_.size() + 1, count());
        for (int i = count() - 1; i >= 0; --i)
            nextLetter_[std::size_t(i)] = isLetterOrNumber(at(i)) ? i : nextLetter_[std::size_t(i) + 1];
    }

    int count() const { return int(characters_.size()); }
    std::string_view at(int index) const { return characters_[std::size_t(index)]; }
    /// Returns the position of the first letter or number from `index` on, or the end.
    int nextLetter(int index) const { return nextLetter_[std::size_t(index)]; }
    int byteOf(int index) const {
        return index == count() ? int(text_.size()) : int(at(index).data() - text_.data());
    }
    /// Returns the end of `word` if the text has this word at `begin`, otherwise nothing.
    std::optional<int> endOf(std::string_view word, int begin) const {
        const std::size_t byte = std::size_t(byteOf(begin));
        if (!text_.substr(byte).starts_with(word)) return std::nullopt;
        int end = begin;
        while (end < count() && byteOf(end) < int(byte + word.size())) ++end;
        return byteOf(end) == int(byte + word.size()) ? std::optional(end) : std::nullopt;
    }

    /// Returns the byte range of a word without surrounding quotation marks and punctuation. Returns nothing
    /// if it then still begins or ends with unsuitable characters.
    std::optional<IndexRange> lexicalUTF8Range(IndexRange word) const {
        while (!word.isEmpty() && isIn(leadingQuotes, at(word.begin))) ++word.begin;
        while (!word.isEmpty() &&
               (isIn(trailingQuotes, at(word.end - 1)) || isIn(trailingPunctuation, at(word.end - 1))))
            --word.end;
        if (word.isEmpty() || !isSafeLexicalBoundary(at(word.begin)) ||
            !isSafeLexicalBoundary(at(word.end - 1)))
            return std::nullopt;
        return IndexRange{byteOf(word.begin), byteOf(word.end)};
    }

private:
    std::string_view text_;
    std::vector<std::string_view> characters_;
    std::vector<int> nextLetter_;
};

/// Returns the positions of all words, if there is exactly one solution. The words must follow each other
/// with only punctuation and spaces in between. Tries all positions of the first word, for each of them all
/// positions of the second, and so on, until it finds a second solution.
std::optional<std::vector<IndexRange>> uniqueAlignment(const BaseText& text,
                                                       std::span<const std::string> words) {
    struct Frame {
        int word, cursor; ///< the word to place, and where the previous one ends
        int next;         ///< the next start to try
        int foundBefore;  ///< number of solutions before this word was tried
    };
    std::vector<Frame> frames{{0, 0, 0, 0}};
    std::vector<IndexRange> alignment, solution;
    std::set<std::pair<int, int>> failed; // (word, cursor) pairs without a solution
    int found = 0;
    while (!frames.empty()) {
        Frame& frame = frames.back();
        // The next word may begin only before or at the next letter, so that no letter is skipped.
        const int limit = text.nextLetter(frame.cursor);
        const bool isComplete = frame.word == int(words.size());
        if (isComplete && limit == text.count()) {
            // All words are placed, and only punctuation is left.
            if (++found == 2) return std::nullopt;
            solution = alignment;
        } else if (!isComplete && frame.next <= limit && frame.next < text.count()) {
            const int begin = frame.next++;
            const auto end = text.endOf(words[std::size_t(frame.word)], begin);
            if (end && !failed.contains({frame.word + 1, *end})) {
                alignment.push_back({begin, *end});
                frames.push_back({frame.word + 1, *end, *end, found});
            }
            continue;
        } else if (frame.foundBefore == found) {
            // There is no solution from here. Remember this, because other positions may lead here again.
            failed.emplace(frame.word, frame.cursor);
        }
        frames.pop_back();
        if (!alignment.empty()) alignment.pop_back();
    }
    return found == 1 ? std::optional(solution) : std::nullopt;
}

} // namespace

std::vector<std::optional<IndexRange>> alignBaseWordsToUTF8Ranges(std::string_view baseText,
                                                                  std::span<const std::string> baseWords) {
    std::vector<std::optional<IndexRange>> ranges(baseWords.size());
    if (baseWords.empty() || std::ranges::find(baseWords, "") != baseWords.end()) return ranges;
    const BaseText text(baseText);
    if (const auto alignment = uniqueAlignment(text, baseWords))
        std::ranges::transform(*alignment, ranges.begin(),
                               [&](IndexRange word) { return text.lexicalUTF8Range(word); });
    return ranges;
}

std::optional<std::string_view> substringOfUTF8Range(std::string_view text, IndexRange range) {
    if (range.begin < 0 || range.begin > range.end || std::size_t(range.end) > text.size())
        return std::nullopt;
    const auto characters = platform::text::characters(text);
    const auto isBoundary = [&](int byte) {
        return std::size_t(byte) == text.size() ||
               std::ranges::binary_search(characters, text.data() + byte, {},
                                          [](std::string_view character) { return character.data(); });
    };
    if (!isBoundary(range.begin) || !isBoundary(range.end)) return std::nullopt;
    return text.substr(std::size_t(range.begin), std::size_t(range.end - range.begin));
}

} // namespace vantor
