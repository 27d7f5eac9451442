#pragma once

#include <cstddef>
#include <string>
#include <string_view>

/// Text is UTF-8 everywhere. These functions see code points; for what people call characters see
/// Characters.h. Ill-formed input is never an error: each bad stretch, which is a byte that can't begin a
/// code point or a code point broken off early, reads as one U+FFFD.
namespace platform::utf8 {

constexpr char32_t replacement = 0xFFFD;

bool isValid(std::string_view text);
std::string repaired(std::string_view text);

/// The code point at `position`, which moves behind it. `position` must lie inside the text.
char32_t next(std::string_view text, std::size_t& position);
/// The first code point of a text that isn't empty.
inline char32_t first(std::string_view text) {
    std::size_t position = 0;
    return next(text, position);
}
void append(std::string& text, char32_t codePoint);
std::u32string codePoints(std::string_view text);
std::string fromCodePoints(std::u32string_view codePoints);

std::u16string toUtf16(std::string_view text);
std::string fromUtf16(std::u16string_view text);

/// The longest beginning of at most `bytes` bytes that cuts no code point.
std::string_view prefixOfBytes(std::string_view text, std::size_t bytes);

} // namespace platform::utf8
