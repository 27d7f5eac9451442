#pragma once

#include "VantorAudio/Recognition/Tokenizer.h"

#include <optional>
#include <span>
#include <string_view>

namespace vantor {

enum class Script { latin, cyrillic, greek };

/// The languages of AsrModelVersion::v3.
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
/// Returns all languages, in the order of the enumeration.
std::span<const LanguageInfo> allLanguages();
inline const LanguageInfo& languageInfo(Language language) { return allLanguages()[std::size_t(language)]; }
/// Returns the language with that two-letter code, in lower case. Empty if there is none.
std::optional<Language> languageFromRawValue(std::string_view rawValue);

/// Keeps a transcript in the script of its language: replaces a foreign token with the next likeliest one
/// that fits.
namespace TokenLanguageFilter {

/// Whether a token's whole text can be written in that script. "▁", which marks a word's start, fits any.
bool matches(std::string_view piece, Script script);

struct Choice {
    int tokenId;
    float probability; ///< from 0 to 1; those of all candidates add up to 1
    bool operator==(const Choice&) const = default;
};
/// Returns the candidate with the highest score among those in the preferred script. Empty if none fits. The
/// candidates are the likeliest tokens (`topKIds`) with their scores (`topKLogits`).
std::optional<Choice> filterTopK(std::span<const int> topKIds, std::span<const float> topKLogits,
                                 const TokenPieces& vocabulary, Script preferredScript);
/// For French: the model sometimes writes an English word instead of a French one. If `token` is such a word,
/// returns the best candidate in Latin script that is neither blank nor another such word. Otherwise, returns
/// nothing.
std::optional<Choice> replaceEnglish(int token, std::span<const int> topKIds,
                                     std::span<const float> topKLogits, const TokenPieces& vocabulary,
                                     int blankId);

} // namespace TokenLanguageFilter
} // namespace vantor
