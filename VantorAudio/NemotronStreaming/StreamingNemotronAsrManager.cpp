#include "VantorAudio/NemotronStreaming/StreamingNemotronAsrManager.h"

#include "Platform/System/Files.h"
#include "Platform/Text/WhiteSpace.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/ModelHub/ModelHub.h"
#include "VantorAudio/ModelHub/ModelNames.h"
#include "VantorAudio/Recognition/ASRConstants.h"
#include "VantorAudio/Recognition/ASRError.h"
#include "VantorAudio/Recognition/EncoderCacheManager.h"
#include "VantorAudio/Recognition/ModelInputs.h"
#include "VantorAudio/Recognition/NemotronMelCache.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

namespace vantor {

namespace names = ModelNames::NemotronStreaming;
using platform::MLMultiArray;
using platform::MLMultiArrayDataType;
using platform::Path;

namespace {

const AppLogger& logger() {
    static const AppLogger instance("NemotronStreaming");
    return instance;
}

RnntDecoder::Settings decoderSettings(const NemotronStreamingConfig& config) {
    return {.blankId = int(config.blankIdx),
            .layers = config.decoderLayers,
            .hiddenSize = config.decoderHidden,
            .names = {.token = "token",
                      .tokenLength = "token_length",
                      .encoderStep = "encoder",
                      .decoderStep = "decoder",
                      .decoderOutput = "decoder_out",
                      .jointOutput = "logits",
                      .jointReturnsScores = true,
                      .usesFirstDecoderStep = true},
            .failures = {"Decoder failed", "Joint failed", "Fused decoder_joint failed"}};
}

/// Returns the files of a model set. If all required ones are already present, optional ones that are missing
/// needn't be downloaded.
ModelHub::Names filesToLoad(const ModelHub::Request& request) {
    ModelHub::Names files{names::encoderInt8File, names::decoderFile, names::jointFile, names::tokenizer};
    // The 2240 ms models have the default sizes, so they don't need the metadata.
    if (request.repo != Repo::nemotronStreaming2240) files.insert(names::metadata);
    const auto presentFolder = ModelHub::findFiles(request, files);
    for (const char* optionalFile : {names::decoderJointFile, names::metadata})
        if (!presentFolder || platform::files::exists(*presentFolder / optionalFile))
            files.insert(optionalFile);
    return files;
}

} // namespace

StreamingNemotronModels StreamingNemotronModels::load(const Path& folder,
                                                      const platform::MLModelConfiguration& configuration,
                                                      const NemotronStreamingConfig& defaultConfig) {
    logger().info("Loading Nemotron CoreML models from " + folder.string() + "...");
    const auto model = [&](const char* name) { return platform::MLModel(folder / name, configuration); };
    const Path metadata = folder / names::metadata;
    StreamingNemotronModels models{
        platform::files::exists(metadata) ? NemotronStreamingConfig::fromFile(metadata) : defaultConfig,
        model(names::encoderInt8File),
        {model(names::decoderFile), model(names::jointFile)},
        {}};
    logger().info(fmt::format("Loaded config: {}ms chunks, {} mel frames", models.config.chunkMs,
                              models.config.chunkMelFrames));
    if (platform::files::exists(folder / names::decoderJointFile)) {
        models.decoder.fused = model(names::decoderJointFile);
        logger().info("Loaded fused decoder_joint (B1) — merged inner-loop path enabled");
    }
    models.vocabulary = Tokenizer(folder / names::tokenizer).vocabulary();

    const NemotronStreamingConfig& sizes = models.config;
    for (const auto& [input, size] :
         {std::pair("mel", MLMultiArray::Shape{1, sizes.melFeatures, sizes.totalMelFrames}),
          {"cache_channel", sizes.cacheChannelShape},
          {"cache_time", sizes.cacheTimeShape}})
        requireInput(models.encoder, names::encoderInt8File, input, size);
    RnntDecoder::requireCompatible(models.decoder, decoderSettings(sizes),
                                   {names::decoderFile, names::jointFile, names::decoderJointFile},
                                   models.encoder, "encoded");
    return models;
}

StreamingNemotronAsrManager::StreamingNemotronAsrManager(
    const std::optional<platform::MLModelConfiguration>& configuration,
    std::optional<NemotronChunkSize> requestedChunkSize)
    : requestedChunkSize_(requestedChunkSize),
      loadingConfiguration_(configuration.value_or(
          MLModelConfigurationUtils::defaultConfiguration(platform::MLComputeUnits::cpuAndNeuralEngine))) {}

std::string StreamingNemotronAsrManager::displayName() const {
    return fmt::format("Nemotron 0.6B ({}ms)", config().chunkMs);
}

NemotronStreamingConfig StreamingNemotronAsrManager::config() const {
    std::lock_guard lock(resultsMutex_);
    return modelConfig_;
}

void StreamingNemotronAsrManager::loadModels(
    const std::optional<Path>& directory, const std::optional<platform::MLModelConfiguration>& configuration,
    const ProgressHandler& progressHandler) {
    replaceModels([&] {
        if (configuration) loadingConfiguration_ = *configuration;
        const ModelHub::Request request{
            .repo = repo(requestedChunkSize_.value_or(NemotronChunkSize::ms2240)),
            .directory = directory.value_or(MLModelConfigurationUtils::defaultModelsDirectory()),
            .progressHandler = progressHandler};
        return ModelHub::loadWithRecovery(request, filesToLoad(request), [&](const Path& folder) {
            return prepare(StreamingNemotronModels::load(folder, loadingConfiguration_, config()));
        });
    });
}

void StreamingNemotronAsrManager::loadModelsFrom(const Path& folder) {
    replaceModels(
        [&] { return prepare(StreamingNemotronModels::load(folder, loadingConfiguration_, config())); });
}

void StreamingNemotronAsrManager::loadModels(StreamingNemotronModels models) {
    replaceModels([&] { return prepare(std::move(models)); });
}

/// Makes the models ready for use, and checks that the encoder works.
std::unique_ptr<StreamingNemotronAsrManager::Loaded>
StreamingNemotronAsrManager::prepare(StreamingNemotronModels models) {
    const NemotronStreamingConfig config = models.config;
    config.validate();
    const RnntDecoder decoder(models.decoder, decoderSettings(config));
    State state = initialState(config, decoder);

    // An encoder may load successfully, but return only zeros. Any input that isn't constant shows that.
    const MLMultiArray probe({1, config.melFeatures, config.totalMelFrames}, MLMultiArrayDataType::float32);
    for (std::int64_t i = 0; i < probe.count(); ++i) probe.data<float>()[i] = float(i % 17) * 0.01f + 0.1f;
    const auto encoded = encode(models, state, probe)->multiArray("encoded");
    if (!encoded) throw ASRError::processingFailed("Encoder probe produced no `encoded` output");
    if (std::ranges::all_of(encoded->toFloats(), [](float value) { return value == 0; }))
        throw ASRError::encoderInstantiationFailed(
            "Nemotron int8 encoder returned all-zero output on a load-time probe — the ANE program did not "
            "instantiate (see CoreML ANEProgramProcessRequestDirect status=0x12). This is a cold-start "
            "failure; re-download or update the encoder model.");

    return std::make_unique<Loaded>(
        Loaded{std::move(models), decoder, NemotronMelExtractor(int(config.melFeatures)), std::move(state)});
}

void StreamingNemotronAsrManager::replaceModels(const std::function<std::unique_ptr<Loaded>()>& load) {
    loadAndReplace(loaded_, load, [&](Loaded& next) {
        // The stream continues with the new models, so its tokens' times go on, too.
        if (loaded_) next.state.frameCount = loaded_->state.frameCount;
        std::lock_guard lock(resultsMutex_);
        modelConfig_ = next.models.config;
    });
    logger().info(fmt::format("Nemotron models loaded successfully ({}ms chunks).", config().chunkMs));
}

StreamingNemotronAsrManager::State
StreamingNemotronAsrManager::initialState(const NemotronStreamingConfig& config, const RnntDecoder& decoder) {
    auto caches = EncoderCacheManager::createInitialCaches(
        {.channelShape = config.cacheChannelShape, .timeShape = config.cacheTimeShape, .lenShape = {1}});
    caches.len.set(/*index=*/0, /*value=*/1); // the encoder wants 1 even for empty caches
    return {.encoderCaches = caches, .decoder = decoder.initialState()};
}

platform::MLModel::Features StreamingNemotronAsrManager::encode(const StreamingNemotronModels& models,
                                                                const State& state, const MLMultiArray& mel) {
    // The length is always that of a full chunk, even if part of it is silence.
    return models.encoder.prediction(platform::MLDictionaryFeatureProvider(
        {{"mel", mel},
         {"mel_length", MLMultiArray::ofInts({1}, {std::int32_t(models.config.totalMelFrames)})},
         {"cache_channel", state.encoderCaches.channel},
         {"cache_time", state.encoderCaches.time},
         {"cache_len", state.encoderCaches.len}}));
}

void StreamingNemotronAsrManager::requireLoaded() const {
    if (!loaded_) throw ASRError::notInitialized();
}

std::optional<LiveRecognizer::Window> StreamingNemotronAsrManager::nextWindow(std::int64_t end,
                                                                              bool isFinal) {
    const std::int64_t chunk = loaded_->models.config.chunkSamples();
    return nextFixedLengthWindow(/*length=*/chunk, /*step=*/chunk, end, isFinal);
}

LiveRecognizer::Notification StreamingNemotronAsrManager::decode(const Window&, std::vector<float> samples) {
    const NemotronStreamingConfig& config = loaded_->models.config;
    const State& state = loaded_->state;
    samples.resize(std::size_t(config.chunkSamples()));
    const MLMultiArray chunkMel = loaded_->melExtractor.melSpectrogram(samples);
    const MLMultiArray mel = NemotronMelCache::prepend(state.mel, chunkMel, config);
    const auto output = encode(loaded_->models, state, mel);
    const auto encoded = output->multiArray("encoded");
    if (!encoded || encoded->shape().size() != 3)
        throw ASRError::processingFailed("Encoder failed to produce output");
    const std::int64_t frames = encoded->shape()[2];
    RnntDecoder::Result result = loaded_->decoder.decode(*encoded, 0, frames, state.decoder);

    // Nothing can fail from here on.
    const std::int64_t firstFrame = state.frameCount;
    const auto newCaches = EncoderCacheManager::extractCachesFromOutput(*output, "cache_channel_out",
                                                                        "cache_time_out", "cache_len_out");
    const EncoderCacheManager::Caches& oldCaches = state.encoderCaches;
    loaded_->state = State{.encoderCaches = {.channel = newCaches.channel.value_or(oldCaches.channel),
                                             .time = newCaches.time.value_or(oldCaches.time),
                                             .len = newCaches.len.value_or(oldCaches.len)},
                           .mel = NemotronMelCache::extract(chunkMel, config),
                           .decoder = std::move(result.state),
                           .frameCount = firstFrame + frames};
    {
        std::lock_guard lock(resultsMutex_);
        for (const RnntDecoder::Emission& emission : result.emissions) {
            const auto piece = loaded_->models.vocabulary.find(emission.token);
            const std::string token = piece == loaded_->models.vocabulary.end() ? "" : piece->second;
            const double start = double(firstFrame + emission.frame) * ASRConstants::secondsPerEncoderFrame;
            tokenTimings_.push_back({.token = token,
                                     .tokenId = emission.token,
                                     .startTime = start,
                                     .endTime = start + ASRConstants::secondsPerEncoderFrame,
                                     .confidence = 1}); // the network doesn't tell
            text_ += platform::text::replacing(token, "▁", " ");
        }
    }
    const bool hasTokens = !result.emissions.empty();
    if (hasTokens) setTranscript(text_);
    return [this, output, frames, firstFrame, hasTokens] {
        publishEncoderOutput(*output, {.endFrame = frames, .frameOffset = firstFrame});
        if (hasTokens) publishTranscript();
    };
}

/// Returns the text, and prepares for the next one.
std::string StreamingNemotronAsrManager::finalText() {
    const std::string text = getPartialTranscript();
    text_.clear();
    setTranscript("");
    std::lock_guard lock(resultsMutex_);
    finishedTokenTimings_ = std::exchange(tokenTimings_, {});
    return text;
}

StreamingNemotronAsrManager::TimedText StreamingNemotronAsrManager::finishWithTokenTimings() {
    const std::string text = finish();
    std::lock_guard lock(resultsMutex_);
    return {text, finishedTokenTimings_};
}

std::vector<TokenTiming> StreamingNemotronAsrManager::getTokenTimings() const {
    std::lock_guard lock(resultsMutex_);
    return tokenTimings_;
}

void StreamingNemotronAsrManager::unload() {
    loaded_.reset();
    logger().info("StreamingNemotronAsrManager resources cleaned up");
}

void StreamingNemotronAsrManager::resetStream() {
    if (loaded_) loaded_->state = initialState(loaded_->models.config, loaded_->decoder);
    text_.clear();
    std::lock_guard lock(resultsMutex_);
    tokenTimings_.clear();
    finishedTokenTimings_.clear();
}

} // namespace vantor
