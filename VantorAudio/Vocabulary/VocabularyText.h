#pragma once

#include "VantorAudio/Recognition/CustomVocabulary.h"

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vantor {

/// Compares a transcript's words with terms, and adapts a term to the words that it replaces.
namespace VocabularyText {

/// Normalises a text to compare its similarity with others: converts it to lower case, and keeps only
/// letters, numbers, plain apostrophes, hyphens and single spaces. "Hello, World!" becomes "hello world".
std::string normalizeForSimilarity(std::string_view text);
/// Normalises a text to find out whether it is equal to another. The same as `normalizeForSimilarity`, but
/// turns typographic apostrophes into plain ones instead of dropping them.
std::string matchKey(std::string_view text);
/// Removes everything but letters and numbers.
std::string lettersAndNumbers(std::string_view text);

/// Returns one number for each character of a text, the same for capital and small letters.
std::u32string characterCodes(std::string_view text);
/// Returns how similar two results of `characterCodes` are, from 0 to 1. The result is 1 for the same
/// characters.
float similarity(std::u32string_view a, std::u32string_view b);
inline float stringSimilarity(std::string_view a, std::string_view b) {
    return similarity(characterCodes(a), characterCodes(b));
}
/// Returns how many characters to insert, remove or replace.
int editDistance(std::string_view a, std::string_view b);

/// One way to write a term: the term itself or one of its aliases.
struct NormalizedForm {
    std::string normalized; ///< never empty
    std::u32string letters; ///< its `characterCodes`, to compute similarities quickly
    int wordCount = 1;
    std::optional<std::string> matchedAlias; ///< empty for the term itself
    bool operator==(const NormalizedForm&) const = default;
};
/// Returns the forms of a term and its aliases, each once, the term first.
std::vector<NormalizedForm> normalizedForms(std::string_view canonicalTerm,
                                            std::span<const std::string> aliases);
bool contains(std::span<const NormalizedForm> forms, std::string_view normalized);

/// Returns whether some words are the term or its possessive. Both arguments are results of `matchKey`.
bool isCanonicalMatch(std::string_view wordsKey, std::string_view canonicalKey);
/// Joins the words with spaces in between. Skips empty words.
std::string joinedWords(std::span<const std::string> words);
std::vector<std::string_view> words(std::string_view text); ///< split at spaces

/// Removes punctuation from both ends, except apostrophes.
std::string withoutOuterPunctuation(std::string_view text);

/// Turns "Acme" into "Acme's" if it replaces "acme's".
std::string preservingPossessive(std::string_view replacement, std::string_view original);
/// Turns "Acme" into "(Acme)," if it replaces "(acme),".
std::string preservingBoundaryPunctuation(std::string_view replacement,
                                          std::span<const std::string> spanWords);
/// Capitalises the replacement if the original begins with a capital. Here, the original comes first.
std::string preserveCapitalization(std::string_view original, std::string_view replacement);

} // namespace VocabularyText
} // namespace vantor
