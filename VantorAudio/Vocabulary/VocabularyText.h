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

/// Normalises a text: converts it to lower case, and keeps only letters, numbers, plain apostrophes, hyphens
/// and single spaces. "Hello, World!" becomes "hello world".
std::string normalizeForSimilarity(std::string_view text);
/// The same, but turns typographic apostrophes into plain ones instead of dropping them.
std::string lexicalForm(std::string_view text);
/// Removes everything but letters and numbers from a lexical form.
std::string lettersAndNumbers(std::string_view lexical);

/// Converts a text for similarity calculations: one number per character, ignoring case.
std::u32string comparable(std::string_view text);
/// Returns how similar two texts are, from 0 to 1. The result is 1 for the same characters.
float similarity(std::u32string_view a, std::u32string_view b);
inline float stringSimilarity(std::string_view a, std::string_view b) {
    return similarity(comparable(a), comparable(b));
}
/// Returns how many characters to insert, remove or replace.
int editDistance(std::string_view a, std::string_view b);

/// One way to write a term.
struct NormalizedForm {
    std::string normalized; ///< never empty
    std::u32string letters; ///< the same, converted by `comparable`
    int wordCount = 1;
    std::optional<std::string> matchedAlias; ///< empty for the term itself
    bool operator==(const NormalizedForm&) const = default;
};
/// Returns the forms of a term and its aliases, each once, the term first.
std::vector<NormalizedForm> normalizedForms(std::string_view canonicalTerm,
                                            std::span<const std::string> aliases);
bool contains(std::span<const NormalizedForm> forms, std::string_view normalized);

/// Returns whether words match the term or its possessive. Both are lexical forms.
bool isCanonicalMatch(std::string_view lexical, std::string_view canonicalKey);
/// Joins the words that aren't empty with spaces.
std::string joinedWords(std::span<const std::string> words);
std::vector<std::string_view> words(std::string_view text); ///< split at spaces

/// Removes punctuation from both ends, except apostrophes.
std::string withoutOuterPunctuation(std::string_view text);

/// Turns "Acme" into "Acme's" if it replaces "acme's".
std::string preservingPossessive(std::string_view replacement, std::string_view original);
/// Turns "Acme" into "(Acme)," if it replaces "(acme),".
std::string preservingBoundaryPunctuation(std::string_view replacement,
                                          std::span<const std::string> spanWords);
/// Capitalises the replacement if the original begins with a capital.
std::string preserveCapitalization(std::string_view original, std::string_view replacement);

} // namespace VocabularyText
} // namespace vantor
