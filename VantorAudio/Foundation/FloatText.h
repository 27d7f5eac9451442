#pragma once

#include <cstdlib>
#include <locale.h>
#include <optional>
#include <string>
#include <string_view>

namespace vantor {

/// Parses the whole text like C's strtof in the C locale, including "inf" and hexadecimal notation.
inline std::optional<float> parseFloat(std::string_view text) {
    static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
    const std::string number(text);
    if (number.empty() || std::string_view(" \t\n\v\f\r").find(number[0]) != std::string_view::npos)
        return std::nullopt;
    char* end = nullptr;
    const float value = strtof_l(number.c_str(), &end, plain);
    return end == number.c_str() + number.size() ? std::optional(value) : std::nullopt;
}

} // namespace vantor
