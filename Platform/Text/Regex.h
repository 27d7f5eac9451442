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

/// The pattern is wrong, or a search gave up for lack of stack or after some seconds, more for a long text;
/// then the text may hold matches that were not found.
class RegexError : public Error {
public:
    using Error::Error;
};

/// A regular expression in ICU's syntax. Copies share it. Any thread.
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
        std::vector<std::optional<Range>> groups; ///< group 1 first; nothing where a group took no part
    };

    /// The first match at or after the byte `from`. For one match after the other call `all`: each call here
    /// reads the whole text.
    std::optional<Match> first(std::string_view text, std::size_t from = 0) const;
    /// All matches from left to right; an empty match is followed by a step of one code point.
    std::vector<Match> all(std::string_view text) const;

    /// In the template "$1" stands for a group (as many digits as name an existing one; a group that doesn't
    /// exist or took no part is empty), "$0" for the match, "\" takes the next character literally, and a
    /// lone "$" is itself.
    std::string replacing(std::string_view text, std::string_view replacement) const;

private:
    struct Compiled;
    std::shared_ptr<const Compiled> compiled_;
};

} // namespace platform
