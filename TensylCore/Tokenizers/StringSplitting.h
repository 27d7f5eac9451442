#pragma once

#include "Platform/Text/Regex.h"

#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace tensyl {

/// Where a text is cut: at a literal text, also in its canonically equivalent forms, or at an expression.
using Separator = std::variant<std::string, platform::Regex>;

enum class SplitDelimiterBehavior { removed, isolated, mergedWithPrevious, mergedWithNext };

/// All matches from left to right, without overlap.
std::vector<platform::Regex::Range> ranges(std::string_view text, const Separator& separator);

/// Pieces point into the text; none is empty. The separators are pieces of their own if included.
std::vector<std::string_view> split(std::string_view text, const Separator& separator,
                                    bool includeSeparators);
std::vector<std::string_view> split(std::string_view text, const Separator& separator,
                                    SplitDelimiterBehavior behavior);
/// Of each match the last group that took part stays as a piece, or the whole match without groups.
std::vector<std::string_view> split(std::string_view text, const platform::Regex& expression);

} // namespace tensyl
