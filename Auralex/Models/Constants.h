#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <string_view>

namespace auralex::Constants {

inline constexpr int maxTokenContext = 224;
inline constexpr std::int64_t sampleRate = 16'000;
inline constexpr std::int64_t defaultWindowSamples = 480'000; ///< 30 s
inline constexpr float secondsPerTimeToken = 0.02f;

/// Language codes by lower-case English name; some languages have several names.
const std::map<std::string, std::string>& languages();
const std::set<std::string>& languageCodes();
inline constexpr std::string_view defaultLanguageCode = "en";

inline constexpr std::string_view specialTokenCharacters = "<|>";
/// Punctuation that belongs to the word after it (prepend) or before it (append).
inline constexpr std::string_view defaultPrependPunctuations = "\"'“¡¿([{-";
inline constexpr std::string_view defaultAppendPunctuations = "\"'.。,，!！?？:：”)]}、";

} // namespace auralex::Constants
