#pragma once

#include "Platform/Text/Regex.h"

#include <optional>
#include <string>
#include <string_view>
#include <variant>

namespace tensyl {

class Config;

/// Replaces a literal text, including its canonically equivalent forms, or the matches of a regular
/// expression. "$1" in the replacement is then the first group.
class StringReplacePattern {
public:
    /// Reads "pattern" and "content" of a stage. Returns nothing if either is missing. Throws TokenizerError.
    static std::optional<StringReplacePattern> from(const Config& config);
    std::string applied(std::string_view text) const;

private:
    std::variant<std::string, platform::Regex> pattern_;
    std::string replacement_;

    StringReplacePattern(std::variant<std::string, platform::Regex> pattern, std::string replacement)
        : pattern_(std::move(pattern)), replacement_(std::move(replacement)) {}
};

/// Compiles a regular expression from a stage's configuration. Throws TokenizerError.
platform::Regex compileRegex(const std::string& pattern);

} // namespace tensyl
