#pragma once

#include "VantorAudio/Recognition/Tokenizer.h"

#include <optional>
#include <span>
#include <string_view>

namespace vantor {

enum class Script { latin, cyrillic, greek };

/// The languages of the European recogniser.
enum class Language {
    english,
    spanish,
    french,
    german,
    italian,
    portuguese,
    romanian,
    dutch,
    danish,
    swedish,
    finnish,
    hungarian,
    estonian,
    latvian,
    lithuanian,
    maltese,
    polish,
    czech,
    slovak,
    slovenian,
    croatian,
    bosnian,
    russian,
    ukrainian,
    belarusian,
    bulgarian,
    serbian,
    greek,
};

struct LanguageInfo {
    Language language;
    std::string_view rawValue; ///< the two-letter code
    Script script;
};
/// In the order of the enumeration.
std::span<const LanguageInfo> allLanguages();
inline const LanguageInfo& languageInfo(Language language) { return allLanguages()[std::size_t(language)]; }
/// Nothing for any other text than the two lower-case letters of a known language.
std::optional<Language> languageOfRawValue(std::string_view rawValue);

/// Keeps a transcript in its language: where the best token is foreign, the best fitting one among the
/// runners-up takes its place.
namespace TokenLanguageFilter {

/// Whether all of a piece can be written in that script. The mark of a word's start fits any.
bool matches(std::string_view piece, Script script);

struct Choice {
    int tokenId;
    float probability; ///< among all the candidates
    bool operator==(const Choice&) const = default;
};
/// The best candidate in that script, the earlier of equally good ones.
std::optional<Choice> filterTopK(std::span<const int> topKIds, std::span<const float> topKLogits,
                                 const TokenPieces& vocabulary, Script preferredScript);
/// The best candidate that is Latin, not blank and none of the English words which the European model takes
/// French ones for. Nothing when `token` isn't such a word either.
std::optional<Choice> replaceEnglish(int token, std::span<const int> topKIds,
                                     std::span<const float> topKLogits, const TokenPieces& vocabulary,
                                     int blankId);

} // namespace TokenLanguageFilter
} // namespace vantor
