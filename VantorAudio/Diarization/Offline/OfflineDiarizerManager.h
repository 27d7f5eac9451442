#pragma once

#include "VantorAudio/Diarization/DiarizationResult.h"
#include "VantorAudio/Diarization/Offline/OfflineDiarizerConfig.h"
#include "VantorAudio/Diarization/Offline/OfflineDiarizerModels.h"
#include "VantorAudio/Diarization/Offline/OfflineEmbeddingExtractor.h"
#include "VantorAudio/Diarization/Offline/SegmentationOutput.h"

#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

namespace vantor {

class AudioSampleSource;

/// An analysed recording, ready to be clustered into speakers. The segmentation's `logProbs` and the
/// embeddings' `frameWeights` are left empty, because they are large and no longer needed.
struct PreparedDiarization {
    std::shared_ptr<const AudioSampleSource> audioSource;
    SegmentationOutput segmentation;
    std::vector<TimedEmbedding> timedEmbeddings;
    double audioLoadingSeconds = 0;
    double segmentationSeconds = 0;
    double embeddingExtractionSeconds = 0;
    double prepareWallSeconds = 0; ///< for segmentation and embeddings together, without loading the audio

    int embeddingCount() const { return int(timedEmbeddings.size()); }
    int segmentationChunkCount() const { return segmentation.numChunks; }
};

/// Determines who spoke when in a whole recording. Takes 16 kHz mono audio, and returns the turns of speakers
/// "S1", "S2", ...
///
///     OfflineDiarizerManager diarizer;
///     for (const TimedSpeakerSegment& turn : diarizer.process(samples).segments) …
///
/// Once the models are loaded, several threads may process recordings at once, but not while `prepareModels`
/// or `initialize` replaces them.
class OfflineDiarizerManager {
public:
    /// Called after each chunk with its number, counted from 1. Runs on another thread.
    using ProgressCallback = std::function<void(int chunk, int expectedChunks)>;

    explicit OfflineDiarizerManager(const OfflineDiarizerConfig& config = {});

    /// Uses models that were loaded elsewhere.
    void initialize(OfflineDiarizerModels models);

    /// Loads the models and runs them on silence. `directory` is the folder of all models, by default
    /// VantorAudio's own; these models are in its subfolder "speaker-diarization". Downloads what is missing.
    /// Damaged files are downloaded again, but only once. A network error or cancellation leaves all files in
    /// place. Does nothing if there are models already, unless `forceRedownload` is set.
    void prepareModels(std::optional<platform::Path> directory = {},
                       const platform::MLModelConfiguration& configuration = {},
                       bool forceRedownload = false);

    /// Return who speaks when, by calling `prepare` and `cluster`. `audioLoadingSeconds` is the time that it
    /// took to load the audio, and becomes part of the result's timings.
    DiarizationResult process(std::vector<float> audio, const ProgressCallback& progressCallback = {});
    DiarizationResult process(std::shared_ptr<const AudioSampleSource> audioSource,
                              double audioLoadingSeconds = 0, const ProgressCallback& progressCallback = {});
    /// Accepts any audio file. Also throws AudioSourceError.
    DiarizationResult process(const platform::Path& audioFile, const ProgressCallback& progressCallback = {});

    /// Finds speech and computes the speakers' embeddings, after preparing the models if necessary. Throws
    /// OfflineDiarizationError, platform::CancellationError, and the errors of ModelHub, models and source.
    PreparedDiarization prepare(std::vector<float> audio, const ProgressCallback& progressCallback = {});
    /// `earlier` may hold the result for the beginning of the same recording. Then only the rest is analysed.
    PreparedDiarization prepare(std::shared_ptr<const AudioSampleSource> audioSource,
                                double audioLoadingSeconds = 0, const ProgressCallback& progressCallback = {},
                                const PreparedDiarization* earlier = nullptr);

    /// Groups the embeddings into speakers. Also writes them to the configured `embeddingsPath`, if any.
    /// Throws OfflineDiarizationError, platform::CancellationError, and what `exportEmbeddings` throws.
    DiarizationResult cluster(const PreparedDiarization& prepared) const;

    /// Returns the embedding of the voice in each span.
    std::vector<std::vector<float>> embedSpans(const AudioSampleSource& audioSource,
                                               std::span<const OfflineEmbeddingExtractor::Span> spans);

private:
    const OfflineDiarizerModels& loadedModels() const;
    void validateAndLoad();
    void prewarmModels() const;

    OfflineDiarizerConfig config_;
    std::optional<OfflineDiarizerModels> models_;
};

} // namespace vantor
