#pragma once

#include "VantorAudio/Diarization/DiarizationResult.h"
#include "VantorAudio/Diarization/Online/DiarizerConfig.h"
#include "VantorAudio/Diarization/Online/DiarizerModels.h"
#include "VantorAudio/Diarization/Online/EmbeddingExtractor.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/Foundation/AudioValidation.h"
#include "VantorAudio/Speakers/SpeakerManager.h"

#include <functional>
#include <optional>
#include <span>
#include <vector>

namespace vantor {

/// Determines who speaks when, chunk by chunk, and recognises the voices in later calls.
///
///     DiarizerManager diarizer;
///     diarizer.initialize(DiarizerModels::load());
///     for (const TimedSpeakerSegment& turn : diarizer.performCompleteDiarization(samples).segments) …
///
/// Pass a live stream in blocks, one call per block. The blocks should last at least 3 s: speakers are hard
/// to tell apart in shorter ones. Below the minimum length of a turn, `minSpeechDuration`, a block yields no
/// speech at all. AudioStream can collect short blocks into longer ones.
///
/// Not thread-safe.
class DiarizerManager {
public:
    /// Throws DiarizerError `processingFailed` if chunks are too long for the models or too short for a turn,
    /// or if they aren't longer than their overlap. Chunk and overlap are rounded to whole seconds.
    explicit DiarizerManager(const DiarizerConfig& config = {});

    const DiarizerConfig& config() const { return config_; }
    void initialize(DiarizerModels models);
    bool isAvailable() const { return models_.has_value(); }
    const platform::MLModel* segmentationModel() const { ///< null before `initialize`
        return models_ ? &models_->segmentationModel : nullptr;
    }
    const EmbeddingExtractor* embeddingExtractor() const { ///< null before `initialize`
        return embeddingExtractor_ ? &*embeddingExtractor_ : nullptr;
    }
    void cleanup(); ///< releases the models; the speakers stay

    /// Returns whether a clip is good enough to compute an embedding from it.
    static AudioValidationResult validateAudio(std::span<const float> samples) {
        return AudioValidation::validateAudio(samples);
    }
    /// Returns whether an embedding is good enough to keep.
    static bool validateEmbedding(std::span<const float> embedding) {
        return AudioValidation::validateEmbedding(embedding);
    }

    /// All speakers so far. The caller may change them.
    SpeakerManager& speakerManager() { return speakerManager_; }
    /// Adds speakers to recognise, except those whose id exists already.
    void initializeKnownSpeakers(const std::vector<Speaker>& speakers);

    /// Finds the turns in mono audio. `atTime` is the audio's position in a stream, in seconds. After each
    /// chunk, the handler gets the completed fraction, from 0 to 1. Throws DiarizerError,
    /// AudioConverterError, platform::MLModelError and platform::CancellationError; speakers found until then
    /// are kept.
    DiarizationResult
    performCompleteDiarization(std::span<const float> samples, int sampleRate = 16000, double atTime = 0,
                               const std::function<void(double fraction)>& progressHandler = {});
    /// Returns the embedding of a clip's first 10 s. Throws DiarizerError and platform::MLModelError.
    std::vector<float> extractSpeakerEmbedding(std::span<const float> samples) const;

private:
    struct Chunk;
    Chunk process(std::span<const float> samples, std::int64_t index, double startSeconds);
    std::string assignSpeaker(const std::vector<float>& embedding, float activeFrames);

    const DiarizerConfig config_;
    AppLogger logger_{"Diarizer"};
    std::optional<DiarizerModels> models_;
    std::optional<EmbeddingExtractor> embeddingExtractor_;
    SpeakerManager speakerManager_;
};

} // namespace vantor
