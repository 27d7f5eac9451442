#include "Platform/Text/Numbers.h"

#include <algorithm>
#include <charconv>
#include <clocale>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <locale.h>

namespace platform::numbers {

namespace {

template<class Float>
std::string shortestOf(Float value, Float exponentFrom, bool keepsPointZero) {
    if (std::isnan(value)) return "nan";
    if (std::isinf(value)) return value < 0 ? "-inf" : "inf";
    const Float size = std::abs(value);
    const bool plain = size == 0 || (size >= Float(1e-4) && size < exponentFrom);
    char buffer[64];
    auto end = std::to_chars(buffer, std::end(buffer), value,
                             plain ? std::chars_format::fixed : std::chars_format::scientific)
                   .ptr;
    std::string text(buffer, end);
    if (keepsPointZero && plain && text.find('.') == std::string::npos) text += ".0";
    return text;
}

/// Removes an allowed "+", after which there must not be another sign.
std::optional<std::string_view> withoutPlus(std::string_view text, bool allowPlus) {
    if (!text.starts_with('+')) return text;
    if (!allowPlus || text.substr(1).starts_with('-')) return std::nullopt;
    return text.substr(1);
}

} // namespace

std::string toText(double value, bool keepsPointZero) { return shortestOf(value, 1e15, keepsPointZero); }
std::string toText(float value, bool keepsPointZero) {
    // This is the first float above 2^24.
    return shortestOf(value, 0x1.000002p24f, keepsPointZero);
}

std::string fixed(double value, int decimals) {
    if (!std::isfinite(value)) return toText(value);
    decimals = std::max(decimals, 0);
    // The largest double has 309 digits before the point.
    std::string text(std::numeric_limits<double>::max_exponent10 + 4 + static_cast<std::size_t>(decimals),
                     '\0');
    auto end =
        std::to_chars(text.data(), text.data() + text.size(), value, std::chars_format::fixed, decimals).ptr;
    text.resize(static_cast<std::size_t>(end - text.data()));
    return text;
}

std::optional<std::int64_t> parseInteger(std::string_view text, bool allowPlus) {
    auto digits = withoutPlus(text, allowPlus);
    if (!digits) return std::nullopt;
    std::int64_t value;
    auto [end, error] = std::from_chars(digits->data(), digits->data() + digits->size(), value);
    if (error != std::errc() || end != digits->data() + digits->size()) return std::nullopt;
    return value;
}

std::optional<double> parseDecimal(std::string_view text, bool allowPlus) {
    auto digits = withoutPlus(text, allowPlus);
    if (!digits || digits->find_first_not_of("0123456789+-.eE") != std::string_view::npos)
        return std::nullopt;
    double value;
    auto [end, error] = std::from_chars(digits->data(), digits->data() + digits->size(), value);
    if (end != digits->data() + digits->size() || error == std::errc::invalid_argument) return std::nullopt;
    if (error == std::errc::result_out_of_range) {
        // std::from_chars() doesn't distinguish too large from too small, but the C library does.
        static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
        value = strtod_l(std::string(*digits).c_str(), nullptr, plain);
        if (std::isinf(value)) return std::nullopt;
    }
    return value;
}

std::optional<std::int64_t> truncated(double value) {
    // -2^63 and 2^63 are exact as doubles; NaN fails both comparisons.
    if (!(value >= -0x1p63 && value < 0x1p63)) return std::nullopt;
    return static_cast<std::int64_t>(value);
}

std::optional<std::int64_t> equalInteger(double value) {
    auto whole = truncated(value);
    return whole && static_cast<double>(*whole) == value ? whole : std::nullopt;
}

} // namespace platform::numbers
