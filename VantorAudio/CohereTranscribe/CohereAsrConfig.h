#pragma once

#include "Platform/System/Error.h"

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace vantor {

/// Constants of the Cohere Transcribe networks.
namespace CohereAsrConfig {

constexpr int sampleRate = 16000;
constexpr float maxAudioSeconds = 35; ///< length of one window
constexpr float chunkOverlapSeconds = 5;
constexpr float chunkHopSeconds = maxAudioSeconds - chunkOverlapSeconds; ///< from one window to the next
/// `maxAudioSeconds` and `chunkHopSeconds` in samples.
constexpr std::int64_t maxSamples = 560'000, chunkHopSamples = 480'000;
constexpr int vocabSize = 16384;
constexpr std::int64_t numEncoderLayers = 48, encoderHiddenSize = 1280;
constexpr std::int64_t numDecoderLayers = 8, decoderHiddenSize = 1024, numDecoderHeads = 8, headDim = 128;
constexpr std::int64_t maxSeqLen = 108; ///< usual limit of tokens in a window; each decoder declares its own
constexpr std::int64_t numMelBins = 128;

/// The settings of the mel spectrogram that the networks were trained with.
namespace MelSpec {
constexpr int nFFT = 512, hopLength = 160, nMels = 128;
constexpr float fMin = 0, fMax = 8000, preemphasis = 0.97f;
} // namespace MelSpec

namespace SpecialTokens {
/// The first tokens of the vocabulary stand for no text. The "eos" token marks the end of a text.
constexpr int unkToken = 0, noSpeechToken = 1, padToken = 2, eosToken = 3, startToken = 4;
constexpr int wordBoundary = 13764, startOfContext = 7; ///< begin every prompt; the first one is "▁"
// Instructions in a prompt:
constexpr int emoUndefined = 16;                ///< name no emotion
constexpr int pnc = 5;                          ///< write punctuation and capitals
constexpr int noitn = 9;                        ///< write numbers as they are spoken
constexpr int notimestamp = 11, nodiarize = 13; ///< mark neither times nor speakers
} // namespace SpecialTokens

enum class Language {
    english,
    french,
    german,
    spanish,
    italian,
    portuguese,
    dutch,
    polish,
    greek,
    arabic,
    japanese,
    chinese,
    vietnamese,
    korean,
};
struct LanguageInfo {
    std::string_view rawValue; ///< the language code, such as "de"
    std::string_view englishName;
    int tokenId;
};
/// All languages, in the order of Language.
inline constexpr std::array<LanguageInfo, 14> languages{{
    {"en", "English", 62},
    {"fr", "French", 69},
    {"de", "German", 76},
    {"es", "Spanish", 169},
    {"it", "Italian", 97},
    {"pt", "Portuguese", 149},
    {"nl", "Dutch", 60},
    {"pl", "Polish", 148},
    {"el", "Greek", 77},
    {"ar", "Arabic", 28},
    {"ja", "Japanese", 98},
    {"zh", "Chinese", 50},
    {"vi", "Vietnamese", 194},
    {"ko", "Korean", 110},
}};
constexpr const LanguageInfo& languageInfo(Language language) { return languages[std::size_t(language)]; }
/// Returns the language with that code, if there is one.
std::optional<Language> language(std::string_view code);

using Prompt = std::array<int, 10>;
/// Returns the tokens that tell the decoder what to do; they are explained in SpecialTokens. The language's
/// id occurs twice: for the spoken and for the written language.
constexpr Prompt promptSequence(Language language) {
    using namespace SpecialTokens;
    const int id = languageInfo(language).tokenId;
    return {wordBoundary, startOfContext, startToken,  emoUndefined, id, id,
            pnc,          noitn,          notimestamp, nodiarize};
}

} // namespace CohereAsrConfig

/// An error of CoherePipeline.
class CohereAsrError : public platform::Error {
public:
    enum class Case { modelNotFound, encodingFailed, decodingFailed, invalidInput, generationFailed };
    CohereAsrError(Case kind, const std::string& message);
    Case kind;
};

} // namespace vantor
