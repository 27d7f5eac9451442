#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace auralex::TextUtilities {

/// Returns by what factor compression makes the tokens or the text smaller. The more they repeat themselves,
/// the greater the ratio. Empty arguments are treated differently: no tokens give 0, and no text infinity.
float compressionRatio(const std::vector<int>& tokens);
float compressionRatio(std::string_view text);

/// Returns only the tokens that are text: those below `specialTokenBegin`.
std::vector<int> textTokens(std::span<const int> tokens, int specialTokenBegin);
/// Turns "<|en|>" into "en".
std::string_view trimmingSpecialTokenCharacters(std::string_view text);
/// Returns the text in a form for comparing words: "Well-known, isn't it?" becomes "well known isnt it".
std::string normalized(std::string_view text);

} // namespace auralex::TextUtilities
