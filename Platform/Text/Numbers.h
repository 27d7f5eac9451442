#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

/// Converts numbers to and from text, independent of the locale.
namespace platform::numbers {

/// Returns the shortest text that parses back to the same value: "0.1", "1e+20", "inf", "-inf", "nan". Uses
/// an exponent below 0.0001, from 1e15 on (double) and above 2^24 (float). `wholeWithPoint` writes whole
/// values with ".0".
std::string shortest(double value, bool wholeWithPoint = false);
std::string shortest(float value, bool wholeWithPoint = false);
/// Writes a fixed number of decimals, like C's "%.2f" in the C locale: rounds the exact value, half to even.
/// "nan" never has a sign.
std::string fixed(double value, int decimals);

/// The whole text must be a number: no spaces, no "+" unless `allowPlus`, no overflow.
std::optional<std::int64_t> parseInteger(std::string_view text, bool allowPlus = false);
/// Decimal notation with an optional exponent; no "inf", "nan", hexadecimal or overflow.
std::optional<double> parseDecimal(std::string_view text, bool allowPlus = false);

/// Truncates towards zero. Returns nullopt if the value isn't finite or doesn't fit.
std::optional<std::int64_t> truncated(double value);
/// The value if it is whole and fits: 480 and 480.0, not 480.5.
std::optional<std::int64_t> exactly(double value);

} // namespace platform::numbers
