#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace auralex::TextUtilities {

/// Returns how many times smaller tokens or text become by compression: the more repetitive, the greater. 0
/// for no tokens, infinite for an empty text.
float compressionRatio(const std::vector<int>& tokens);
float compressionRatio(std::string_view text);

/// Returns only the tokens that are text.
std::vector<int> textTokens(std::span<const int> tokens, int specialTokenBegin);
/// Turns "<|en|>" into "en".
std::string_view trimmingSpecialTokenCharacters(std::string_view text);
/// Returns the text for comparing words: in lower case, with hyphens and repeated spaces as single spaces,
/// without other punctuation.
std::string normalized(std::string_view text);

} // namespace auralex::TextUtilities
