#pragma once

#include "Platform/Text/Regex.h"

#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace tensyl {

/// What to split at: a literal text, including its canonically equivalent forms, or a regular expression.
using Separator = std::variant<std::string, platform::Regex>;

enum class SplitDelimiterBehavior { removed, isolated, mergedWithPrevious, mergedWithNext };

/// Returns all matches from left to right, without overlaps.
std::vector<platform::Regex::Range> ranges(std::string_view text, const Separator& separator);

/// Returns the non-empty pieces as views into the text, with or without the separators.
std::vector<std::string_view> split(std::string_view text, const Separator& separator,
                                    bool includeSeparators);
std::vector<std::string_view> split(std::string_view text, const Separator& separator,
                                    SplitDelimiterBehavior behavior);
/// Keeps a part of each match as a piece: the last group that matched or, without groups, the whole match.
std::vector<std::string_view> split(std::string_view text, const platform::Regex& expression);

} // namespace tensyl
