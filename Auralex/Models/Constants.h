#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <string_view>

namespace auralex::Constants {

inline constexpr int maxTokenContext = 224; ///< most tokens that a window can have, including the prompt
inline constexpr std::int64_t sampleRate = 16'000;
inline constexpr std::int64_t defaultWindowSamples = 480'000; ///< 30 s
inline constexpr float secondsPerTimeToken = 0.02f;           ///< step from one timestamp token to the next

/// Returns the languages' codes by their English names in lower case, such as "en" for "english". Some
/// languages have several names.
const std::map<std::string, std::string>& languages();
const std::set<std::string>& languageCodes();
inline constexpr std::string_view defaultLanguageCode = "en";

/// The characters around the name of a special token, as in <|en|>.
inline constexpr std::string_view specialTokenCharacters = "<|>";
/// Punctuation that belongs to the word after it (prepend) or before it (append).
inline constexpr std::string_view defaultPrependPunctuations = "\"'“¡¿([{-";
inline constexpr std::string_view defaultAppendPunctuations = "\"'.。,，!！?？:：”)]}、";

} // namespace auralex::Constants
