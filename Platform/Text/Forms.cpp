#include "Platform/Text/Forms.h"

#include "Platform/Text/Ascii.h"
#include "Platform/Text/CodePoints.h"
#include "Platform/Text/Icu.h"
#include "Platform/Text/Utf8.h"

#include <unicode/bytestream.h>
#include <unicode/casemap.h>
#include <unicode/normalizer2.h>
#include <unicode/uchar.h>

#include <algorithm>
#include <array>
#include <cstdint>
#include <vector>

namespace platform::text {

namespace {

/// Applies one of ICU's mappings. Repairs invalid UTF-8 first, which some of the mappings don't do.
template<class Map>
std::string mapped(std::string_view text, Map map) {
    std::string repaired;
    if (!utf8::isValid(text)) {
        repaired = utf8::repaired(text);
        text = repaired;
    }
    std::string result;
    result.reserve(text.size());
    icu::StringByteSink<std::string> sink(&result);
    UErrorCode status = U_ZERO_ERROR;
    map(unicode::piece(text), sink, status);
    unicode::check(status);
    return result;
}

using GetNormalizer = const icu::Normalizer2* (*)(UErrorCode&);

std::string normalized(std::string_view text, GetNormalizer getNormalizer) {
    if (isAscii(text)) return std::string(text);
    std::string storage; // for withMarksInOrder(), without which ICU might take hours
    return mapped(unicode::withMarksInOrder(text, storage),
                  [getNormalizer](icu::StringPiece source, icu::ByteSink& sink, UErrorCode& status) {
                      if (const icu::Normalizer2* normalizer = getNormalizer(status))
                          normalizer->normalizeUTF8(0, source, sink, nullptr, status);
                  });
}

char asciiLower(char byte) { return byte >= 'A' && byte <= 'Z' ? static_cast<char>(byte + 32) : byte; }
char asciiUpper(char byte) { return byte >= 'a' && byte <= 'z' ? static_cast<char>(byte - 32) : byte; }

std::string mappedAscii(std::string_view text, char (*map)(char)) {
    std::string result(text);
    std::transform(result.begin(), result.end(), result.begin(), map);
    return result;
}

std::string decomposedWithoutMarks(std::string_view text) {
    const std::string decomposed = nfd(text);
    std::string result;
    result.reserve(decomposed.size());
    for (std::size_t at = 0; at < decomposed.size();) {
        const char32_t codePoint = utf8::next(decomposed, at);
        if (codepoints::category(codePoint) != codepoints::Category::nonspacingMark)
            utf8::append(result, codePoint);
    }
    return result;
}

/// Replaces full-width and half-width characters by the ordinary ones.
std::string withOrdinaryWidth(std::string_view text) {
    std::string result;
    for (std::size_t at = 0; at < text.size();) {
        const std::size_t begin = at;
        const char32_t codePoint = utf8::next(text, at);
        const auto type = u_getIntPropertyValue(static_cast<UChar32>(codePoint), UCHAR_DECOMPOSITION_TYPE);
        if (type == U_DT_WIDE || type == U_DT_NARROW)
            result += nfkd(text.substr(begin, at - begin));
        else
            utf8::append(result, codePoint);
    }
    return result;
}

std::string folded(std::string_view text) {
    return nfc(mapped(decomposedWithoutMarks(withOrdinaryWidth(text)),
                      [](icu::StringPiece source, icu::ByteSink& sink, UErrorCode& status) {
                          icu::CaseMap::utf8Fold(0, source, sink, nullptr, status);
                      }));
}

/// The folded forms of Latin letters, which are nearly all that the search ever sees.
constexpr char32_t latinEnd = 0x250;
const std::array<std::string, latinEnd>& foldedLatin() {
    static const auto table = [] {
        std::array<std::string, latinEnd> result;
        for (char32_t codePoint = 0; codePoint < latinEnd; ++codePoint) {
            std::string letter;
            utf8::append(letter, codePoint);
            result[codePoint] = folded(letter);
        }
        return result;
    }();
    return table;
}

} // namespace

std::string_view unicode::withMarksInOrder(std::string_view text, std::string& storage) {
    constexpr std::size_t maxUnsortedBytes = 512; // ICU sorts up to this many bytes of marks fast enough
    if (text.size() <= maxUnsortedBytes) return text;
    struct Mark {
        std::uint8_t combiningClass; ///< determines the canonical order
        std::string_view bytes;
    };
    std::vector<Mark> row; // the marks since the last letter
    std::size_t rowBegin = 0;
    const auto endRow = [&](std::size_t rowEnd) {
        if (!row.empty() && rowEnd - rowBegin > maxUnsortedBytes) {
            std::ranges::stable_sort(row, {}, &Mark::combiningClass);
            if (storage.empty()) storage = text;
            auto target = storage.begin() + static_cast<std::ptrdiff_t>(rowBegin);
            for (const Mark& mark : row) target = std::ranges::copy(mark.bytes, target).out;
        }
        row.clear();
    };
    for (std::size_t at = 0; at < text.size();) {
        const std::size_t begin = at;
        const char32_t codePoint = utf8::next(text, at);
        // 0 for everything that isn't a mark. There are no marks below U+0300.
        const std::uint8_t combiningClass =
            codePoint < 0x300 ? 0 : u_getCombiningClass(static_cast<UChar32>(codePoint));
        if (combiningClass == 0) {
            endRow(begin);
            continue;
        }
        if (row.empty()) rowBegin = begin;
        row.push_back({combiningClass, text.substr(begin, at - begin)});
    }
    endRow(text.size());
    return storage.empty() ? text : storage;
}

std::string nfc(std::string_view text) { return normalized(text, icu::Normalizer2::getNFCInstance); }
std::string nfd(std::string_view text) { return normalized(text, icu::Normalizer2::getNFDInstance); }
std::string nfkc(std::string_view text) { return normalized(text, icu::Normalizer2::getNFKCInstance); }
std::string nfkd(std::string_view text) { return normalized(text, icu::Normalizer2::getNFKDInstance); }

std::string lowercased(std::string_view text) {
    if (isAscii(text)) return mappedAscii(text, asciiLower);
    return mapped(text, [](icu::StringPiece source, icu::ByteSink& sink, UErrorCode& status) {
        icu::CaseMap::utf8ToLower("", 0, source, sink, nullptr, status);
    });
}

std::string uppercased(std::string_view text) {
    if (isAscii(text)) return mappedAscii(text, asciiUpper);
    return mapped(text, [](icu::StringPiece source, icu::ByteSink& sink, UErrorCode& status) {
        icu::CaseMap::utf8ToUpper("", 0, source, sink, nullptr, status);
    });
}

std::string foldedForSearch(std::string_view text) {
    if (isAscii(text)) return mappedAscii(text, asciiLower);
    const auto& latin = foldedLatin();
    std::string result;
    result.reserve(text.size());
    // Folds a run of non-Latin letters as a whole, as Hangul syllables have to be composed.
    std::size_t runBegin = 0;
    const auto addRun = [&](std::size_t end) {
        if (end > runBegin) result += folded(text.substr(runBegin, end - runBegin));
    };
    for (std::size_t at = 0; at < text.size();) {
        const std::size_t begin = at;
        const char32_t codePoint = utf8::next(text, at);
        if (codePoint >= latinEnd) continue;
        addRun(begin);
        result += latin[codePoint];
        runBegin = at;
    }
    addRun(text.size());
    return result;
}

std::string withoutMarks(std::string_view text) {
    if (isAscii(text)) return std::string(text);
    return nfc(decomposedWithoutMarks(text));
}

} // namespace platform::text
