#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

/// A character is an extended grapheme cluster. Views point into the argument. Plain ASCII takes a fast path.
namespace platform::text {

std::vector<std::string_view> characters(std::string_view text);
std::size_t characterCount(std::string_view text);
/// The first or last `count` characters, or all there are.
std::string_view prefix(std::string_view text, std::size_t count);
std::string_view suffix(std::string_view text, std::size_t count);
std::string_view droppingFirst(std::string_view text, std::size_t count);
std::string_view droppingLast(std::string_view text, std::size_t count);

/// Canonical equivalence: "e" with a combining accent equals "é".
bool equal(std::string_view a, std::string_view b);
std::size_t hash(std::string_view text);
/// Where `what` stands in the text, from the left, without overlap and whatever canonical form either has. A
/// letter is not found where an accent follows it. Nothing for an empty `what`.
std::vector<std::string_view> occurrences(std::string_view text, std::string_view what);
/// Every occurrence replaced, in the same sense; WhiteSpace.h has the literal `replacing`.
std::string replacingEquivalent(std::string_view text, std::string_view what, std::string_view with);

/// The sentences with the white space behind them; together they are the whole text.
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
