#pragma once

#include "Platform/System/Error.h"

#include <cstddef>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

/// Thrown if a pattern is invalid, or if a search is aborted. That happens if it runs out of stack or takes
/// longer than a few seconds (more for a long text). The text may still contain matches then.
class RegexError : public Error {
public:
    using Error::Error;
};

/// A regular expression in ICU's syntax. Cheap to copy. Thread-safe.
class Regex {
public:
    struct Options {
        bool ignoreCase = false;
    };
    explicit Regex(std::string_view pattern);
    Regex(std::string_view pattern, Options options);

    /// Byte offsets into the searched text.
    struct Range {
        std::size_t begin = 0, end = 0;
        std::string_view in(std::string_view text) const { return text.substr(begin, end - begin); }
        bool operator==(const Range&) const = default;
    };
    struct Match {
        Range range;
        std::vector<std::optional<Range>> groups; ///< groups[0] is group 1; nullopt if it took no part
    };

    /// Returns the first match at or after the byte `from`. To go through all matches, call `all`: each call
    /// of `first` reads the whole text.
    std::optional<Match> first(std::string_view text, std::size_t from = 0) const;
    /// Returns all matches from left to right. Continues one code point after an empty match.
    std::vector<Match> all(std::string_view text) const;

    /// Replaces all matches. In the replacement, "$0" is the match and "$1" the first group. "$12" is group
    /// 12 if there are that many, otherwise group 1 followed by "2". A group that doesn't exist or took no
    /// part is empty. "\" makes the next character literal, and a lone "$" is itself.
    std::string replacing(std::string_view text, std::string_view replacement) const;

private:
    struct Compiled;
    std::shared_ptr<const Compiled> compiled_;
};

} // namespace platform
