#pragma once

#include <optional>
#include <string>
#include <string_view>

/// An alphabet with a visible character for each of the 256 bytes. Some language models split text into
/// tokens, which are groups of bytes, and their vocabularies are written in this alphabet. Printable Latin-1
/// characters represent themselves, and U+0100 to U+0143 the other 68 bytes.
namespace platform::text {

/// Returns the character that represents a byte.
std::string_view byteEncoder(unsigned char byte);
/// Returns the byte that a character represents, or nullopt outside the alphabet.
std::optional<unsigned char> byteDecoder(char32_t character);

} // namespace platform::text
