#pragma once

#include <string>
#include <string_view>

namespace tensyl {

/// Puts a space on both sides of every CJK ideograph, so that each becomes a word.
std::string spacingOutChineseCharacters(std::string_view text);

} // namespace tensyl
