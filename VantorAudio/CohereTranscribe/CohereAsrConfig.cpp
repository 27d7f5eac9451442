#include "VantorAudio/CohereTranscribe/CohereAsrConfig.h"

#include <algorithm>

namespace vantor {

std::optional<CohereAsrConfig::Language> CohereAsrConfig::language(std::string_view code) {
    const auto found = std::ranges::find(languages, code, &LanguageInfo::rawValue);
    return found == languages.end() ? std::nullopt : std::optional(Language(found - languages.begin()));
}

static const char* prefixOf(CohereAsrError::Case kind) {
    static constexpr std::array prefixes{"Model not found: ", "Encoding failed: ", "Decoding failed: ",
                                         "Invalid input: ", "Generation failed: "};
    return prefixes.at(std::size_t(kind));
}

CohereAsrError::CohereAsrError(Case kind, const std::string& message)
    : Error(prefixOf(kind) + message), kind(kind) {}

} // namespace vantor
