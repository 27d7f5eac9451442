#include "Platform/Text/WhiteSpace.h"

#include "Platform/Text/CodePoints.h"
#include "Platform/Text/Utf8.h"

#include <unicode/utf8.h>

namespace platform::text {

namespace {

bool isLineBreak(char32_t codePoint) {
    return (codePoint >= 0x0A && codePoint <= 0x0D) || codePoint == 0x85 || codePoint == 0x2028 ||
           codePoint == 0x2029;
}

template<class Pieces>
std::string joinedPieces(const Pieces& pieces, std::string_view separator) {
    std::string result;
    for (const auto& piece : pieces) {
        const bool isFirst = &piece == pieces.data();
        if (!isFirst) result += separator;
        result += piece;
    }
    return result;
}

} // namespace

bool isSpace(char32_t codePoint, Space set) {
    if (codePoint == ' ' || codePoint == '\t') return true;
    switch (set) {
    case Space::blanks:
        return codePoint >= 0xA0 && codepoints::category(codePoint) == codepoints::Category::spaceSeparator;
    case Space::blanksAndBreaks:
        return isLineBreak(codePoint) || isSpace(codePoint, Space::blanks);
    case Space::unicode:
        return codepoints::isWhiteSpace(codePoint);
    case Space::ascii:
        return codePoint >= 0x0A && codePoint <= 0x0D;
    }
    return false;
}

std::string_view trimmed(std::string_view text, Space set) {
    return trimmedEnd(trimmedStart(text, set), set);
}

std::string_view trimmedStart(std::string_view text, Space set) {
    while (!text.empty()) {
        std::size_t firstLength = 0;
        if (!isSpace(utf8::next(text, firstLength), set)) break;
        text.remove_prefix(firstLength);
    }
    return text;
}

std::string_view trimmedEnd(std::string_view text, Space set) {
    while (!text.empty()) {
        // Go back to the start of the last code point. No white space is longer than three bytes.
        std::size_t last = text.size() - 1;
        while (last > 0 && text.size() - last < 3 && U8_IS_TRAIL(text[last])) --last;
        std::size_t end = last;
        const bool endsWithSpace = isSpace(utf8::next(text, end), set);
        const bool hasInvalidRest = end != text.size(); // bytes that don't belong to any code point
        if (!endsWithSpace || hasInvalidRest) break;
        text = text.substr(0, last);
    }
    return text;
}

std::vector<std::string_view> splitAtSpace(std::string_view text, Space set) {
    std::vector<std::string_view> pieces;
    std::size_t begin = 0;
    for (std::size_t at = 0; at < text.size();) {
        const std::size_t here = at;
        if (!isSpace(utf8::next(text, at), set)) continue;
        if (here > begin) pieces.push_back(text.substr(begin, here - begin));
        begin = at;
    }
    if (begin < text.size()) pieces.push_back(text.substr(begin));
    return pieces;
}

std::vector<std::string_view> lines(std::string_view text) {
    std::vector<std::string_view> pieces;
    std::size_t begin = 0;
    for (std::size_t at = 0; at < text.size();) {
        const std::size_t here = at;
        const char32_t codePoint = utf8::next(text, at);
        if (!isLineBreak(codePoint)) continue;
        if (codePoint == '\r' && at < text.size() && text[at] == '\n') ++at;
        pieces.push_back(text.substr(begin, here - begin));
        begin = at;
    }
    pieces.push_back(text.substr(begin));
    return pieces;
}

std::vector<std::string_view> split(std::string_view text, std::string_view separator) {
    std::vector<std::string_view> pieces;
    std::size_t begin = 0;
    if (!separator.empty())
        for (std::size_t at; (at = text.find(separator, begin)) != std::string_view::npos;
             begin = at + separator.size())
            pieces.push_back(text.substr(begin, at - begin));
    pieces.push_back(text.substr(begin));
    return pieces;
}

std::string joined(const std::vector<std::string>& pieces, std::string_view separator) {
    return joinedPieces(pieces, separator);
}

std::string joined(const std::vector<std::string_view>& pieces, std::string_view separator) {
    return joinedPieces(pieces, separator);
}

std::string replacing(std::string_view text, std::string_view what, std::string_view with) {
    if (what.empty()) return std::string(text);
    std::string result;
    std::size_t begin = 0;
    for (std::size_t at; (at = text.find(what, begin)) != std::string_view::npos; begin = at + what.size()) {
        result += text.substr(begin, at - begin);
        result += with;
    }
    result += text.substr(begin);
    return result;
}

} // namespace platform::text
