#pragma once

#include "VantorAudio/Recognition/CustomVocabulary.h"

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vantor {

/// How words of a transcript are compared with terms, and how a term is written in their place.
namespace VocabularyText {

/// Lower case, only letters, numbers, apostrophes and hyphens, one space between words.
std::string normalizeForSimilarity(std::string_view text);
/// The same after typographic apostrophes have become plain ones.
std::string lexicalForm(std::string_view text);
/// A lexical form without all that is neither letter nor number.
std::string lettersAndNumbers(std::string_view lexical);

/// A text as similarities are worked out from it: one number a character, whatever its case.
std::u32string comparable(std::string_view text);
/// From 0 to 1, for the same characters.
float similarity(std::u32string_view a, std::u32string_view b);
inline float stringSimilarity(std::string_view a, std::string_view b) {
    return similarity(comparable(a), comparable(b));
}
/// Characters to insert, remove or replace.
int editDistance(std::string_view a, std::string_view b);

/// One way to write a term.
struct NormalizedForm {
    std::string normalized; ///< never empty
    std::u32string letters; ///< the same, comparable
    int wordCount = 1;
    std::optional<std::string> matchedAlias; ///< nothing for the term itself
    bool operator==(const NormalizedForm&) const = default;
};
/// The term first; each form once.
std::vector<NormalizedForm> normalizedForms(std::string_view canonicalTerm,
                                            std::span<const std::string> aliases);
bool contains(std::span<const NormalizedForm> forms, std::string_view normalized);

/// Whether words read as the term, or as its possessive. Both are lexical forms.
bool isCanonicalMatch(std::string_view lexical, std::string_view canonicalKey);
/// The words that aren't empty, a space between them.
std::string joinedWords(std::span<const std::string> words);
std::vector<std::string_view> words(std::string_view text); ///< between spaces

/// Apostrophes stay.
std::string withoutOuterPunctuation(std::string_view text);

/// "acme's" gives way to "Acme's".
std::string preservingPossessive(std::string_view replacement, std::string_view original);
/// "(acme)," gives way to "(Acme),".
std::string preservingBoundaryPunctuation(std::string_view replacement,
                                          std::span<const std::string> spanWords);
/// A capital at the start stays.
std::string preserveCapitalization(std::string_view original, std::string_view replacement);

} // namespace VocabularyText
} // namespace vantor
