#include "Platform/Text/ByteAlphabet.h"

#include "Platform/Text/Utf8.h"

#include <array>

namespace platform::text {

namespace {

struct Alphabet {
    /// The character of each byte.
    std::array<std::string, 256> texts;
    /// The byte of each character up to U+0143, the last one of the alphabet.
    std::array<std::optional<unsigned char>, 0x144> bytes;

    Alphabet() {
        char32_t next = 0x100;
        for (unsigned byte = 0; byte < 256; ++byte) {
            // Excludes control characters, spaces and the invisible soft hyphen, 173.
            const bool printable = (byte >= 33 && byte <= 126) || (byte >= 161 && byte != 173);
            const char32_t character = printable ? byte : next++;
            utf8::append(texts[byte], character);
            bytes[character] = static_cast<unsigned char>(byte);
        }
    }
};

const Alphabet& alphabet() {
    static const Alphabet instance;
    return instance;
}

} // namespace

std::string_view byteEncoder(unsigned char byte) { return alphabet().texts[byte]; }

std::optional<unsigned char> byteDecoder(char32_t character) {
    const auto& bytes = alphabet().bytes;
    return character < bytes.size() ? bytes[character] : std::nullopt;
}

} // namespace platform::text
