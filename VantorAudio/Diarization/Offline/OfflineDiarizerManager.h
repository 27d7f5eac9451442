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

/// A recording that was listened to, ready to be told apart into speakers. Without the `logProbs` and
/// `frameWeights`, which would be most of it and which nobody reads again.
struct PreparedDiarization {
    std::shared_ptr<const AudioSampleSource> audioSource;
    SegmentationOutput segmentation;
    std::vector<TimedEmbedding> timedEmbeddings;
    double audioLoadingSeconds = 0;
    double segmentationSeconds = 0;
    double embeddingExtractionSeconds = 0;
    double prepareWallSeconds = 0;

    int embeddingCount() const { return int(timedEmbeddings.size()); }
    int segmentationChunkCount() const { return segmentation.numChunks; }
};

/// Tells who spoke when in a whole recording: 16 kHz mono in, turns of speakers "S1", "S2", ... out.
///
/// Any number of threads may process at the same time, but none while `prepareModels` or `initialize` runs.
class OfflineDiarizerManager {
public:
    /// Called with the window just analysed, from 1, and their expected number; from another thread.
    using ProgressCallback = std::function<void(int window, int expectedWindows)>;

    explicit OfflineDiarizerManager(const OfflineDiarizerConfig& config = {});

    /// Takes models loaded elsewhere.
    void initialize(OfflineDiarizerModels models);

    /// Loads the models below a models root (the toolkit's own by default), fetching what is missing, and
    /// runs them once. Damaged files are fetched anew, once; a failure of the network, or cancelling, leaves
    /// all files where they are. Does nothing when models are there, unless `forceRedownload` is set.
    void prepareModels(std::optional<platform::Path> directory = {},
                       const platform::MLModelConfiguration& configuration = {},
                       bool forceRedownload = false);

    /// `prepare`, then `cluster`.
    DiarizationResult process(std::vector<float> audio, const ProgressCallback& progressCallback = {});
    DiarizationResult process(std::shared_ptr<const AudioSampleSource> audioSource,
                              double audioLoadingSeconds = 0, const ProgressCallback& progressCallback = {});
    /// Any audio file. Throws AudioSourceError too.
    DiarizationResult process(const platform::Path& audioFile, const ProgressCallback& progressCallback = {});

    /// Finds speech and the speakers' embeddings. Prepares the models first if there are none. Throws
    /// OfflineDiarizationError, platform::CancellationError and the errors of models and source.
    PreparedDiarization prepare(std::vector<float> audio, const ProgressCallback& progressCallback = {});
    /// `earlier` is what was prepared while the recording was shorter: only the rest is then listened to.
    PreparedDiarization prepare(std::shared_ptr<const AudioSampleSource> audioSource,
                                double audioLoadingSeconds = 0, const ProgressCallback& progressCallback = {},
                                const PreparedDiarization* earlier = nullptr);

    /// Tells the speakers apart. Throws OfflineDiarizationError, platform::CancellationError, and the
    /// export's error when one is asked for.
    DiarizationResult cluster(const PreparedDiarization& prepared) const;

    /// One embedding for each stretch of time.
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
