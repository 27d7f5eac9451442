#pragma once

#include "VantorAudio/VoiceActivity/VadSegmentation.h"

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

namespace vantor {

enum class CanaryLanguage {
    bulgarian,
    croatian,
    czech,
    danish,
    dutch,
    english,
    estonian,
    finnish,
    french,
    german,
    greek,
    hungarian,
    italian,
    latvian,
    lithuanian,
    maltese,
    polish,
    portuguese,
    romanian,
    russian,
    slovak,
    slovenian,
    spanish,
    swedish,
    ukrainian,
};

struct CanaryLanguageInfo {
    std::string_view rawValue; ///< ISO 639-1
    std::int32_t tokenId;
};
/// In the order of CanaryLanguage.
inline constexpr std::array<CanaryLanguageInfo, 25> canaryLanguages{{
    {"bg", 46},  {"hr", 58},  {"cs", 59},  {"da", 60},  {"nl", 62},  {"en", 64},  {"et", 66},
    {"fi", 70},  {"fr", 71},  {"de", 78},  {"el", 79},  {"hu", 89},  {"it", 99},  {"lv", 117},
    {"lt", 120}, {"mt", 127}, {"pl", 150}, {"pt", 151}, {"ro", 154}, {"ru", 157}, {"sk", 167},
    {"sl", 168}, {"es", 171}, {"sv", 175}, {"uk", 192},
}};
constexpr const CanaryLanguageInfo& languageInfo(CanaryLanguage language) {
    return canaryLanguages[std::size_t(language)];
}
std::optional<CanaryLanguage> canaryLanguage(std::string_view rawValue);

/// Constants of the Canary networks, and their prompts.
namespace CanaryConfig {

constexpr int sampleRate = 16000;
constexpr std::int64_t maxSamples = 240'000; ///< of one window
constexpr double chunkOverlapSeconds = 3;
constexpr std::int64_t chunkOverlapSamples = 48'000;
constexpr std::int64_t melDim = 128, melFrames = 1501;
constexpr std::int64_t encoderHidden = 1024, encoderFrames = 188;
constexpr std::int64_t maxDecoderSteps = 128; ///< if the decoder doesn't declare it
constexpr int vocabSize = 16384, eosId = 3, padId = 2, bosId = 4;
constexpr std::size_t promptSourceLangIndex = 4, promptTargetLangIndex = 5;

using Prompt = std::vector<std::int32_t>;
/// Returns the prompt to write speech in the language `source` as text in `target`, with or without
/// punctuation and capitals (`pnc`). Throws ASRError `processingFailed` for translations without English.
Prompt makePrompt(CanaryLanguage source, CanaryLanguage target, bool pnc);
/// Transcribes English speech, with punctuation.
inline const Prompt promptEnTranscribePnc =
    makePrompt(CanaryLanguage::english, CanaryLanguage::english, true);

/// Returns settings to cut a recording at pauses of `minSilence` seconds or more. Throws VadError for less
/// than 0.
VadSegmentationConfig vadSegmentation(double minSilence);

} // namespace CanaryConfig
} // namespace vantor
