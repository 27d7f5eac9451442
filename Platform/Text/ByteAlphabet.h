#pragma once

#include <optional>
#include <string>
#include <string_view>

/// Byte-level tokens are written with one visible character per byte: printable Latin-1 characters represent
/// themselves, and U+0100 to U+0143 the other 68 bytes.
namespace platform::text {

/// Returns the character that represents a byte.
std::string_view byteEncoder(unsigned char byte);
/// Returns the byte that a character represents, or nullopt outside the alphabet.
std::optional<unsigned char> byteDecoder(char32_t character);

} // namespace platform::text
