#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace tensyl {

/// Without at most `upTo` copies of one character at its end or start. Views into the text.
std::string_view trimmingFromEnd(std::string_view text, std::string_view character, int upTo = 1);
std::string_view trimmingFromStart(std::string_view text, std::string_view character, int upTo = 1);

/// The longest beginning of the text that ends with a sentence, else with a clause, else before a blank, and
/// that `encode` turns into at least so many tokens.
std::optional<std::string_view>
lastNaturalBoundary(std::string_view text, std::size_t minTokenCount,
                    const std::function<std::vector<int>(std::string_view)>& encode);

/// To so many decimal places, halves away from zero, computed in 32 bits. Negative places round to tens,
/// hundreds and so on.
float rounded(float value, int places);

/// "~" is the user's home; what is relative starts at the current folder.
std::string resolveAbsolutePath(std::string_view path);

} // namespace tensyl
