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

/// Determines who speaks when, chunk by chunk, and recognises the voices in later calls:
///
///     DiarizerManager diarizer;
///     diarizer.initialize(DiarizerModels::load());
///     for (const TimedSpeakerSegment& turn : diarizer.performCompleteDiarization(samples).segments) …
///
/// A live stream is passed in blocks, one call per block. A block shorter than a turn (`minSpeechDuration`)
/// yields no speech, and speakers are told apart well only from 3 s on; AudioStream collects shorter blocks.
///
/// One thread at a time.
class DiarizerManager {
public:
    /// Throws DiarizerError `processingFailed` if a chunk is too long for the models or too short for a turn,
    /// or if the overlap isn't shorter than the chunk. Both durations are rounded to whole seconds.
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

    /// Checks whether a clip is good enough for an embedding, or an embedding good enough to keep.
    static AudioValidationResult validateAudio(std::span<const float> samples) {
        return AudioValidation::validateAudio(samples);
    }
    static bool validateEmbedding(std::span<const float> embedding) {
        return AudioValidation::validateEmbedding(embedding);
    }

    /// All speakers so far. The caller may change them.
    SpeakerManager& speakerManager() { return speakerManager_; }
    /// Adds speakers to recognise, except those whose id exists already.
    void initializeKnownSpeakers(const std::vector<Speaker>& speakers);

    /// Takes mono audio. `atTime` is its position in a stream, in seconds. The handler gets the completed
    /// fraction after each chunk. Throws DiarizerError, platform::MLModelError and
    /// platform::CancellationError; speakers found until then are kept.
    DiarizationResult
    performCompleteDiarization(std::span<const float> samples, int sampleRate = 16000, double atTime = 0,
                               const std::function<void(double fraction)>& progressHandler = {});
    /// Returns the embedding of a clip's first 10 s. Throws the same.
    std::vector<float> extractSpeakerEmbedding(std::span<const float> samples) const;

private:
    struct Chunk;
    Chunk process(std::span<const float> samples, std::int64_t index, double startSeconds);
    std::string assignSpeaker(const std::vector<float>& embedding, float activity);

    const DiarizerConfig config_;
    AppLogger logger_{"Diarizer"};
    std::optional<DiarizerModels> models_;
    std::optional<EmbeddingExtractor> embeddingExtractor_;
    SpeakerManager speakerManager_;
};

} // namespace vantor
