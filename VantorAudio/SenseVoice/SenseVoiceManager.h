#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/System/Path.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"
#include "VantorAudio/ModelHub/ModelNames.h"
#include "VantorAudio/SenseVoice/SenseVoiceTagScoring.h"

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace vantor {

/// Constants of the SenseVoice networks. A frame lasts 60 ms.
namespace SenseVoiceConfig {

constexpr std::int64_t featureDim = 560;
constexpr std::array<std::int64_t, 5> buckets{128, 256, 512, 1024, 1800}; ///< default input lengths in frames
constexpr std::int64_t maxFrames = buckets.back();
/// The encoder's output begins with four frames that answer queries: language, emotion, kind of sound, and
/// form of the text. Each contains a tag. The frames for the text follow.
constexpr std::int64_t numQueryTokens = 4;
constexpr int blankId = 0;
/// The encoder's codes for the language to expect, and for how to write the text; see SenseVoiceManager.
constexpr std::int32_t defaultLanguage = 0, defaultTextNorm = 15;
constexpr int sampleRate = 16000;

/// Returns the smallest bucket that holds the frames, or else the greatest.
std::int64_t pickBucket(std::int64_t frames);

} // namespace SenseVoiceConfig

/// The networks of SenseVoice with their vocabulary.
struct SenseVoiceModels {
    platform::MLModel preprocessor, encoder;
    TokenPieces vocabulary;

    /// Downloads what is missing, or everything with `force`. Returns the folder. Throws like ModelHub.
    static platform::Path download(SenseVoiceEncoderPrecision precision, bool force = false,
                                   const ProgressHandler& progressHandler = {});
    static bool modelsExist(const platform::Path& folder, SenseVoiceEncoderPrecision precision);
    /// Throws ASRError `processingFailed`, MLModelError and platform::FileError.
    static SenseVoiceModels load(const platform::Path& folder, SenseVoiceEncoderPrecision precision);
    /// Loads the models. Downloads missing or damaged files.
    static SenseVoiceModels downloadAndLoad(SenseVoiceEncoderPrecision precision,
                                            const ProgressHandler& progressHandler = {});
};

/// The text of a recording, and what else was detected in it.
struct SenseVoiceTranscription {
    std::string text;
    /// The code of the spoken language, such as "en", or "nospeech". If no tag is a known code, this is the
    /// first tag, which usually names the language. Unset if there are no tags.
    std::optional<std::string> language;
    std::vector<std::string> tags; ///< all tags of the text
    SenseVoiceTagScores scores;

    std::optional<SenseVoiceTagScore> emotion() const { return first(scores.emotion); }
    std::optional<SenseVoiceTagScore> event() const { return first(scores.event); }

private:
    static std::optional<SenseVoiceTagScore> first(const std::vector<SenseVoiceTagScore>& list) {
        return list.empty() ? std::nullopt : std::optional(list.front());
    }
};

/// Transcribes speech in Chinese, English, Japanese and Korean. The sound is 16 kHz mono. Only the first
/// 108 s are transcribed, because the encoder accepts no more. Also detects the language, the speaker's
/// emotion and other sounds.
///
/// Stateless and thread-safe. Throws ASRError `processingFailed`, MLModelError and, for files, the exceptions
/// of AudioConverter.
class SenseVoiceManager {
public:
    /// `language` is the encoder's own code for the expected language. `textNorm` is its code for text
    /// normalisation: whether to write numbers as digits, for example.
    explicit SenseVoiceManager(SenseVoiceModels models,
                               std::int32_t language = SenseVoiceConfig::defaultLanguage,
                               std::int32_t textNorm = SenseVoiceConfig::defaultTextNorm);
    /// Downloads the models if necessary. Also throws like SenseVoiceModels.
    static SenseVoiceManager load(SenseVoiceEncoderPrecision precision,
                                  const ProgressHandler& progressHandler = {}) {
        return SenseVoiceManager(SenseVoiceModels::downloadAndLoad(precision, progressHandler));
    }

    SenseVoiceTranscription transcribeDetailed(std::span<const float> audio) const;
    std::string transcribe(std::span<const float> audio) const { return transcribeDetailed(audio).text; }
    std::string transcribe(const platform::Path& file) const;

    /// Returns the input lengths that an encoder accepts, in frames and in ascending order.
    static std::vector<std::int64_t> acceptedFrameCounts(const platform::MLModel& encoder);

private:
    const SenseVoiceModels models_;
    const std::int32_t language_, textNorm_; ///< codes for the encoder, see the constructor
    const SenseVoiceTagScoring::Candidates tagCandidates_;
    const std::vector<std::int64_t> encoderFrameCounts_;
};

} // namespace vantor
