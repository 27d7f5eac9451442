#include "Auralex/Core/Auralex.h"

#include "Auralex/Audio/AudioEncoder.h"
#include "Auralex/Audio/AudioProcessor.h"
#include "Auralex/Audio/FeatureExtractor.h"
#include "Auralex/Core/TokenizerLoading.h"
#include "Auralex/Models/WhisperError.h"
#include "Auralex/Text/SegmentSeeker.h"
#include "Auralex/Text/TextDecoder.h"
#include "Platform/System/Files.h"
#include "TensylCore/Hub/HubApi.h"

#include <fmt/format.h>

#include <utility>

namespace auralex {

using tensyl::ModelState;

namespace {

/// Returns the given stage of the transcription or, if it is null, a new one of the default type.
template<class Default, class Interface>
std::shared_ptr<Interface> orDefault(const std::shared_ptr<Interface>& stage) {
    return stage ? stage : std::make_shared<Default>();
}

} // namespace

Auralex::Auralex(const AuralexConfig& config)
    : audioProcessor(orDefault<AudioProcessor>(config.audioProcessor)),
      featureExtractor(orDefault<FeatureExtractor>(config.featureExtractor)),
      audioEncoder(orDefault<AudioEncoder>(config.audioEncoder)),
      textDecoder(orDefault<TextDecoder>(config.textDecoder)),
      segmentSeeker(orDefault<SegmentSeeker>(config.segmentSeeker)),
      voiceActivityDetector(config.voiceActivityDetector),
      modelCompute(config.computeOptions.value_or(ModelComputeOptions())),
      audioInputOptions(config.audioInputConfig.value_or(AudioInputOptions())),
      tokenizerFolder(config.tokenizerFolder ? config.tokenizerFolder : config.downloadBase),
      useBackgroundDownloadSession_(config.useBackgroundDownloadSession) {
    if (config.logitsFilters) textDecoder->logitsFilters = *config.logitsFilters;
    Logging::updateLogLevel(config.verbose ? config.logLevel : Logging::LogLevel::none);

    setupModels(config.model,
                {.id = config.modelRepo.value_or(ModelRepository().id),
                 .downloadBase = config.downloadBase,
                 .token = config.modelToken,
                 .endpoint = config.modelEndpoint,
                 .useBackgroundSession = config.useBackgroundDownloadSession},
                config.modelFolder, config.download);
    if (config.prewarm.value_or(false)) {
        Logging::info("Prewarming models...");
        prewarmModels();
    }
    if (config.load.value_or(config.modelFolder.has_value())) {
        Logging::info("Loading models...");
        loadModels();
    }
}

Auralex::~Auralex() {
    if (const auto loading = loading_.get()) {
        loading.cancel();
        loading.wait();
    }
    audioProcessor->stopRecording();
}

void Auralex::setTokenizer(std::shared_ptr<const WhisperTokenizer> tokenizer) {
    textDecoder->tokenizer = tokenizer;
    tokenizer_.set(std::move(tokenizer));
}

void Auralex::setupModels(const std::optional<std::string>& model, const ModelRepository& repository,
                          const std::optional<platform::Path>& givenFolder, bool download,
                          const std::string& remoteConfigName) {
    if (givenFolder) {
        modelFolder = givenFolder;
    } else if (download) {
        const std::string variant =
            model ? *model : recommendedRemoteModels(repository, remoteConfigName).defaultModel;
        try {
            modelFolder = Auralex::download(variant, repository);
        } catch (const std::exception& error) {
            platform::checkCancellation(); // a cancellation doesn't mean that the name is wrong
            throw WhisperError(WhisperError::Case::modelsUnavailable,
                               fmt::format("Model not found. Please check the model or repo name and try "
                                           "again.\nError: {}",
                                           error.what()));
        }
    }
}

void Auralex::loadModels(bool prewarmMode) {
    setModelState(prewarmMode ? ModelState::prewarming : ModelState::loading);
    const double start = absoluteTime();
    if (!modelFolder) throw WhisperError(WhisperError::Case::modelsUnavailable, "Model folder is not set.");
    Logging::debug(
        fmt::format("Loading models from {} with prewarmMode: {}", modelFolder->string(), prewarmMode));

    const auto locate = [&](const char* name) {
        platform::Path file = tensyl::ModelUtilities::detectModelURL(*modelFolder, name);
        if (!platform::files::exists(file))
            throw WhisperError(WhisperError::Case::modelsUnavailable,
                               "Model file not found at " + file.string());
        return file;
    };
    const platform::Path mel = locate("MelSpectrogram");
    const platform::Path encoder = locate("AudioEncoder");
    const platform::Path decoder = locate("TextDecoder");

    // Nothing is loaded for a custom stage without a model.
    if (auto* withModel = dynamic_cast<WhisperMLModel*>(featureExtractor.get())) {
        Logging::debug("Loading feature extractor");
        withModel->loadModel(mel, modelCompute.melCompute, prewarmMode);
        Logging::debug("Loaded feature extractor");
    }
    // Loads the model of a stage, and stores the duration in the field `time` of the timings.
    const auto load = [&](auto& stage, const char* name, const platform::Path& file,
                          platform::MLComputeUnits units, double TranscriptionTimings::*time) {
        auto* withModel = dynamic_cast<WhisperMLModel*>(&stage);
        if (!withModel) return;
        Logging::debug(fmt::format("Loading {}", name));
        const double stageStart = absoluteTime();
        withModel->loadModel(file, units, prewarmMode);
        const double seconds = absoluteTime() - stageStart;
        currentTimings_.modify([&](TranscriptionTimings& timings) { timings.*time = seconds; });
        Logging::debug(fmt::format("Loaded {} in {:.2f}s", name, seconds));
    };
    using Timings = TranscriptionTimings;
    // Prewarming is also called specialization.
    load(*textDecoder, "text decoder", decoder, modelCompute.textDecoderCompute,
         prewarmMode ? &Timings::decoderSpecializationTime : &Timings::decoderLoadTime);
    load(*audioEncoder, "audio encoder", encoder, modelCompute.audioEncoderCompute,
         prewarmMode ? &Timings::encoderSpecializationTime : &Timings::encoderLoadTime);

    if (prewarmMode) {
        setModelState(ModelState::prewarmed);
        currentTimings_.modify([&](Timings& timings) { timings.prewarmLoadTime = absoluteTime() - start; });
        return;
    }
    loadTokenizerIfNeeded();
    setModelState(ModelState::loaded);
    const double seconds = currentTimings_.modify([&](Timings& timings) {
        return timings.modelLoading = absoluteTime() - start + timings.prewarmLoadTime;
    });
    Logging::info(fmt::format("Loaded models in {:.2f}s", seconds));
}

void Auralex::loadTokenizerIfNeeded() {
    if (tokenizer()) {
        Logging::debug("Tokenizer already exists on Auralex, skipping load");
        return;
    }
    // The sizes of the loaded models tell which variant they are, and so which tokenizer they need.
    const auto logitsDim = textDecoder->logitsSize();
    const auto encoderDim = audioEncoder->embedSize();
    if (!logitsDim || !encoderDim)
        throw WhisperError(WhisperError::Case::tokenizerUnavailable, "Tokenizer is unavailable");
    const ModelVariant variant = ModelUtilities::detectVariant(*logitsDim, *encoderDim);
    textDecoder->isModelMultilingual = *logitsDim != ModelUtilities::englishLogitsDim;
    modelVariant_.set(variant);
    Logging::info(fmt::format("Loading tokenizer for whisper size: {}", description(variant)));

    const double start = absoluteTime();
    std::vector<platform::Path> searchedFolders;
    if (modelFolder) {
        // The tokenizer may lie beside the models, or in a subfolder with the name that the hub client uses.
        const tensyl::HubApi hub({.downloadBase = modelFolder});
        searchedFolders = {*modelFolder,
                           hub.localRepoLocation({ModelUtilities::tokenizerNameForVariant(variant)})};
    }
    auto loaded = ModelUtilities::loadTokenizer(variant, tokenizerFolder, searchedFolders,
                                                useBackgroundDownloadSession_, logitsDim);
    const double seconds = absoluteTime() - start;
    currentTimings_.modify([&](TranscriptionTimings& timings) { timings.tokenizerLoadTime = seconds; });
    setTokenizer(std::move(loaded));
    Logging::debug(fmt::format("Loaded tokenizer in {:.2f}s", seconds));
}

/// Waits until the models are loaded. The first caller starts to load them in a separate task, which
/// continues even if that caller is cancelled.
void Auralex::loadModelsIfNeeded() {
    const auto loading = loading_.modify([this](platform::Task<>& current) {
        if (modelState() == ModelState::loaded) return platform::Task<>();
        if (!current || current.isFinished())
            current = platform::Task<>([this] { loadModels(); }, platform::Cancellation());
        return current;
    });
    if (!loading) return;
    // Checks every 0.05 s whether this caller has been cancelled.
    while (!loading.waitFor(0.05)) platform::checkCancellation();
    loading.value(); // throws if the models couldn't be loaded
}

void Auralex::unloadModels() {
    setModelState(ModelState::unloading);
    const auto unload = [](auto& stage) {
        if (auto* withModel = dynamic_cast<WhisperMLModel*>(&stage)) withModel->unloadModel();
    };
    unload(*featureExtractor);
    unload(*audioEncoder);
    unload(*textDecoder);
    setModelState(ModelState::unloaded);
    Logging::info("Unloaded all models");
}

void Auralex::clearState() {
    audioProcessor->stopRecording();
    currentTimings_.set({});
}

void Auralex::loggingCallback(Logging::Callback newCallback) {
    Logging::updateCallback(std::move(newCallback));
}

void Auralex::setModelState(ModelState state) {
    const ModelState previous =
        modelState_.modify([&](ModelState& current) { return std::exchange(current, state); });
    if (const auto callback = modelStateCallback.get()) callback(previous, state);
}

} // namespace auralex
