#include "TensylCore/Tokenizers/StringReplacePattern.h"

#include "Platform/Text/Characters.h"
#include "TensylCore/Tokenizers/Config.h"
#include "TensylCore/Tokenizers/Tokenizer.h"

namespace tensyl {

std::optional<StringReplacePattern> StringReplacePattern::from(const Config& config) {
    const auto replacement = config["content"].string();
    if (!replacement) return std::nullopt;
    const Config& pattern = config["pattern"];
    if (auto literal = pattern["String"].string()) return StringReplacePattern(*literal, *replacement);
    if (auto expression = pattern["Regex"].string())
        return StringReplacePattern(compileRegex(*expression), *replacement);
    return std::nullopt;
}

std::string StringReplacePattern::applied(std::string_view text) const {
    // A fixed text is also found if its accents are encoded differently.
    if (const auto* literal = std::get_if<std::string>(&pattern_))
        return platform::text::replacingEquivalent(text, *literal, replacement_);
    return std::get<platform::Regex>(pattern_).replacing(text, replacement_);
}

platform::Regex compileRegex(const std::string& pattern) {
    try {
        return platform::Regex(pattern);
    } catch (const platform::RegexError&) {
        throw TokenizerError(TokenizerError::Case::unusableConfig, "Cannot build regexp from " + pattern);
    }
}

} // namespace tensyl
