#pragma once

#include <optional>
#include <string>
#include <string_view>

/// Byte-level tokens are written with one visible character a byte: printable Latin-1 stands for itself, the
/// other 68 bytes are U+0100 to U+0143.
namespace platform::text {

/// The character of a byte.
std::string_view byteEncoder(unsigned char byte);
/// The byte of a character; nothing outside the alphabet.
std::optional<unsigned char> byteDecoder(char32_t character);

} // namespace platform::text
