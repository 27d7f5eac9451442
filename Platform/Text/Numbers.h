#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

/// Converts numbers to and from text, independent of the locale.
namespace platform::numbers {

/// Writes as few digits as identify the value: "0.1", "1e+20", "inf", "-inf", "nan". Very small and very
/// large values get an exponent: those below 0.0001, a double from 1e15 on, and a float above 2^24. With
/// `keepsPointZero`, a whole value without an exponent ends in ".0".
std::string toText(double value, bool keepsPointZero = false);
std::string toText(float value, bool keepsPointZero = false);
/// Writes a fixed number of decimals, like C's "%.2f" in the C locale: rounds the exact value, half to even.
/// "nan" never has a sign.
std::string fixed(double value, int decimals);

/// Parses a whole number. Returns nullopt if it needs more than 64 bits, or if the text contains anything
/// else, even a space. A leading "+" is only allowed with `allowPlus`.
std::optional<std::int64_t> parseInteger(std::string_view text, bool allowPlus = false);
/// Parses a number in decimal notation, with an optional exponent. Returns nullopt for "inf", "nan",
/// hexadecimal numbers and values too large for a double.
std::optional<double> parseDecimal(std::string_view text, bool allowPlus = false);

/// Cuts off the fraction: 1.5 becomes 1, and -1.5 becomes -1. Returns nullopt if the value isn't finite or
/// needs more than 64 bits.
std::optional<std::int64_t> truncated(double value);
/// Returns the integer that equals the value: 480 for 480.0. Returns nullopt for 480.5, and for values that
/// need more than 64 bits.
std::optional<std::int64_t> equalInteger(double value);

} // namespace platform::numbers
