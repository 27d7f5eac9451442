#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace auralex::TextUtilities {

/// How many times smaller tokens or text become by compression: the more they repeat themselves, the greater.
/// 0 for no tokens, infinite for an empty text.
float compressionRatio(const std::vector<int>& tokens);
float compressionRatio(std::string_view text);

/// Without the tokens that are no text.
std::vector<int> textTokens(std::span<const int> tokens, int specialTokenBegin);
/// "<|en|>" without the marks around it.
std::string_view trimmingSpecialTokenCharacters(std::string_view text);
/// In lower case, without punctuation, hyphens as blanks and single blanks: for comparing words.
std::string normalized(std::string_view text);

} // namespace auralex::TextUtilities
