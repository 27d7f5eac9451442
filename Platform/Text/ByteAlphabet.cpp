#include "Platform/Text/ByteAlphabet.h"

#include "Platform/Text/Utf8.h"

#include <array>

namespace platform::text {

namespace {

/// Gives each byte a visible character. Bytes that are printable in Latin-1 stand for themselves, and the
/// others for characters from U+0100 on.
struct Alphabet {
    std::array<std::string, 256> characterOfByte;
    /// Ends with U+0143, the last character of the alphabet.
    std::array<std::optional<unsigned char>, 0x144> byteOfCharacter;

    Alphabet() {
        char32_t next = 0x100;
        for (unsigned byte = 0; byte < 256; ++byte) {
            // Excludes control characters, spaces and the invisible soft hyphen, 173.
            const bool printable = (byte >= 33 && byte <= 126) || (byte >= 161 && byte != 173);
            const char32_t character = printable ? byte : next++;
            utf8::append(characterOfByte[byte], character);
            byteOfCharacter[character] = static_cast<unsigned char>(byte);
        }
    }
};

const Alphabet& alphabet() {
    static const Alphabet instance;
    return instance;
}

} // namespace

std::string_view byteEncoder(unsigned char byte) { return alphabet().characterOfByte[byte]; }

std::optional<unsigned char> byteDecoder(char32_t character) {
    const auto& bytes = alphabet().byteOfCharacter;
    return character < bytes.size() ? bytes[character] : std::nullopt;
}

} // namespace platform::text
