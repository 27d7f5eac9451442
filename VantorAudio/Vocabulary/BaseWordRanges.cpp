#include "VantorAudio/Vocabulary/BaseWordRanges.h"

#include "Platform/Text/Characters.h"
#include "Platform/Text/CodePoints.h"
#include "Platform/Text/Utf8.h"

#include <algorithm>
#include <array>
#include <map>
#include <utility>

namespace vantor {

namespace codepoints = platform::codepoints;
namespace utf8 = platform::utf8;

namespace {

constexpr std::array<std::string_view, 6> leadingQuotes{"\"", "“", "«", "‹", "「", "『"};
constexpr std::array<std::string_view, 6> trailingQuotes{"\"", "”", "»", "›", "」", "』"};
constexpr std::array<std::string_view, 7> trailingPunctuation{".", ",", ";", "…", "。", "、", "；"};
/// Symbols that may belong to a word, even as its first or last character: ".net", "50%".
constexpr std::array<std::string_view, 14> symbolsInWords{"#",  "@", ".", "%", "&", "*", "/",
                                                          "\\", "_", "-", "`", "'", "’", "^"};

template<class Characters>
bool isIn(const Characters& set, std::string_view character) {
    return std::ranges::find(set, character) != set.end();
}

bool isLetterOrNumber(std::string_view character) {
    const char32_t first = utf8::first(character);
    return codepoints::isLetter(first) || codepoints::isNumber(first);
}

/// Whether this character may be the first or last one (the boundary) of a word, as in "$5" and "C++".
/// Brackets, for example, can't belong to a word.
bool isSafeLexicalBoundary(std::string_view character) {
    if (isLetterOrNumber(character) || isIn(symbolsInWords, character)) return true;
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

/// The transcript's text, indexed by character.
class IndexedText {
public:
    explicit IndexedText(std::string_view text) : text_(text), characters_(platform::text::characters(text)) {
        nextLetterOrNumber_.assign(characters_.size() + 1, count());
        for (int i = count() - 1; i >= 0; --i)
            nextLetterOrNumber_[std::size_t(i)] =
                isLetterOrNumber(at(i)) ? i : nextLetterOrNumber_[std::size_t(i) + 1];
    }

    int count() const { return int(characters_.size()); }
    std::string_view at(int index) const { return characters_[std::size_t(index)]; }
    /// Returns the position of the first letter or number from `index` on, or the end.
    int nextLetterOrNumber(int index) const { return nextLetterOrNumber_[std::size_t(index)]; }
    int byteOf(int index) const {
        return index == count() ? int(text_.size()) : int(at(index).data() - text_.data());
    }
    /// Returns the end of `word` if the text has this word at `begin`, otherwise nothing.
    std::optional<int> endOf(std::string_view word, int begin) const {
        const std::size_t byte = std::size_t(byteOf(begin));
        if (!text_.substr(byte).starts_with(word)) return std::nullopt;
        const int endByte = int(byte + word.size());
        int end = begin;
        while (end < count() && byteOf(end) < endByte) ++end;
        const bool splitsCharacter = byteOf(end) > endByte;
        return splitsCharacter ? std::nullopt : std::optional(end);
    }

    /// Returns the byte range of the word itself ("lexical"), without quotation marks around it and
    /// punctuation after it. Returns nothing if it has other characters around it that can't belong to a
    /// word, such as brackets.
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
    std::vector<int> nextLetterOrNumber_;
};

/// Returns the positions of all words, if there is exactly one solution. The words must follow each other
/// with only punctuation and spaces in between.
std::optional<std::vector<IndexRange>> uniqueAlignment(const IndexedText& text,
                                                       std::span<const std::string> words) {
    /// A possible position of a word. All earlier words can be placed before it.
    struct Place {
        int begin = 0;
        int previousEnd = 0;  ///< where the word before it ends
        bool isUnique = true; ///< whether there is only one way to place all words up to this one
    };
    // For each word, its possible places, with their ends as keys. The first element isn't a word, but the
    // beginning of the text.
    std::vector<std::map<int, Place>> places{{{0, Place()}}};
    for (const std::string& word : words) {
        std::map<int, Place> next;
        for (const auto& [previousEnd, previous] : places.back()) {
            // A word can't begin after the next letter or number, which would then belong to no word.
            const int lastBegin = std::min(text.nextLetterOrNumber(previousEnd), text.count() - 1);
            for (int begin = previousEnd; begin <= lastBegin; ++begin)
                if (const auto end = text.endOf(word, begin)) {
                    const auto [place, isNew] = next.try_emplace(*end, Place{begin, previousEnd});
                    place->second.isUnique = isNew && previous.isUnique;
                }
        }
        places.push_back(std::move(next));
    }

    std::optional<int> end;
    for (const auto& [lastEnd, place] : places.back()) {
        const bool isOnlyPunctuationLeft = text.nextLetterOrNumber(lastEnd) == text.count();
        if (!isOnlyPunctuationLeft) continue;
        if (end || !place.isUnique) return std::nullopt; // there are several solutions
        end = lastEnd;
    }
    if (!end) return std::nullopt;
    std::vector<IndexRange> alignment(words.size());
    for (std::size_t i = words.size(); i > 0; --i) {
        const Place& place = places[i].at(*end);
        alignment[i - 1] = {place.begin, *end};
        end = place.previousEnd;
    }
    return alignment;
}

} // namespace

std::vector<std::optional<IndexRange>> alignBaseWordsToUTF8Ranges(std::string_view baseText,
                                                                  std::span<const std::string> baseWords) {
    std::vector<std::optional<IndexRange>> ranges(baseWords.size());
    if (baseWords.empty() || std::ranges::find(baseWords, "") != baseWords.end()) return ranges;
    const IndexedText text(baseText);
    if (const auto alignment = uniqueAlignment(text, baseWords))
        std::ranges::transform(*alignment, ranges.begin(),
                               // without quotation marks and punctuation around the word
                               [&](IndexRange word) { return text.lexicalUTF8Range(word); });
    return ranges;
}

std::optional<std::string_view> substringOfUTF8Range(std::string_view text, IndexRange range) {
    if (range.begin < 0 || range.begin > range.end || std::size_t(range.end) > text.size())
        return std::nullopt;
    const auto characters = platform::text::characters(text);
    const auto addressOf = [](std::string_view character) { return character.data(); };
    // Whether a character begins at this byte, or the text ends there.
    const auto isBoundary = [&](int byte) {
        return std::size_t(byte) == text.size() ||
               std::ranges::binary_search(characters, text.data() + byte, {}, addressOf);
    };
    if (!isBoundary(range.begin) || !isBoundary(range.end)) return std::nullopt;
    return text.substr(std::size_t(range.begin), std::size_t(range.end - range.begin));
}

} // namespace vantor
