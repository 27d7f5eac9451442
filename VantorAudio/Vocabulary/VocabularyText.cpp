#include "VantorAudio/Vocabulary/VocabularyText.h"

#include "Platform/Text/Characters.h"
#include "Platform/Text/CodePoints.h"
#include "Platform/Text/Forms.h"
#include "Platform/Text/Utf8.h"
#include "Platform/Text/WhiteSpace.h"
#include "VantorAudio/Foundation/StringUtils.h"

#include <algorithm>
#include <array>

namespace vantor {

namespace codepoints = platform::codepoints;
namespace text = platform::text;
namespace utf8 = platform::utf8;

namespace {

constexpr std::array<std::string_view, 13> closingPunctuation{".", ",", "!", "?",  ";", ":", "…",
                                                              ")", "]", "}", "\"", "”", "»"};
constexpr std::array<std::string_view, 8> openingPunctuation{"(", "[", "{", "\"", "“", "«", "¿", "¡"};

std::string withPlainApostrophes(std::string_view source) { return text::replacing(source, "’", "'"); }

/// Punctuation that doesn't belong to a possessive.
bool isOuterPunctuation(char32_t codePoint) {
    return codepoints::isPunctuation(codePoint) && codePoint != '\'' && codePoint != U'’';
}

template<class Characters>
bool isIn(const Characters& set, std::string_view character) {
    return std::ranges::find(set, character) != set.end();
}

bool isUppercase(std::string_view character) {
    return text::lowercased(character) != character && text::uppercased(character) == character;
}
bool isLowercase(std::string_view character) {
    return text::uppercased(character) != character && text::lowercased(character) == character;
}

using Punctuation = std::span<const std::string_view>;
std::string joined(Punctuation marks) { return text::joined(std::vector(marks.begin(), marks.end()), ""); }
/// Returns the marks that a text lacks at its end. To end with "),", the text "Acme (UK)" lacks only the ",".
std::string missingAtEnd(const std::string& text, Punctuation closing) {
    std::size_t presentMarks = closing.size();
    while (!text.ends_with(joined(closing.first(presentMarks)))) --presentMarks;
    return joined(closing.subspan(presentMarks));
}
/// Returns the marks that a text lacks at its beginning.
std::string missingAtBeginning(const std::string& text, Punctuation opening) {
    std::size_t missingMarks = 0;
    while (!text.starts_with(joined(opening.subspan(missingMarks)))) ++missingMarks;
    return joined(opening.first(missingMarks));
}

} // namespace

namespace VocabularyText {

std::string normalizeForSimilarity(std::string_view source) {
    std::string result;
    // Compose accents with their letters, so that the same words always have the same bytes.
    const std::string lower = text::nfc(text::lowercased(source));
    for (std::size_t position = 0; position < lower.size();) {
        const char32_t letter = utf8::next(lower, position);
        if (codepoints::isAlphanumeric(letter) || letter == '\'' || letter == '-')
            utf8::append(result, letter);
        else if ((letter == ' ' || letter == '\t' || letter == '\n') && !result.empty() &&
                 result.back() != ' ')
            result += ' ';
    }
    if (result.ends_with(' ')) result.pop_back();
    return result;
}

std::string matchKey(std::string_view source) { return normalizeForSimilarity(withPlainApostrophes(source)); }

std::string lettersAndNumbers(std::string_view source) {
    std::u32string letters = utf8::codePoints(source);
    std::erase_if(letters, [](char32_t letter) { return !codepoints::isAlphanumeric(letter); });
    return utf8::fromCodePoints(letters);
}

std::u32string characterCodes(std::string_view source) {
    const std::string lower = text::nfc(text::lowercased(source));
    std::u32string letters;
    for (const std::string_view character : text::characters(lower)) {
        std::size_t length = 0;
        const char32_t first = utf8::next(character, length);
        // Characters of several code points get their own numbers, above the range of Unicode.
        constexpr char32_t unicodeEnd = 0x11'0000;
        letters +=
            length == character.size() ? first : unicodeEnd + char32_t(text::hash(character) & 0x7FFF'FFFF);
    }
    return letters;
}

float similarity(std::u32string_view a, std::u32string_view b) {
    const std::size_t longest = std::max(a.size(), b.size());
    if (longest == 0) return 1;
    const int distance =
        StringUtils::levenshteinDistance(std::span(a.data(), a.size()), std::span(b.data(), b.size()));
    return 1 - float(distance) / float(longest);
}

int editDistance(std::string_view a, std::string_view b) { return StringUtils::levenshteinDistance(a, b); }

std::vector<NormalizedForm> normalizedForms(std::string_view canonicalTerm,
                                            std::span<const std::string> aliases) {
    std::vector<NormalizedForm> forms;
    const auto add = [&](std::string_view source, std::optional<std::string> alias) {
        std::string normalized = normalizeForSimilarity(source);
        if (normalized.empty() || contains(forms, normalized)) return;
        std::u32string letters = characterCodes(normalized);
        const int count = int(words(normalized).size());
        forms.push_back({std::move(normalized), std::move(letters), count, std::move(alias)});
    };
    add(canonicalTerm, std::nullopt);
    for (const std::string& alias : aliases) add(alias, alias);
    return forms;
}

bool contains(std::span<const NormalizedForm> forms, std::string_view normalized) {
    return std::ranges::find(forms, normalized, &NormalizedForm::normalized) != forms.end();
}

bool isCanonicalMatch(std::string_view words, std::string_view term) {
    if (words == term) return true;
    if (words.ends_with("'s") && !term.ends_with("'s")) return words.substr(0, words.size() - 2) == term;
    return words.ends_with("s'") && term.ends_with('s') && words.substr(0, words.size() - 1) == term;
}

std::string joinedWords(std::span<const std::string> list) {
    std::string joined;
    for (const std::string& word : list) {
        if (word.empty()) continue;
        if (!joined.empty()) joined += ' ';
        joined += word;
    }
    return joined;
}

std::vector<std::string_view> words(std::string_view source) {
    std::vector<std::string_view> pieces = text::split(source, " ");
    std::erase(pieces, "");
    return pieces;
}

std::string withoutOuterPunctuation(std::string_view source) {
    const std::u32string letters = utf8::codePoints(source);
    const auto begin = std::ranges::find_if_not(letters, isOuterPunctuation);
    const auto end =
        std::find_if_not(letters.rbegin(), std::make_reverse_iterator(begin), isOuterPunctuation);
    return utf8::fromCodePoints({begin, end.base()});
}

std::string preservingPossessive(std::string_view replacement, std::string_view original) {
    const std::string trimmed = withoutOuterPunctuation(original);
    const std::string lower = text::lowercased(withPlainApostrophes(trimmed));
    const bool isSingular = lower.ends_with("'s"), isPlural = lower.ends_with("s'"); // "boss's", "bosses'"
    const std::string term = matchKey(replacement);
    if ((!isSingular && !isPlural) || text::characterCount(trimmed) < 3 || term.ends_with("'s") ||
        term.ends_with('\''))
        return std::string(replacement);

    const int endingLength = isSingular ? 2 : 1; // "'s" or only the apostrophe
    const std::string words = matchKey(text::droppingLast(trimmed, endingLength));
    if (const std::size_t lastSpace = words.rfind(' '); lastSpace != words.npos) {
        // The possessive ending belongs to the last word: in "acme cloud's", to "cloud". If "Acme" replaces
        // these words, the term resembles "acme" more than "acme cloud". So it doesn't stand for the last
        // word, and gets no ending.
        const std::string termLetters = lettersAndNumbers(term);
        const std::string_view otherWords = std::string_view(words).substr(0, lastSpace);
        const float similarityToAll = stringSimilarity(lettersAndNumbers(words), termLetters),
                    similarityToOthers = stringSimilarity(lettersAndNumbers(otherWords), termLetters);
        if (similarityToAll <= similarityToOthers) return std::string(replacement);
    }
    const bool endsWithS = term.ends_with('s');
    if (isPlural) return std::string(replacement) + (endsWithS ? "'" : ""); // only an s can precede the "'"
    if (endsWithS) {
        // The "'s" may be no possessive, but the end of the term, as in "Atla's" for "Atlas".
        const std::string_view termWithoutS = std::string_view(term).substr(0, term.size() - 1);
        if (editDistance(words, termWithoutS) < editDistance(words, term)) return std::string(replacement);
    }
    return std::string(replacement) + std::string(text::suffix(trimmed, 2));
}

std::string preservingBoundaryPunctuation(std::string_view replacement,
                                          std::span<const std::string> spanWords) {
    const auto isNotEmpty = [](const std::string& word) { return !word.empty(); };
    const auto first = std::ranges::find_if(spanWords, isNotEmpty);
    std::string result(replacement);
    if (first == spanWords.end() || replacement.empty()) return result;
    const auto last = std::find_if(spanWords.rbegin(), spanWords.rend(), isNotEmpty);

    const auto firstWord = text::characters(*first), lastWord = text::characters(*last);
    const auto isOpening = [](std::string_view character) { return isIn(openingPunctuation, character); };
    const auto isClosing = [](std::string_view character) { return isIn(closingPunctuation, character); };
    const auto openingEnd = std::ranges::find_if_not(firstWord, isOpening);
    const auto closingBegin = std::find_if_not(lastWord.rbegin(), lastWord.rend(), isClosing).base();
    const bool isFirstWordPunctuation = openingEnd == firstWord.end(),
               isLastWordPunctuation = closingBegin == lastWord.begin();
    if (isFirstWordPunctuation || isLastWordPunctuation) return result;
    result += missingAtEnd(result, {closingBegin, lastWord.end()});
    return missingAtBeginning(result, {firstWord.begin(), openingEnd}) + result;
}

std::string preserveCapitalization(std::string_view original, std::string_view replacement) {
    const std::string_view first = text::prefix(replacement, 1);
    if (!isUppercase(text::prefix(original, 1)) || !isLowercase(first)) return std::string(replacement);
    return text::uppercased(first) + std::string(replacement.substr(first.size()));
}

} // namespace VocabularyText
} // namespace vantor
