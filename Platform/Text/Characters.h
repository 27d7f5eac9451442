#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

/// Functions for characters as users see them. A character may consist of several code points, as many emoji
/// do (an extended grapheme cluster). The views returned point into the argument.
namespace platform::text {

std::vector<std::string_view> characters(std::string_view text);
std::size_t characterCount(std::string_view text);
/// These return the first or last `count` characters, or the text without them. The text may have fewer.
std::string_view prefix(std::string_view text, std::size_t count);
std::string_view suffix(std::string_view text, std::size_t count);
std::string_view droppingFirst(std::string_view text, std::size_t count);
std::string_view droppingLast(std::string_view text, std::size_t count);

/// Returns whether the texts are canonically equivalent: "e" with a combining accent equals "é".
bool equal(std::string_view a, std::string_view b);
std::size_t hash(std::string_view text);
/// Finds all occurrences of `what`, from left to right and without overlaps. Compares like equal(). Doesn't
/// find "e" in "é", however that is written. Returns nothing for an empty `what`.
std::vector<std::string_view> occurrences(std::string_view text, std::string_view what);
/// Replaces everything that occurrences() finds. The simpler text::replacing() compares bytes.
std::string replacingEquivalent(std::string_view text, std::string_view what, std::string_view with);

/// Splits the text into sentences, each with the white space that follows it.
std::vector<std::string_view> sentences(std::string_view text);

/// For unordered containers whose keys compare by canonical equivalence.
struct Hash {
    using is_transparent = void;
    std::size_t operator()(std::string_view text) const { return hash(text); }
};
struct Equal {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const { return equal(a, b); }
};

} // namespace platform::text
