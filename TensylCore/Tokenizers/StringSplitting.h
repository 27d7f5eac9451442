#pragma once

#include "Platform/Text/Regex.h"

#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace tensyl {

/// Where to split: at a fixed text, even if its accents are encoded differently, or at a regular expression.
using Separator = std::variant<std::string, platform::Regex>;

/// What happens to the separators, with the pieces of "a-b" as an example.
enum class SplitDelimiterBehavior {
    removed,            ///< "a" and "b"
    isolated,           ///< "a", "-" and "b"
    mergedWithPrevious, ///< "a-" and "b"
    mergedWithNext,     ///< "a" and "-b"
};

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
