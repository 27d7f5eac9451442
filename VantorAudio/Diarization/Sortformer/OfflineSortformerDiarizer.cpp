#include "VantorAudio/Diarization/Sortformer/OfflineSortformerDiarizer.h"

#include "Platform/System/Date.h"
#include "Platform/Tasks/Cancellation.h"
#include "VantorAudio/Diarization/MelChunkStream.h"
#include "VantorAudio/Diarization/Sortformer/SortformerError.h"
#include "VantorAudio/Diarization/Sortformer/SortformerSpeakerStitcher.h"
#include "VantorAudio/Foundation/ANEMemory.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/Foundation/AudioConverter.h"
#include "VantorAudio/ModelHub/ModelHub.h"

#include <fmt/format.h>

#include <algorithm>

namespace vantor {

using platform::clocks::steadySeconds;
using Case = SortformerError::Case;
using Config = OfflineSortformerConfig;

namespace {

const AppLogger& logger() {
    static const AppLogger instance("OfflineSortformerDiarizer");
    return instance;
}

std::int64_t outputFrames(std::int64_t melFrames) {
    return (melFrames + Config::subsamplingFactor - 1) / Config::subsamplingFactor;
}

} // namespace

OfflineSortformerModels::OfflineSortformerModels(platform::MLModel mainModel, double compilationDuration)
    : mainModel_(std::move(mainModel)),
      compilationDuration_(compilationDuration),
      melArray_(ANEMemoryUtils::createAlignedArray({1, Config::melFeatures, Config::windowMelFrames},
                                                   platform::MLMultiArrayDataType::float32)),
      melLengthArray_(ANEMemoryUtils::createAlignedArray({1}, platform::MLMultiArrayDataType::int32)) {}

OfflineSortformerModels OfflineSortformerModels::load(const platform::Path& modelPath,
                                                      platform::MLComputeUnits computeUnits) {
    const double start = steadySeconds();
    platform::MLModel model(modelPath, MLModelConfigurationUtils::defaultConfiguration(computeUnits));
    const double duration = steadySeconds() - start;
    logger().info(fmt::format("Loaded offline Sortformer model in {:.2f}s (computeUnits={})", duration,
                              int(computeUnits)));
    return OfflineSortformerModels(std::move(model), duration);
}

OfflineSortformerModels OfflineSortformerModels::loadFromHuggingFace(
    const OfflineSortformerConfig& config, const std::optional<platform::Path>& cacheDirectory,
    platform::MLComputeUnits computeUnits, const ProgressHandler& progressHandler) {
    const double start = steadySeconds();
    const std::string file = ModelNames::Sortformer::offlineBundle(config.precision);
    logger().info("Downloading offline Sortformer model: " + file + "...");
    ModelHub::Request request{.repo = Repo::sortformer, .variant = file, .progressHandler = progressHandler};
    if (cacheDirectory) request.directory = *cacheDirectory;
    const auto models = ModelHub::loadModels(request, {file}, computeUnits);
    const double duration = steadySeconds() - start;
    logger().info(fmt::format("Offline Sortformer model loaded from HuggingFace in {:.2f}s", duration));
    return OfflineSortformerModels(models.at(file), duration);
}

std::vector<float> OfflineSortformerModels::runOffline(std::span<const float> melTimeMajor,
                                                       std::int64_t validMelFrames) const {
    const std::int64_t frames = std::min(validMelFrames, Config::windowMelFrames);
    // The model takes all values of the first feature, then those of the second, and so on.
    const std::int64_t rowStride = melArray_.strides()[1];
    for (std::int64_t feature = 0; feature < Config::melFeatures; ++feature) {
        float* const values = melArray_.data<float>() + feature * rowStride;
        for (std::int64_t frame = 0; frame < frames; ++frame)
            values[frame] = melTimeMajor[std::size_t(frame * Config::melFeatures + feature)];
        std::fill(values + frames, values + Config::windowMelFrames, 0.0f);
    }
    *melLengthArray_.data<std::int32_t>() = std::int32_t(frames);
    const auto output = mainModel_.prediction(
        platform::MLDictionaryFeatureProvider({{"mel", melArray_}, {"mel_length", melLengthArray_}}));
    const auto predictions = output->multiArray("speaker_preds");
    if (!predictions) throw SortformerError(Case::inferenceFailed, "Missing speaker_preds");
    if (predictions->count() < outputFrames(frames) * Config::numSpeakers)
        throw SortformerError(Case::invalidState, fmt::format("only {} speaker_preds for {} mel frames",
                                                              predictions->count(), frames));
    return predictions->toFloats();
}

bool OfflineSortformerDiarizer::isAvailable() const {
    std::lock_guard lock(mutex_);
    return models_.has_value();
}

void OfflineSortformerDiarizer::initialize(OfflineSortformerModels models) {
    std::lock_guard lock(mutex_);
    models_.emplace(std::move(models));
}

std::shared_ptr<DiarizerTimeline>
OfflineSortformerDiarizer::processComplete(const platform::Path& audioFile) {
    return processComplete(AudioConverter(double(Config::sampleRate)).resampleAudioFile(audioFile));
}

std::shared_ptr<DiarizerTimeline>
OfflineSortformerDiarizer::processComplete(std::span<const float> samples,
                                           std::optional<double> sourceSampleRate) {
    constexpr std::int64_t slots = Config::numSpeakers; // the model assigns each speaker to one
    std::lock_guard lock(mutex_);
    if (!models_) throw SortformerError(Case::notInitialized);

    const std::int64_t overlap =
        std::clamp<std::int64_t>(config_.overlapOutputFrames, 0, Config::windowOutputFrames - 1);
    const std::int64_t step = Config::windowOutputFrames - overlap;
    MelChunkStream recording(
        {.core = step * Config::subsamplingFactor, .rightContext = overlap * Config::subsamplingFactor});
    std::vector<float> predictions; // in the slot order of the first window
    std::int64_t windows = 0;
    while (const auto window =
               recording.next(samples, sourceSampleRate.value_or(MelChunkStream::sampleRate))) {
        platform::checkCancellation();
        std::vector<float> windowPredictions = models_->runOffline(window->features, window->length);
        const std::int64_t frames = outputFrames(window->length);
        windowPredictions.resize(std::size_t(frames * slots));

        // The previous window has covered the first frames, too. They get the mean of both predictions.
        const std::int64_t firstFrame = windows++ * step;
        const std::int64_t sharedFrames = std::min(std::ssize(predictions) / slots - firstFrame, frames);
        predictions.resize(std::max(predictions.size(), std::size_t((firstFrame + frames) * slots)));
        const std::span destination = std::span(predictions).subspan(std::size_t(firstFrame * slots));
        const auto destinationSlot =
            SortformerSpeakerStitcher::alignment(destination, windowPredictions, sharedFrames, slots);
        for (std::int64_t frame = 0; frame < frames; ++frame)
            for (std::int64_t slot = 0; slot < slots; ++slot) {
                const float prediction = windowPredictions[std::size_t(frame * slots + slot)];
                float& value = destination[std::size_t(frame * slots + destinationSlot[std::size_t(slot)])];
                value = frame < sharedFrames ? (value + prediction) / 2 : prediction;
            }
        if (window->length < Config::windowMelFrames) break;
        recording.advance();
    }
    logger().info(fmt::format("Offline diarization: {} window(s), {} frames", windows,
                              predictions.size() / std::size_t(slots)));
    return std::make_shared<DiarizerTimeline>(timelineConfig_, std::move(predictions),
                                              /*tentativePredictions=*/std::vector<float>(),
                                              /*isComplete=*/true);
}

} // namespace vantor
