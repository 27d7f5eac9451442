#pragma once

#include <cstddef>
#include <string>
#include <string_view>

/// Reads and writes UTF-8, the encoding of all text in this project. These functions work on code points; for
/// characters as users see them, see Characters.h. Invalid input is never an error: each byte that can't
/// begin a code point, and each truncated code point, reads as one U+FFFD.
namespace platform::utf8 {

constexpr char32_t replacement = 0xFFFD;

bool isValid(std::string_view text);
std::string repaired(std::string_view text);

/// Returns the code point at `position`, which must be inside the text, and moves `position` past it.
char32_t next(std::string_view text, std::size_t& position);
/// Returns the first code point of a non-empty text.
inline char32_t first(std::string_view text) {
    std::size_t position = 0;
    return next(text, position);
}
void append(std::string& text, char32_t codePoint);
std::u32string codePoints(std::string_view text);
std::string fromCodePoints(std::u32string_view codePoints);

std::u16string toUtf16(std::string_view text);
std::string fromUtf16(std::u16string_view text);

/// Returns the longest prefix of at most `bytes` bytes that doesn't split a code point.
std::string_view prefixOfBytes(std::string_view text, std::size_t bytes);

} // namespace platform::utf8
