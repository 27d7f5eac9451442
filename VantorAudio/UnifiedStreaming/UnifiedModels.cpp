#include "VantorAudio/UnifiedStreaming/UnifiedModels.h"

#include "Platform/Text/WhiteSpace.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/Foundation/VDSPOperations.h"
#include "VantorAudio/ModelHub/ModelHub.h"
#include "VantorAudio/Recognition/ASRError.h"
#include "VantorAudio/Recognition/ModelInputs.h"

#include <algorithm>
#include <map>

namespace vantor {

using platform::MLComputeUnits;
using platform::MLModel;
using platform::MLMultiArray;
using platform::MLMultiArrayDataType;
using platform::Path;

namespace {

constexpr int hopLength = 160; ///< samples from one mel frame to the next: 10 ms
constexpr auto vocabularyFile = ModelNames::ParakeetUnified::vocab;

/// Throws for window settings with which the windows couldn't advance.
void requireUsableWindow(const UnifiedConfig& config) {
    if (config.chunkFrames < 1 || config.leftFrames < 0 || config.rightFrames < 0 || config.sampleRate < 1 ||
        config.frameSamples < hopLength || config.frameSamples > config.sampleRate)
        throw ASRError::processingFailed("Invalid window of " + config.contextSuffix() + " frames");
}

RnntDecoder::Settings decoderSettings(const UnifiedConfig& config) {
    requireUsableWindow(config);
    return {.blankId = config.blankIdx.value_or(config.family.blankIdx()),
            .maxSymbolsPerFrame = config.maxSymbolsPerFrame,
            .layers = config.decoderLayers,
            .hiddenSize = config.decoderHidden,
            .failures = {"Unified decoder failed", "Unified joint decision missing token_id"}};
}

} // namespace

std::string UnifiedModels::LoadSettings::encoderFile() const {
    return isOffline ? config.family.offlineEncoderFile(precision)
                     : config.family.streamingEncoderFile(precision, config.contextSuffix());
}

std::int64_t UnifiedModels::LoadSettings::windowSamples() const {
    return isOffline ? config.sampleRate * UnifiedBatchLayout::windowSeconds : config.windowSamples();
}

UnifiedModels UnifiedModels::load(const Path& folder, const LoadSettings& settings, const AppLogger& logger) {
    const UnifiedModelFamily& family = settings.config.family;
    const bool isInt8 = settings.precision == UnifiedEncoderPrecision::int8;
    logger.info("Loading " + family.displayName() + (settings.isOffline ? " offline" : "") +
                " CoreML models from " + folder.string() + "...");
    platform::MLModelConfiguration cpuConfiguration, encoderConfiguration = settings.configuration;
    cpuConfiguration.computeUnits = MLComputeUnits::cpuOnly;
    // If the caller accepts all units, an 8-bit encoder gets a configuration of its own, without the GPU.
    if (isInt8 && encoderConfiguration.computeUnits == MLComputeUnits::all)
        encoderConfiguration = {.computeUnits = MLComputeUnits::cpuAndNeuralEngine};
    const auto encoder = [&] {
        try {
            return MLModel(folder / settings.encoderFile(), encoderConfiguration);
        } catch (const platform::MLModelError& error) {
            if (isInt8)
                logger.error(
                    std::string("int8 unified encoder failed to load. On some A-series chips (A16 "
                                "verified) it cannot build an execution plan on any compute unit even "
                                "from an intact download — retry with encoderPrecision: .fp16. "
                                "Underlying error: ") +
                    error.what());
            throw;
        }
    }();
    UnifiedModels models{encoder,
                         {MLModel(folder / family.decoderFile(), cpuConfiguration),
                          MLModel(folder / family.jointDecisionFile(), cpuConfiguration)},
                         Tokenizer(folder / vocabularyFile).vocabulary()};
    requireInput(encoder, settings.encoderFile(), "mel",
                 {1, settings.config.melFeatures, settings.windowSamples() / hopLength + 1});
    if (family.language) requireInput(encoder, settings.encoderFile(), "prompt_id", {1});
    RnntDecoder::requireCompatible(models.decoder, decoderSettings(settings.config),
                                   {family.decoderFile(), family.jointDecisionFile()}, encoder,
                                   /*encoderOutputName=*/"encoder");
    return models;
}

UnifiedModels UnifiedModels::downloadAndLoad(const std::optional<Path>& directory,
                                             const LoadSettings& settings,
                                             const ProgressHandler& progressHandler,
                                             const AppLogger& logger) {
    // Check this first: `loadWithRecovery` would take the error for damaged files, and replace them.
    requireUsableWindow(settings.config);
    const UnifiedModelFamily& family = settings.config.family;
    ModelHub::Request request{.repo = family.repo(),
                              .directory =
                                  directory.value_or(MLModelConfigurationUtils::defaultModelsDirectory()),
                              .progressHandler = progressHandler};
    if (settings.isOffline) request.variant = "offline";
    if (settings.precision == UnifiedEncoderPrecision::fp16)
        request.variant = settings.isOffline ? "offline-fp16" : "fp16";
    return ModelHub::loadWithRecovery(
        request, {settings.encoderFile(), family.decoderFile(), family.jointDecisionFile(), vocabularyFile},
        [&](const Path& folder) { return load(folder, settings, logger); });
}

UnifiedMelExtractor::UnifiedMelExtractor(int melFeatures, std::int64_t windowSamples)
    : mel_({.nMels = melFeatures}), windowSamples_(windowSamples) {}

UnifiedMelExtractor::Features UnifiedMelExtractor::features(std::span<const float> sound) {
    const std::int64_t frames = windowSamples_ / hopLength + 1, bands = mel_.settings().nMels;
    const std::int64_t soundFrames = std::min<std::int64_t>(frames, std::int64_t(sound.size()) / hopLength);
    std::vector<float> window(sound.begin(), sound.end());
    window.resize(std::size_t(windowSamples_));
    constexpr auto padding = AudioMelSpectrogram::PaddingMode::center;
    constexpr float previousSample = 0; // the one before the sound
    const std::vector<float> mel = mel_.computeFlatTransposed(window, previousSample, padding, frames).mel;

    Features features{MLMultiArray({1, bands, frames}, MLMultiArrayDataType::float32),
                      MLMultiArray::ofInts({1}, {std::int32_t(soundFrames)})};
    for (std::int64_t band = 0; band < bands; ++band) {
        const std::span row(features.mel.data<float>() + band * frames, std::size_t(soundFrames));
        for (std::size_t t = 0; t < row.size(); ++t) row[t] = mel[t * std::size_t(bands) + std::size_t(band)];
        VDSPOperations::standardize(row, 1e-5);
    }
    return features;
}

void appendTiming(std::vector<TokenTiming>& timings, const RnntDecoder::Emission& emission,
                  const TokenPieces& vocabulary, double secondsPerFrame) {
    const auto piece = vocabulary.find(emission.token);
    if (piece == vocabulary.end()) return;
    const double start = double(emission.frame) * secondsPerFrame;
    if (!timings.empty() && start < timings.back().endTime)
        timings.back().endTime = std::max(timings.back().startTime, start);
    timings.push_back({platform::text::replacing(piece->second, "▁", " "), emission.token, start,
                       start + secondsPerFrame, emission.probability});
}

UnifiedEngine::UnifiedEngine(UnifiedModels models, const UnifiedConfig& config, std::int64_t windowSamples)
    : models_(std::move(models)),
      decoder_(models_.decoder, decoderSettings(config)),
      melExtractor_(config.melFeatures, windowSamples) {
    if (const auto prompt = config.family.promptId()) promptId_ = MLMultiArray::ofInts({1}, {*prompt});
}

UnifiedEngine::Encoded UnifiedEngine::encode(std::span<const float> sound) {
    const UnifiedMelExtractor::Features features = melExtractor_.features(sound);
    std::map<std::string, platform::MLFeatureValue> input{{"mel", features.mel},
                                                          {"mel_length", features.length}};
    if (promptId_) input.emplace("prompt_id", *promptId_);
    const auto output = models_.encoder.prediction(platform::MLDictionaryFeatureProvider(std::move(input)));
    const auto frames = output->multiArray("encoder"), length = output->multiArray("encoder_length");
    if (!frames || !length || frames->shape().size() != 3 || length->count() < 1)
        throw ASRError::processingFailed("Unified encoder failed to produce output");
    return {output, *frames, std::min(frames->shape()[2], std::int64_t((*length)[0]))};
}

} // namespace vantor
