#pragma once

#include "Platform/Text/Regex.h"

#include <optional>
#include <string>
#include <string_view>
#include <variant>

namespace tensyl {

class Config;

/// Replaces a fixed text or the matches of a regular expression. A fixed text is also found if it is encoded
/// differently, like the two kinds of "é". For an expression, "$1" in the replacement means the first group.
class StringReplacePattern {
public:
    /// Reads the "pattern" and its replacement, "content", from the configuration of a normalizer or decoder.
    /// Returns nothing if either is missing. Throws TokenizerError.
    static std::optional<StringReplacePattern> from(const Config& config);
    std::string applied(std::string_view text) const;

private:
    std::variant<std::string, platform::Regex> pattern_;
    std::string replacement_;

    StringReplacePattern(std::variant<std::string, platform::Regex> pattern, std::string replacement)
        : pattern_(std::move(pattern)), replacement_(std::move(replacement)) {}
};

/// Compiles a regular expression from a tokenizer's configuration. Throws TokenizerError.
platform::Regex compileRegex(const std::string& pattern);

} // namespace tensyl
