#include "VantorAudio/Diarization/Offline/OfflineDiarizerManager.h"

#include "Platform/Net/Http.h"
#include "Platform/System/Date.h"
#include "Platform/Tasks/Task.h"
#include "Platform/Text/Numbers.h"
#include "VantorAudio/Diarization/Offline/OfflineDiarizationError.h"
#include "VantorAudio/Diarization/Offline/OfflineSegmentationProcessor.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/Foundation/AudioSampleSource.h"
#include "VantorAudio/ModelHub/DownloadError.h"

#include <fmt/format.h>

#include <algorithm>

namespace vantor {
namespace {

using platform::Path;
using platform::clocks::steadySeconds;
using Case = OfflineDiarizationError::Case;

const AppLogger& logger() {
    static const AppLogger instance("OfflineDiarizer");
    return instance;
}

/// Returns how many chunks of an earlier analysis can be reused. These are the chunks that lie completely
/// within both the earlier recording and this one. At least one chunk is left to analyse.
int reusableChunks(const PreparedDiarization& earlier, std::int64_t sampleCount,
                   const OfflineDiarizerConfig& config) {
    const std::int64_t step = config.samplesPerStep();
    const std::int64_t lastStart =
        std::min(earlier.audioSource->sampleCount(), sampleCount) - config.samplesPerWindow();
    if (lastStart < 0) return 0;
    const std::int64_t completeChunks = lastStart / step + 1, allChunks = (sampleCount - 1) / step + 1;
    const int chunks =
        int(std::min({completeChunks, allChunks - 1, std::int64_t(earlier.segmentationChunkCount())}));
    // With a skip strategy, similar chunks of a batch share an embedding. To get the same batches, and so the
    // same result, as without `earlier`, begin at the start of a batch.
    return config.embedding.skipStrategy ? chunks - chunks % config.embedding.batchSize : chunks;
}

/// Prepends the first `chunks` chunks of an earlier preparation to `rest`.
void prepend(const PreparedDiarization& earlier, int chunks, PreparedDiarization& rest) {
    const auto insert = [&](const auto& from, auto& to) {
        to.insert(to.begin(), from.begin(), from.begin() + chunks);
    };
    insert(earlier.segmentation.chunkOffsets, rest.segmentation.chunkOffsets);
    insert(earlier.segmentation.speakerWeights, rest.segmentation.speakerWeights);
    rest.segmentation.numChunks += chunks;

    const auto end =
        std::find_if(earlier.timedEmbeddings.begin(), earlier.timedEmbeddings.end(),
                     [&](const TimedEmbedding& embedding) { return embedding.chunkIndex >= chunks; });
    rest.timedEmbeddings.insert(rest.timedEmbeddings.begin(), earlier.timedEmbeddings.begin(), end);
}

} // namespace

OfflineDiarizerManager::OfflineDiarizerManager(const OfflineDiarizerConfig& config) : config_(config) {}

void OfflineDiarizerManager::initialize(OfflineDiarizerModels models) {
    models_ = std::move(models);
    logger().info("Offline diarizer models initialized");
}

void OfflineDiarizerManager::prepareModels(std::optional<Path> directory,
                                           const platform::MLModelConfiguration& configuration,
                                           bool forceRedownload) {
    if (models_ && !forceRedownload) {
        logger().debug("Offline diarizer models already prepared; skipping load");
        return;
    }
    const Path root =
        std::filesystem::absolute(directory ? *directory : OfflineDiarizerModels::defaultModelsDirectory())
            .lexically_normal();
    const auto load = [&](bool forceDownload) {
        initialize(OfflineDiarizerModels::load(root, configuration, {}, forceDownload));
    };
    try {
        load(forceRedownload);
    } catch (const platform::CancellationError&) {
        throw;
    } catch (const std::exception& error) {
        // Although the warning below speaks of a purge, a forced download replaces each old file only when
        // the new one is complete. So if it fails, the files can still be used.
        const bool isHubError =
            dynamic_cast<const DownloadError*>(&error) || dynamic_cast<const platform::HttpError*>(&error);
        if (!forceRedownload || !isHubError) {
            logger().error(fmt::format("Initial offline diarizer model load failed: {}", error.what()));
            throw;
        }
        logger().warning(
            fmt::format("Failed to purge diarizer cache during forced reload: {}", error.what()));
        load(/*forceDownload=*/false);
    }
    prewarmModels();
    logger().info("Offline diarizer models loaded from " + root.string());
}

/// Runs each model on silence, because its first prediction is slow and shouldn't delay a recording.
void OfflineDiarizerManager::prewarmModels() const {
    const auto attempt = [](const char* stage, const char* modelType, const auto& prewarm) {
        const double start = steadySeconds();
        try {
            prewarm();
            logger().debug(
                fmt::format("{} {} prewarmed in {:.3f}s", stage, modelType, steadySeconds() - start));
        } catch (const std::exception& error) {
            logger().debug(fmt::format("{} prewarm skipped: {}", stage, error.what()));
        }
    };
    const std::int64_t window = config_.samplesPerWindow();
    attempt("Segmentation", "model", [&] {
        const platform::MLMultiArray silence({1, 1, window}, platform::MLMultiArrayDataType::float32);
        models_->segmentationModel.prediction(platform::MLDictionaryFeatureProvider({{"audio", silence}}));
    });
    attempt("Embedding", "stack", [&] {
        SegmentationOutput speech; // one chunk with a single frame, in which the only speaker talks
        speech.speakerWeights = {{{1}}};
        speech.numChunks = speech.numFrames = speech.numSpeakers = 1;
        speech.chunkOffsets = {0};
        // The frame is as long as the window, but never 0.
        speech.frameDuration = std::max(config_.segmentation.windowDurationSeconds, 0.001);
        OfflineEmbeddingExtractor(models_->fbankModel, models_->embeddingModel,
                                  PLDATransform(models_->pldaRhoModel, models_->pldaPsi), config_)
            .extractEmbeddings(std::vector<float>(std::size_t(window)), speech);
    });
}

const OfflineDiarizerModels& OfflineDiarizerManager::loadedModels() const {
    if (!models_) throw OfflineDiarizationError(Case::modelNotLoaded, "offline-diarizer");
    return *models_;
}

void OfflineDiarizerManager::validateAndLoad() {
    config_.validate();
    if (!models_) prepareModels();
}

PreparedDiarization OfflineDiarizerManager::prepare(std::vector<float> audio,
                                                    const ProgressCallback& progressCallback) {
    return prepare(std::make_shared<ArrayAudioSampleSource>(std::move(audio)), /*audioLoadingSeconds=*/0,
                   progressCallback);
}

PreparedDiarization OfflineDiarizerManager::prepare(std::shared_ptr<const AudioSampleSource> audioSource,
                                                    double audioLoadingSeconds,
                                                    const ProgressCallback& progressCallback,
                                                    const PreparedDiarization* earlier) {
    validateAndLoad();
    const OfflineDiarizerModels& models = loadedModels();
    const double start = steadySeconds();
    const std::int64_t step = config_.samplesPerStep();
    const int expectedChunks = int(std::max<std::int64_t>(1, (audioSource->sampleCount() + step - 1) / step));
    const int reusedChunks = earlier ? reusableChunks(*earlier, audioSource->sampleCount(), config_) : 0;

    PreparedDiarization prepared;
    prepared.audioSource = audioSource;
    prepared.audioLoadingSeconds = audioLoadingSeconds;
    platform::Stream<SegmentationChunk> chunks;

    // The embeddings are extracted while later chunks are still being segmented.
    platform::TaskGroup<> workers;
    workers.add([&] {
        try {
            prepared.segmentation = OfflineSegmentationProcessor::process(
                *audioSource, models.segmentationModel, config_,
                [&](SegmentationChunk chunk) {
                    if (progressCallback) progressCallback(chunk.chunkIndex + 1, expectedChunks);
                    chunk.logProbs = {}; // not needed for the embeddings, and many chunks may be queued
                    return chunks.push(std::move(chunk)) ? SegmentationChunkContinuation::proceed
                                                         : SegmentationChunkContinuation::stop;
                },
                /*firstChunk=*/reusedChunks, /*keepsLogProbs=*/false);
            chunks.finish();
        } catch (...) {
            chunks.finish(std::current_exception());
            throw;
        }
        prepared.segmentationSeconds = steadySeconds() - start;
    });
    workers.add([&] {
        const OfflineEmbeddingExtractor extractor(models.fbankModel, models.embeddingModel,
                                                  PLDATransform(models.pldaRhoModel, models.pldaPsi),
                                                  config_);
        prepared.timedEmbeddings = extractor.extractEmbeddings(*audioSource, chunks);
        for (TimedEmbedding& embedding : prepared.timedEmbeddings) embedding.frameWeights = {};
        prepared.embeddingExtractionSeconds = steadySeconds() - start;
    });
    workers.results(); // waits for both, and throws their errors
    if (reusedChunks > 0) prepend(*earlier, reusedChunks, prepared);
    prepared.prepareWallSeconds = steadySeconds() - start;

    using platform::numbers::toText;
    logger().debug(
        fmt::format("Segmentation completed in {}s (async)", toText(prepared.segmentationSeconds)));
    logger().debug(fmt::format("Embedding extraction produced {} vectors in {}s (async)",
                               prepared.embeddingCount(), toText(prepared.embeddingExtractionSeconds)));
    return prepared;
}

DiarizationResult OfflineDiarizerManager::process(std::vector<float> audio,
                                                  const ProgressCallback& progressCallback) {
    return cluster(prepare(std::move(audio), progressCallback));
}

DiarizationResult OfflineDiarizerManager::process(std::shared_ptr<const AudioSampleSource> audioSource,
                                                  double audioLoadingSeconds,
                                                  const ProgressCallback& progressCallback) {
    return cluster(prepare(std::move(audioSource), audioLoadingSeconds, progressCallback));
}

DiarizationResult OfflineDiarizerManager::process(const Path& audioFile,
                                                  const ProgressCallback& progressCallback) {
    config_.validate();
    auto [source, loadDuration] =
        AudioSourceFactory::makeDiskBackedSource(audioFile, config_.segmentation.sampleRate);
    return process(std::move(source), loadDuration, progressCallback);
}

std::vector<std::vector<float>>
OfflineDiarizerManager::embedSpans(const AudioSampleSource& audioSource,
                                   std::span<const OfflineEmbeddingExtractor::Span> spans) {
    validateAndLoad();
    const OfflineDiarizerModels& models = loadedModels();
    return OfflineEmbeddingExtractor(models.fbankModel, models.embeddingModel, std::nullopt, config_)
        .embedSpans(audioSource, spans);
}

} // namespace vantor
