#pragma once

#include <string>
#include <string_view>

namespace tensyl {

/// Puts a space on both sides of every Chinese character, so that each becomes a word.
std::string spacingOutChineseCharacters(std::string_view text);

} // namespace tensyl
