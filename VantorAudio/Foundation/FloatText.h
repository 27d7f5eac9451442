#pragma once

#include <cstdlib>
#include <locale.h>
#include <optional>
#include <string>
#include <string_view>

namespace vantor {

/// Parses a number like C's strtof in the C locale, including "inf" and hexadecimal notation. Returns nothing
/// if the text contains anything else.
inline std::optional<float> parseFloat(std::string_view text) {
    static const locale_t cLocale = newlocale(LC_ALL_MASK, "C", nullptr);
    const std::string number(text);
    // strtof would skip white space at the beginning.
    if (number.empty() || std::string_view(" \t\n\v\f\r").find(number[0]) != std::string_view::npos)
        return std::nullopt;
    char* end = nullptr;
    const float value = strtof_l(number.c_str(), &end, cLocale);
    return end == number.c_str() + number.size() ? std::optional(value) : std::nullopt;
}

} // namespace vantor
