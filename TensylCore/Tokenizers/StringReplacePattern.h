#pragma once

#include "Platform/Text/Regex.h"

#include <optional>
#include <string>
#include <string_view>
#include <variant>

namespace tensyl {

class Config;

/// Replaces a literal text, also in canonically equivalent forms, or the matches of an expression, whose
/// replacement is a template with "$1".
class StringReplacePattern {
public:
    /// Reads "pattern" and "content" of a stage; nothing when either is missing. Throws TokenizerError.
    static std::optional<StringReplacePattern> from(const Config& config);
    std::string applied(std::string_view text) const;

private:
    std::variant<std::string, platform::Regex> pattern_;
    std::string replacement_;

    StringReplacePattern(std::variant<std::string, platform::Regex> pattern, std::string replacement)
        : pattern_(std::move(pattern)), replacement_(std::move(replacement)) {}
};

/// Compiles an expression out of a stage's configuration. Throws TokenizerError.
platform::Regex stageExpression(const std::string& pattern);

} // namespace tensyl
