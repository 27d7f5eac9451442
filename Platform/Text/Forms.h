#pragma once

#include <string>
#include <string_view>

/// Converts text to Unicode's normal forms, to lower or upper case, or to a form for searching. The result
/// doesn't depend on the user's language.
namespace platform::text {

/// NFC combines a letter and its accent into one code point, and NFD separates them. NFKC and NFKD also
/// replace variants of a character: a full-width "Ａ" becomes "A".
std::string nfc(std::string_view text);
std::string nfd(std::string_view text);
std::string nfkc(std::string_view text);
std::string nfkd(std::string_view text);

std::string lowercased(std::string_view text);
std::string uppercased(std::string_view text);

/// Removes all differences that a search ignores: case, accents and similar marks, and the width of
/// characters. "ł" stays, as it has no accent.
std::string foldedForSearch(std::string_view text);
/// Removes accents and similar marks, but keeps case and width.
std::string withoutMarks(std::string_view text);

} // namespace platform::text
