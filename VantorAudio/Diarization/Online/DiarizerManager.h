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

/// Tells who speaks when, chunk by chunk, and knows the voices again in the next call:
///
///     DiarizerManager diarizer;
///     diarizer.initialize(DiarizerModels::load());
///     for (const TimedSpeakerSegment& turn : diarizer.performCompleteDiarization(samples).segments) …
///
/// A live stream comes in blocks, a call for each. Nobody is heard in a block shorter than a turn
/// (`minSpeechDuration`), and voices are told apart well from 3 s on: AudioStream gathers shorter ones.
///
/// One thread at a time.
class DiarizerManager {
public:
    /// Throws DiarizerError `processingFailed` for chunks that the models can't hear whole or that have no
    /// room for the shortest turn, and for an overlap that leaves no way forward. Chunks and overlaps count
    /// in whole seconds.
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
    void cleanup(); ///< lets go of the models; the speakers stay

    /// Whether a clip is worth an embedding, and an embedding worth keeping.
    static AudioValidationResult validateAudio(std::span<const float> samples) {
        return AudioValidation::validateAudio(samples);
    }
    static bool validateEmbedding(std::span<const float> embedding) {
        return AudioValidation::validateEmbedding(embedding);
    }

    /// Everybody heard so far. The caller may change it.
    SpeakerManager& speakerManager() { return speakerManager_; }
    /// Voices to be known again. Those whose id is there already are left out.
    void initializeKnownSpeakers(const std::vector<Speaker>& speakers);

    /// Mono. `atTime` is the sound's place in a stream, in seconds. The handler gets a fraction after each
    /// chunk. Throws DiarizerError, platform::MLModelError and platform::CancellationError; speakers that
    /// were found before stay.
    DiarizationResult
    performCompleteDiarization(std::span<const float> samples, int sampleRate = 16000, double atTime = 0,
                               const std::function<void(double fraction)>& progressHandler = {});
    /// The voice of a clip, of which 10 s count. Throws the same.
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
