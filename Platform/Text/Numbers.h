#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

/// Numbers to and from text, the same in every locale.
namespace platform::numbers {

/// The shortest digits that read back as the same value: "0.1", "1e+20", "inf", "-inf", "nan". An exponent
/// appears below 0.0001, from 1e15 on (double) and above 2^24 (float).
/// `wholeWithPoint` writes whole values with ".0".
std::string shortest(double value, bool wholeWithPoint = false);
std::string shortest(float value, bool wholeWithPoint = false);
/// A fixed number of decimals, half to even on the exact value, as C's "%.2f" in the C locale; "nan" never
/// has a sign.
std::string fixed(double value, int decimals);

/// The whole text must be the number: no blanks, no "+" unless `allowPlus`, no overflow.
std::optional<std::int64_t> parseInteger(std::string_view text, bool allowPlus = false);
/// Decimal notation with an optional exponent; no "inf", "nan", hexadecimal or overflow.
std::optional<double> parseDecimal(std::string_view text, bool allowPlus = false);

/// The value cut towards zero; nothing when it is not finite or does not fit.
std::optional<std::int64_t> truncated(double value);
/// The value if it is whole and fits: 480 and 480.0, not 480.5.
std::optional<std::int64_t> exactly(double value);

} // namespace platform::numbers
