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

/// Writes as few digits as identify the value. Values below 0.0001, and those from `minWithExponent` on, get
/// an exponent.
template<class Float>
std::string shortestText(Float value, Float minWithExponent, bool keepsPointZero) {
    if (std::isnan(value)) return "nan";
    if (std::isinf(value)) return value < 0 ? "-inf" : "inf";
    const Float size = std::abs(value);
    const bool plain = size == 0 || (size >= Float(1e-4) && size < minWithExponent);
    char buffer[64];
    auto end = std::to_chars(buffer, std::end(buffer), value,
                             plain ? std::chars_format::fixed : std::chars_format::scientific)
                   .ptr;
    std::string text(buffer, end);
    if (keepsPointZero && plain && text.find('.') == std::string::npos) text += ".0";
    return text;
}

/// Removes a leading "+". Returns nullopt if it isn't allowed, or if a "-" follows, which the parser would
/// accept.
std::optional<std::string_view> withoutPlus(std::string_view text, bool allowPlus) {
    if (!text.starts_with('+')) return text;
    if (!allowPlus || text.substr(1).starts_with('-')) return std::nullopt;
    return text.substr(1);
}

} // namespace

std::string toText(double value, bool keepsPointZero) {
    // The highest power of ten below 2^53. Up to there, a double can hold every whole number.
    return shortestText(value, 1e15, keepsPointZero);
}
std::string toText(float value, bool keepsPointZero) {
    // Up to 2^24, which is 16'777'216, a float can hold every whole number.
    constexpr float firstAbove2To24 = 16'777'218;
    return shortestText(value, firstAbove2To24, keepsPointZero);
}

std::string fixed(double value, int decimals) {
    if (!std::isfinite(value)) return toText(value);
    decimals = std::max(decimals, 0);
    constexpr std::size_t maxWholeDigits = std::numeric_limits<double>::max_exponent10 + 1;
    const std::size_t maxLength = 1 + maxWholeDigits + 1 + static_cast<std::size_t>(decimals); // "-…123.45"
    std::string text(maxLength, '\0');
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
