#include "TensylCore/Tokenizers/ChineseCharacters.h"

#include "Platform/Text/Characters.h"
#include "Platform/Text/Utf8.h"

namespace tensyl {

namespace {

/// Returns whether the character is in one of Unicode's blocks of Chinese characters.
bool isIdeograph(char32_t c) {
    return (c >= 0x4E00 && c <= 0x9FFF) || (c >= 0x3400 && c <= 0x4DBF) || (c >= 0x20000 && c <= 0x2A6DF) ||
           (c >= 0x2A700 && c <= 0x2CEAF) || (c >= 0xF900 && c <= 0xFAFF) || (c >= 0x2F800 && c <= 0x2FA1F);
}

} // namespace

std::string spacingOutChineseCharacters(std::string_view text) {
    std::string result;
    for (std::string_view character : platform::text::characters(text)) {
        if (isIdeograph(platform::utf8::first(character)))
            result.append(" ").append(character).append(" ");
        else
            result += character;
    }
    return result;
}

} // namespace tensyl
