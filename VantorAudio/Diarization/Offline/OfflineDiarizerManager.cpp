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

/// Returns how many windows of the earlier, shorter recording can be reused. These are the windows that
/// didn't extend beyond its end. At least one window is left to analyse.
int reusableWindows(const PreparedDiarization& earlier, std::int64_t sampleCount,
                    const OfflineDiarizerConfig& config) {
    const std::int64_t step = config.samplesPerStep();
    const std::int64_t lastStart =
        std::min(earlier.audioSource->sampleCount(), sampleCount) - config.samplesPerWindow();
    // Count the windows that end within the earlier recording, but never all windows of the new one.
    const std::int64_t reusable =
        lastStart < 0 ? 0 : std::min(lastStart / step + 1, (sampleCount - 1) / step);
    const int windows = int(std::min<std::int64_t>(reusable, earlier.segmentationChunkCount()));
    // With a skip strategy, embeddings are reused within a batch of windows. To get the same result as
    // without `earlier`, begin at the start of a batch.
    return config.embedding.skipStrategy ? windows - windows % config.embedding.batchSize : windows;
}

/// Prepends the first windows of an earlier preparation to `rest`.
void prepend(const PreparedDiarization& earlier, int windows, PreparedDiarization& rest) {
    const auto insert = [&](const auto& from, auto& to) {
        to.insert(to.begin(), from.begin(), from.begin() + windows);
    };
    insert(earlier.segmentation.chunkOffsets, rest.segmentation.chunkOffsets);
    insert(earlier.segmentation.speakerWeights, rest.segmentation.speakerWeights);
    rest.segmentation.numChunks += windows;

    const auto end =
        std::find_if(earlier.timedEmbeddings.begin(), earlier.timedEmbeddings.end(),
                     [&](const TimedEmbedding& embedding) { return embedding.chunkIndex >= windows; });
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
        // If the hub can't be reached, use the files that are already there.
        const bool isHubError =
            dynamic_cast<const DownloadError*>(&error) || dynamic_cast<const platform::HttpError*>(&error);
        if (!forceRedownload || !isHubError) {
            logger().error(fmt::format("Initial offline diarizer model load failed: {}", error.what()));
            throw;
        }
        logger().warning(
            fmt::format("Failed to purge diarizer cache during forced reload: {}", error.what()));
        load(false);
    }
    prewarmModels();
    logger().info("Offline diarizer models loaded from " + root.string());
}

/// Runs each model on silence. A model's first prediction is its slowest, and shouldn't delay the first
/// recording.
void OfflineDiarizerManager::prewarmModels() const {
    const auto attempt = [](const char* subject, const char* shortSubject, const auto& prewarm) {
        const double start = steadySeconds();
        try {
            prewarm();
            logger().debug(fmt::format("{} prewarmed in {:.3f}s", subject, steadySeconds() - start));
        } catch (const std::exception& error) {
            logger().debug(fmt::format("{} prewarm skipped: {}", shortSubject, error.what()));
        }
    };
    const std::int64_t window = config_.samplesPerWindow();
    attempt("Segmentation model", "Segmentation", [&] {
        const platform::MLMultiArray silence({1, 1, window}, platform::MLMultiArrayDataType::float32);
        models_->segmentationModel.prediction(platform::MLDictionaryFeatureProvider({{"audio", silence}}));
    });
    attempt("Embedding stack", "Embedding", [&] {
        SegmentationOutput speech;
        speech.speakerWeights = {{{1}}};
        speech.numChunks = speech.numFrames = speech.numSpeakers = 1;
        speech.chunkOffsets = {0};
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
    return prepare(std::make_shared<ArrayAudioSampleSource>(std::move(audio)), 0, progressCallback);
}

PreparedDiarization OfflineDiarizerManager::prepare(std::shared_ptr<const AudioSampleSource> audioSource,
                                                    double audioLoadingSeconds,
                                                    const ProgressCallback& progressCallback,
                                                    const PreparedDiarization* earlier) {
    validateAndLoad();
    const OfflineDiarizerModels& models = loadedModels();
    const double start = steadySeconds();
    const std::int64_t step = config_.samplesPerStep();
    const int expectedWindows =
        int(std::max<std::int64_t>(1, (audioSource->sampleCount() + step - 1) / step));
    // The first `known` windows are copied from the earlier result.
    const int known = earlier ? reusableWindows(*earlier, audioSource->sampleCount(), config_) : 0;

    PreparedDiarization prepared;
    prepared.audioSource = audioSource;
    prepared.audioLoadingSeconds = audioLoadingSeconds;
    platform::Stream<SegmentationChunk> windows;

    // The embeddings are extracted while later windows are still being segmented. Both workers end before
    // this function returns.
    platform::TaskGroup<> workers;
    workers.add([&] {
        try {
            prepared.segmentation = OfflineSegmentationProcessor::process(
                *audioSource, models.segmentationModel, config_,
                [&](SegmentationChunk chunk) {
                    if (progressCallback) progressCallback(chunk.chunkIndex + 1, expectedWindows);
                    chunk.logProbs = {}; // not needed for the embeddings, and many windows may be queued
                    return windows.push(std::move(chunk)) ? SegmentationChunkContinuation::proceed
                                                          : SegmentationChunkContinuation::stop;
                },
                known, false);
            windows.finish();
        } catch (...) {
            windows.finish(std::current_exception());
            throw;
        }
        prepared.segmentationSeconds = steadySeconds() - start;
    });
    workers.add([&] {
        const OfflineEmbeddingExtractor extractor(models.fbankModel, models.embeddingModel,
                                                  PLDATransform(models.pldaRhoModel, models.pldaPsi),
                                                  config_);
        prepared.timedEmbeddings = extractor.extractEmbeddings(*audioSource, windows);
        for (TimedEmbedding& embedding : prepared.timedEmbeddings) embedding.frameWeights = {};
        prepared.embeddingExtractionSeconds = steadySeconds() - start;
    });
    workers.results();
    if (known > 0) prepend(*earlier, known, prepared);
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
