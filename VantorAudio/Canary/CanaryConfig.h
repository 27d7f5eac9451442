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
    std::string_view rawValue; ///< the language code, such as "de"
    std::int32_t tokenId;      ///< the language's token in a prompt
};
/// All languages, in the order of CanaryLanguage.
inline constexpr std::array<CanaryLanguageInfo, 25> canaryLanguages{{
    {"bg", 46},  {"hr", 58},  {"cs", 59},  {"da", 60},  {"nl", 62},  {"en", 64},  {"et", 66},
    {"fi", 70},  {"fr", 71},  {"de", 78},  {"el", 79},  {"hu", 89},  {"it", 99},  {"lv", 117},
    {"lt", 120}, {"mt", 127}, {"pl", 150}, {"pt", 151}, {"ro", 154}, {"ru", 157}, {"sk", 167},
    {"sl", 168}, {"es", 171}, {"sv", 175}, {"uk", 192},
}};
constexpr const CanaryLanguageInfo& languageInfo(CanaryLanguage language) {
    return canaryLanguages[std::size_t(language)];
}
/// Returns the language with that code, if there is one.
std::optional<CanaryLanguage> canaryLanguage(std::string_view code);

/// Constants of the Canary networks. A prompt is a list of tokens that tells the decoder what to do: which
/// language is spoken, and in which language to write.
namespace CanaryConfig {

constexpr int sampleRate = 16000;
constexpr std::int64_t maxSamples = 240'000; ///< length of one window: 15 s
constexpr double chunkOverlapSeconds = 3;
constexpr std::int64_t chunkOverlapSamples = 48'000;
constexpr std::int64_t melDim = 128, melFrames = 1501; ///< the input: values per frame, frames per window
/// The size of the encoder's output: values per frame, and frames per window.
constexpr std::int64_t encoderHidden = 1024, encoderFrames = 188;
constexpr std::int64_t maxDecoderSteps = 128; ///< default token limit of a window, including the prompt's
constexpr int vocabSize = 16384;
constexpr int eosId = 3, padId = 2, bosId = 4; ///< tokens for the text's end, for padding, for its beginning
/// The positions of the spoken and of the written language in a prompt.
constexpr std::size_t promptSourceLangIndex = 4, promptTargetLangIndex = 5;

using Prompt = std::vector<std::int32_t>;
/// Returns the prompt to write speech in the language `source` as text in `target`. `pnc` asks for
/// punctuation and capitals. Throws ASRError `processingFailed` for translations neither from nor to English.
Prompt makePrompt(CanaryLanguage source, CanaryLanguage target, bool pnc);
/// The prompt to transcribe English speech, with punctuation and capitals.
inline const Prompt promptEnTranscribePnc =
    makePrompt(CanaryLanguage::english, CanaryLanguage::english, true);

/// Returns settings to cut a recording only at pauses. `minSilence` is VadSegmentationConfig's
/// `minSilenceDuration`. Throws VadError below 0.
VadSegmentationConfig vadSegmentation(double minSilence);

} // namespace CanaryConfig
} // namespace vantor
