#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace platform::text {

/// The system uses several sets of white space. Each caller names the one it means.
enum class Space {
    blanks,          ///< space separators (Zs) and the tab; no line breaks
    blanksAndBreaks, ///< these and U+000A to U+000D, U+0085, U+2028, U+2029
    property,        ///< code points with the property White_Space
    ascii,           ///< space, tab, LF, VT, FF, CR
};

bool isSpace(char32_t codePoint, Space set);
/// Cuts code points of the set from both ends.
std::string_view trimmed(std::string_view text, Space set);
std::string_view trimmedStart(std::string_view text, Space set);
std::string_view trimmedEnd(std::string_view text, Space set);
/// The pieces between runs of the set; no empty ones.
std::vector<std::string_view> splitAtSpace(std::string_view text, Space set);

/// Lines, broken at LF, CR, CRLF, VT, FF, U+0085, U+2028 and U+2029. A break at the end starts an empty last
/// line.
std::vector<std::string_view> lines(std::string_view text);
/// Pieces between the separator, empty ones included; always at least one.
std::vector<std::string_view> split(std::string_view text, std::string_view separator);
std::string joined(const std::vector<std::string>& pieces, std::string_view separator);
std::string joined(const std::vector<std::string_view>& pieces, std::string_view separator);
/// Literal, all occurrences, from the left.
std::string replacing(std::string_view text, std::string_view what, std::string_view with);

} // namespace platform::text
