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
/// Empty unless the text is the code of a known language in lower case.
std::optional<Language> languageFromRawValue(std::string_view rawValue);

/// Keeps a transcript in its language: replaces a foreign token with the best runner-up that fits.
namespace TokenLanguageFilter {

/// Whether the whole piece can be written in that script. The mark of a word's start fits any script.
bool matches(std::string_view piece, Script script);

struct Choice {
    int tokenId;
    float probability; ///< among all the candidates
    bool operator==(const Choice&) const = default;
};
/// Returns the best candidate in that script; the first one of equally good ones.
std::optional<Choice> filterTopK(std::span<const int> topKIds, std::span<const float> topKLogits,
                                 const TokenPieces& vocabulary, Script preferredScript);
/// Replaces one of the English words that the European model confuses with French ones. Returns the best
/// Latin candidate that is neither blank nor such a word. Empty if `token` isn't such a word.
std::optional<Choice> replaceEnglish(int token, std::span<const int> topKIds,
                                     std::span<const float> topKLogits, const TokenPieces& vocabulary,
                                     int blankId);

} // namespace TokenLanguageFilter
} // namespace vantor
