#include "Platform/Text/Utf8.h"

#include "Platform/Text/Ascii.h"

#include <unicode/utf16.h>
#include <unicode/utf8.h>

namespace platform::utf8 {

bool isValid(std::string_view text) {
    const char* bytes = text.data();
    for (std::size_t at = text::asciiLength(text); at < text.size();) {
        UChar32 codePoint;
        U8_NEXT(bytes, at, text.size(), codePoint);
        if (codePoint < 0) return false;
        if (codePoint < 0x80) at += text::asciiLength(text.substr(at));
    }
    return true;
}

std::string repaired(std::string_view text) {
    if (isValid(text)) return std::string(text);
    std::string result;
    result.reserve(text.size() + 8); // U+FFFD is longer than the few bytes that it usually replaces
    for (std::size_t at = 0; at < text.size();) append(result, next(text, at));
    return result;
}

char32_t next(std::string_view text, std::size_t& position) {
    const char* bytes = text.data();
    UChar32 codePoint;
    U8_NEXT_OR_FFFD(bytes, position, text.size(), codePoint);
    return static_cast<char32_t>(codePoint);
}

void append(std::string& text, char32_t codePoint) {
    if (codePoint < 0x80) {
        text.push_back(static_cast<char>(codePoint));
        return;
    }
    if (codePoint > 0x10FFFF || U_IS_SURROGATE(codePoint)) codePoint = replacement;
    char bytes[U8_MAX_LENGTH];
    std::size_t length = 0;
    U8_APPEND_UNSAFE(bytes, length, codePoint);
    text.append(bytes, length);
}

std::u32string codePoints(std::string_view text) {
    std::u32string result;
    result.reserve(text.size());
    for (std::size_t at = 0; at < text.size();) result.push_back(next(text, at));
    return result;
}

std::string fromCodePoints(std::u32string_view codePoints) {
    std::string result;
    result.reserve(codePoints.size());
    for (char32_t codePoint : codePoints) append(result, codePoint);
    return result;
}

std::u16string toUtf16(std::string_view text) {
    std::u16string result;
    result.reserve(text.size());
    for (std::size_t at = 0; at < text.size();) {
        char32_t codePoint = next(text, at);
        if (codePoint > 0xFFFF) {
            result.push_back(U16_LEAD(codePoint));
            result.push_back(U16_TRAIL(codePoint));
        } else {
            result.push_back(static_cast<char16_t>(codePoint));
        }
    }
    return result;
}

std::string fromUtf16(std::u16string_view text) {
    std::string result;
    result.reserve(text.size());
    const char16_t* units = text.data();
    for (std::size_t at = 0; at < text.size();) {
        UChar32 codePoint;
        U16_NEXT_OR_FFFD(units, at, text.size(), codePoint);
        append(result, static_cast<char32_t>(codePoint));
    }
    return result;
}

std::string_view prefixOfBytes(std::string_view text, std::size_t bytes) {
    if (bytes >= text.size()) return text;
    const char* begin = text.data();
    auto length = static_cast<std::ptrdiff_t>(bytes);
    U8_TRUNCATE_IF_INCOMPLETE(begin, 0, length);
    return text.substr(0, static_cast<std::size_t>(length));
}

} // namespace platform::utf8
