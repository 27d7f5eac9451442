#pragma once

#include <string>
#include <string_view>

/// Normalisation, case and folding, independent of the user's language.
namespace platform::text {

std::string nfc(std::string_view text);
std::string nfd(std::string_view text);
std::string nfkc(std::string_view text);
std::string nfkd(std::string_view text);

std::string lowercased(std::string_view text);
std::string uppercased(std::string_view text);

/// Folds case, accents and other marks, and the width of characters. "ł" has no accent and stays.
std::string foldedForSearch(std::string_view text);
/// Removes accents and other marks, but keeps case and width.
std::string withoutMarks(std::string_view text);

} // namespace platform::text
