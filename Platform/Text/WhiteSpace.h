#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace platform::text {

/// There are several definitions of white space in use. Each caller names the one it means.
enum class Space {
    blanks,          ///< space separators (Zs) and the tab; no line breaks
    blanksAndBreaks, ///< blanks, and U+000A to U+000D, U+0085, U+2028, U+2029
    unicode,         ///< Unicode's property White_Space; at present the same characters as blanksAndBreaks
    ascii,           ///< space, tab, LF, VT, FF, CR
};

bool isSpace(char32_t codePoint, Space set);
/// Removes code points of the set from both ends.
std::string_view trimmed(std::string_view text, Space set);
std::string_view trimmedStart(std::string_view text, Space set);
std::string_view trimmedEnd(std::string_view text, Space set);
/// Splits the text at runs of white space. Returns no empty pieces.
std::vector<std::string_view> splitAtSpace(std::string_view text, Space set);

/// Splits the text into lines at LF, CR, CRLF, VT, FF, U+0085, U+2028 and U+2029. A line break at the end is
/// followed by an empty last line.
std::vector<std::string_view> lines(std::string_view text);
/// Splits the text at the separator. Keeps empty pieces; always returns at least one.
std::vector<std::string_view> split(std::string_view text, std::string_view separator);
std::string joined(const std::vector<std::string>& pieces, std::string_view separator);
std::string joined(const std::vector<std::string_view>& pieces, std::string_view separator);
/// Replaces all occurrences literally, from left to right.
std::string replacing(std::string_view text, std::string_view what, std::string_view with);

} // namespace platform::text
