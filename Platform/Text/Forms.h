#pragma once

#include <string>
#include <string_view>

/// Other forms of a text. The user's language never matters here.
namespace platform::text {

std::string nfc(std::string_view text);
std::string nfd(std::string_view text);
std::string nfkc(std::string_view text);
std::string nfkd(std::string_view text);

std::string lowercased(std::string_view text);
std::string uppercased(std::string_view text);

/// Ignores case, accents and other marks, and the width of characters. "ł" has no accent and stays.
std::string foldedForSearch(std::string_view text);
/// Letters lose their accents and other marks; case and width stay.
std::string withoutMarks(std::string_view text);

} // namespace platform::text
