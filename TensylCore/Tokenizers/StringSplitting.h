#pragma once

#include "Platform/Text/Regex.h"

#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace tensyl {

/// The places at which to split: a fixed text, in any encoding of its accents, or a regular expression.
using Separator = std::variant<std::string, platform::Regex>;

/// What happens to the separators. `isolated` makes each a piece of its own. For "a-b", the results are "a",
/// "b" (`removed`), "a", "-", "b" (`isolated`), "a-", "b" (`mergedWithPrevious`) and "a", "-b"
/// (`mergedWithNext`).
enum class SplitDelimiterBehavior { removed, isolated, mergedWithPrevious, mergedWithNext };

/// Returns the positions of all separators, from left to right and without overlaps.
std::vector<platform::Regex::Range> ranges(std::string_view text, const Separator& separator);

/// Returns the non-empty pieces as views into the text, with or without the separators.
std::vector<std::string_view> split(std::string_view text, const Separator& separator,
                                    bool includeSeparators);
std::vector<std::string_view> split(std::string_view text, const Separator& separator,
                                    SplitDelimiterBehavior behavior);
/// Splits at the matches of an expression, and returns a part of each match, too: the last group that matched
/// or, without groups, the whole match.
std::vector<std::string_view> split(std::string_view text, const platform::Regex& expression);

} // namespace tensyl
