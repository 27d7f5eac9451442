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

/// What the networks of SenseVoice ask for. A frame is 60 ms.
namespace SenseVoiceConfig {

constexpr std::int64_t featureDim = 560;
constexpr std::array<std::int64_t, 5> buckets{128, 256, 512, 1024, 1800}; ///< where the encoder doesn't tell
constexpr std::int64_t maxFrames = buckets.back();
constexpr std::int64_t numQueryTokens = 4; ///< frames for its tags, ahead of those for the text
constexpr int blankId = 0;
constexpr std::int32_t defaultLanguage = 0, defaultTextNorm = 15;
constexpr int sampleRate = 16000;

/// The smallest bucket that holds so many frames, or the greatest.
std::int64_t pickBucket(std::int64_t frames);

} // namespace SenseVoiceConfig

struct SenseVoiceModels {
    platform::MLModel preprocessor, encoder;
    TokenPieces vocabulary;

    /// Returns the folder. Throws as ModelHub does.
    static platform::Path download(SenseVoiceEncoderPrecision precision, bool force = false,
                                   const ProgressHandler& progressHandler = {});
    static bool modelsExist(const platform::Path& folder, SenseVoiceEncoderPrecision precision);
    /// Throws ASRError `processingFailed`, MLModelError and platform::FileError.
    static SenseVoiceModels load(const platform::Path& folder, SenseVoiceEncoderPrecision precision);
    /// Fetches damaged files anew.
    static SenseVoiceModels downloadAndLoad(SenseVoiceEncoderPrecision precision,
                                            const ProgressHandler& progressHandler = {});
};

struct SenseVoiceTranscription {
    std::string text;
    std::optional<std::string> language; ///< "en", "nospeech"; any tag where none names a language
    std::vector<std::string> tags;       ///< all that stood in the text
    SenseVoiceTagScores scores;

    std::optional<SenseVoiceTagScore> emotion() const { return first(scores.emotion); }
    std::optional<SenseVoiceTagScore> event() const { return first(scores.event); }

private:
    static std::optional<SenseVoiceTagScore> first(const std::vector<SenseVoiceTagScore>& list) {
        return list.empty() ? std::nullopt : std::optional(list.front());
    }
};

/// Writes down speech of up to 108 s, 16 kHz mono, in Chinese, English, Japanese and Korean, and tells its
/// language, the speaker's mood and what else is heard; of longer sound the beginning. It keeps nothing
/// between calls; any thread. Throws ASRError `processingFailed` and MLModelError, and for files as
/// AudioConverter does.
class SenseVoiceManager {
public:
    /// The encoder takes `language` and `textNorm` as its own numbers for what it is to expect and to write.
    explicit SenseVoiceManager(SenseVoiceModels models,
                               std::int32_t language = SenseVoiceConfig::defaultLanguage,
                               std::int32_t textNorm = SenseVoiceConfig::defaultTextNorm);
    /// Fetches the models if need be. Throws as SenseVoiceModels does, too.
    static SenseVoiceManager load(SenseVoiceEncoderPrecision precision,
                                  const ProgressHandler& progressHandler = {}) {
        return SenseVoiceManager(SenseVoiceModels::downloadAndLoad(precision, progressHandler));
    }

    SenseVoiceTranscription transcribeDetailed(std::span<const float> audio) const;
    std::string transcribe(std::span<const float> audio) const { return transcribeDetailed(audio).text; }
    std::string transcribe(const platform::Path& file) const;

    /// The numbers of frames that an encoder takes at once, in order.
    static std::vector<std::int64_t> acceptedFrameCounts(const platform::MLModel& encoder);

private:
    const SenseVoiceModels models_;
    const std::int32_t language_, textNorm_;
    const SenseVoiceTagScoring::Candidates tagCandidates_;
    const std::vector<std::int64_t> encoderFrameCounts_;
};

} // namespace vantor
