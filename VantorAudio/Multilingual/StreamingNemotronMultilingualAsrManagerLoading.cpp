#include "VantorAudio/Multilingual/StreamingNemotronMultilingualAsrManager.h"

#include "Platform/System/Environment.h"
#include "Platform/System/Files.h"
#include "VantorAudio/ModelHub/ModelNames.h"
#include "VantorAudio/Recognition/ASRError.h"
#include "VantorAudio/Recognition/EncoderCacheManager.h"

#include <fmt/format.h>

#include <utility>

namespace vantor {

namespace files = platform::files;
namespace names = ModelNames::NemotronMultilingualStreaming;
using Manager = StreamingNemotronMultilingualAsrManager;
using platform::MLMultiArrayDataType;
using enum NemotronNetwork;

namespace {

struct OptionalNetwork {
    NemotronNetwork network;
    const char* computeUnitsVariable; ///< the environment variable that selects its compute units
    const char* message;              ///< logged once it is loaded; see NemotronNetwork for "B3+B1"
};
constexpr OptionalNetwork optionalNetworks[]{
    {decoder, "VANTORAUDIO_DECODER_CU", nullptr},
    {joint, "VANTORAUDIO_JOINT_CU", nullptr},
    {decoderJointArgmax, "VANTORAUDIO_DECODERJOINT_CU",
     "Loaded decoder_joint_argmax — using triple-fusion inner-loop path"},
    {decoderJointNoEncProj, nullptr, "Loaded decoder_joint_noencproj — using B3+B1 inner-loop path"},
    {decoderJoint, nullptr, "Loaded decoder_joint — using merged inner-loop path"},
    {jointNoEncProjBatched, NemotronNetworkFiles::batchedJointVariable,
     "Loaded joint_noencproj_batched — smart speculative-blank path available"},
};

/// Logs whether tokens are looked for in several frames at once (`decodeSpeculatively`), which messages call
/// "smart-spec". K is the number of frames.
void logFrameBatching(const AppLogger& logger, const NemotronNetworks& networks,
                      std::int64_t framesPerBatch) {
    if (const auto declared = NemotronNetworkFiles::framesPerBatch(networks))
        logger.info(fmt::format("Smart-spec K = {} (from joint_noencproj_batched encoder_proj input shape)",
                                *declared));
    const char* const variable = "VANTORAUDIO_ENABLE_SMART_SPECULATIVE";
    const auto setting = platform::environment::get(variable);
    if (isVariableFalse(variable))
        logger.info("Smart-spec: explicitly disabled via VANTORAUDIO_ENABLE_SMART_SPECULATIVE=" + *setting);
    else if (networks.contains(jointNoEncProjBatched))
        logger.info(fmt::format("Smart-spec: enabled (default-on; assets present; K={})", framesPerBatch));
    else
        logger.log(setting ? AppLogger::Level::warning : AppLogger::Level::info,
                   "Smart-spec: assets missing (joint_noencproj_batched.mlpackage); falling back to legacy "
                   "inner loop");
}

} // namespace

void Manager::loadModels(const platform::Path& folder) {
    const platform::RunningOperations::Scope scope(loading_);
    const platform::OperationGate::Turn loadingTurn(loadingGate_);
    SharedNemotronMultilingualModels models = open(folder);
    const platform::OperationGate::Turn turn(callGate_); // until now, other calls could use the old models
    switchTo(models, folder);
    logger_.info(
        fmt::format("Nemotron multilingual models loaded successfully ({}ms chunks).", config_.chunkMs));
}

void Manager::loadFromShared(const SharedNemotronMultilingualModels& shared) {
    if (!shared.tokenizer || !shared.networks.contains(encoder)) throw ASRError::notInitialized();
    shared.config.validate();
    const platform::RunningOperations::Scope scope(loading_);
    const platform::OperationGate::Turn loadingTurn(loadingGate_); // the last call's models win
    SharedNemotronMultilingualModels models = shared;
    const platform::OperationGate::Turn turn(callGate_);
    switchTo(models, std::nullopt);
    logger_.info(fmt::format("Nemotron multilingual manager initialized from shared models ({}ms chunks).",
                             config_.chunkMs));
}

/// Loads what is needed from the folder, and warms it up. The folder may have only an encoder. Then the
/// networks that find tokens in the encoder's output come from the models in use, if the sizes are the same.
SharedNemotronMultilingualModels Manager::open(const platform::Path& folder) const {
    logger_.info("Loading Nemotron multilingual CoreML models from " + folder.string() + "...");
    const platform::Path metadata = folder / names::metadata;
    if (!files::exists(metadata))
        throw ASRError::processingFailed("metadata.json not found at " + metadata.string() +
                                         ". The multilingual variant requires it for prompt_dictionary and "
                                         "lang_tag_token_ids.");
    const auto config = NemotronMultilingualStreamingConfig::fromFile(metadata);
    config.validate();
    logger_.info(fmt::format("Loaded multilingual config: {}ms chunks, vocab={}, {} prompts, default={}",
                             config.chunkMs, config.vocabSize, config.numPrompts, config.defaultPromptId));

    SharedNemotronMultilingualModels models{
        .networks = {}, .config = config, .tokenizer = {}, .mlConfiguration = {}};
    NemotronNetworks previousNetworks;
    std::int64_t framesPerBatch;
    bool hasVocabularyTerms;
    {
        std::lock_guard lock(mutex_);
        models.mlConfiguration = mlConfiguration_;
        framesPerBatch = framesPerBatch_;
        hasVocabularyTerms = !vocabularyTerms_.empty();
        // The previous networks can only be used with the new encoder if these sizes are the same.
        const auto sizes = [](const NemotronMultilingualStreamingConfig& c) {
            return std::tuple(c.vocabSize, c.blankIdx, c.encoderDim, c.decoderHidden, c.decoderLayers);
        };
        if (sizes(config) == sizes(config_)) previousNetworks = networks_;
    }

    const auto load = [&](NemotronNetwork network, const char* computeUnitsVariable) {
        const platform::Path file = NemotronNetworkFiles::locateModelBundle(folder, network, logger_);
        auto configuration = models.mlConfiguration;
        if (computeUnitsVariable)
            configuration =
                NemotronNetworkFiles::computeUnitOverride(computeUnitsVariable, configuration, logger_);
        models.networks.emplace(network, platform::MLModel(file, configuration));
    };
    load(encoder, "VANTORAUDIO_ENCODER_CU");
    if (NemotronNetworkFiles::encoderIsStateful(models.networks))
        logger_.info("Loaded stateful encoder (MLState cache) — using ANE-resident cache path");
    bool hasFused = false;
    for (const OptionalNetwork& next : optionalNetworks) {
        // Of the three fused networks, load only the first that is there, which is the fastest.
        const bool isFused = next.network == decoderJointArgmax || next.network == decoderJointNoEncProj ||
                             next.network == decoderJoint;
        if (isFused && hasFused) continue;
        if (!NemotronNetworkFiles::find(folder, next.network)) continue;
        load(next.network, next.computeUnitsVariable);
        if (next.message) logger_.info(next.message);
        hasFused |= isFused;
    }
    // Networks of two folders may differ in training. The previous ones are only added if there would be no
    // text otherwise.
    if (!NemotronNetworkFiles::canFindTokens(models.networks)) models.networks.merge(previousNetworks);
    NemotronNetworkFiles::requireCompatible(models.networks, config);
    // Only networks that return scores ("logits") can favour the user's terms.
    if (hasVocabularyTerms) loadLogitsStepDecoderForVocabulary(models, folder);
    framesPerBatch = NemotronNetworkFiles::framesPerBatch(models.networks).value_or(framesPerBatch);
    logFrameBatching(logger_, models.networks, framesPerBatch);

    models.tokenizer = std::make_shared<const NemotronMultilingualTokenizer>(folder / names::tokenizer,
                                                                             config.langTagTokenIds);
    warmUp(models, framesPerBatch);
    return models;
}

/// Switches to another complete set of networks, or throws and changes nothing. The text and its times
/// continue, unless the vocabulary is another one. Afterwards, `models` contains the previous networks.
void Manager::switchTo(SharedNemotronMultilingualModels& models,
                       const std::optional<platform::Path>& folder) {
    std::map<NemotronNetwork, platform::MLPredictionOptions> options;
    for (const auto& [network, model] : models.networks)
        if (auto modelOptions = NemotronNetworkFiles::makePredictionOptions(model))
            options.emplace(network, *std::move(modelOptions));
    NetworkState state = initialNetworkState(models.config, models.networks);
    const int melFeatures = int(models.config.melFeatures);
    NemotronMelExtractor melExtractor(melFeatures), prefetchMelExtractor(melFeatures);
    const bool hasSameVocabulary =
        tokenizer_ && tokenizer_->base().vocabulary() == models.tokenizer->base().vocabulary();

    undoFailedChunk();
    predictionOptions_ = std::move(options);
    melExtractor_.emplace(std::move(melExtractor));
    prefetchMelExtractor_.emplace(std::move(prefetchMelExtractor));
    modelDirectory_ = folder;
    currentPromptId_ = std::int32_t(models.config.defaultPromptId);
    {
        std::lock_guard lock(mutex_);
        config_ = models.config;
        networks_.swap(models.networks);
        framesPerBatch_ = NemotronNetworkFiles::framesPerBatch(networks_).value_or(framesPerBatch_);
        mlConfiguration_ = models.mlConfiguration;
        tokenizer_ = models.tokenizer;
        if (!hasSameVocabulary) {
            accumulatedTokenIds_.clear();
            accumulatedTokenTimings_.clear();
        }
    }
    rebuildVocabularyBias();
    resetStates(std::move(state));
}

Manager::NetworkState Manager::initialNetworkState(const NemotronMultilingualStreamingConfig& config,
                                                   const NemotronNetworks& networks) {
    const auto caches = EncoderCacheManager::createInitialCaches(
        {.channelShape = config.cacheChannelShape, .timeShape = config.cacheTimeShape, .lenShape = {1}});
    caches.len.fill(1); // the start value that these encoders expect
    const Array::Shape shape{config.decoderLayers, 1, config.decoderHidden};
    NetworkState state{.encoderCaches = {caches.channel, caches.time, caches.len},
                       .encoderState = {},
                       .decoderState = {.lastToken = int(config.blankIdx),
                                        .hidden = Array(shape, MLMultiArrayDataType::float32),
                                        .cell = Array(shape, MLMultiArrayDataType::float32)}};
    if (NemotronNetworkFiles::encoderIsStateful(networks))
        state.encoderState = networks.at(encoder).makeState();
    return state;
}

void Manager::resetStates(NetworkState state) {
    lastDeliveredPartialText_.reset();
    stream_.networkState = std::move(state);
    speechTracker_ = {.nextFrame = stream_.frameBase};
    detectedBlankSpanCount_ = blankRescueCount_ = 0;
}

/// Runs most of the networks once, so that the first chunk doesn't have to wait for one-time work.
void Manager::warmUp(const SharedNemotronMultilingualModels& models, std::int64_t framesPerBatch) const {
    const NemotronMultilingualStreamingConfig& config = models.config;
    const NemotronNetworks& networks = models.networks;
    const NetworkState state = initialNetworkState(config, networks);
    const auto zeros = [](Array::Shape shape) {
        return Array(std::move(shape), MLMultiArrayDataType::float32);
    };
    const auto runIfPresent = [&](NemotronNetwork network, Features input) {
        const auto found = networks.find(network);
        if (found == networks.end()) return;
        try {
            found->second.prediction(platform::MLDictionaryFeatureProvider(std::move(input)));
        } catch (const platform::Error&) { // the first chunk will report it
        }
    };
    runIfPresent(encoder, {{"mel", zeros({1, config.melFeatures, config.totalMelFrames})},
                           {"mel_length", Array::ofInts({1}, {std::int32_t(config.totalMelFrames)})},
                           {"cache_channel", state.encoderCaches.channel},
                           {"cache_time", state.encoderCaches.time},
                           {"cache_len", state.encoderCaches.length},
                           {"prompt_id", Array::ofInts({1}, {std::int32_t(config.defaultPromptId)})}});
    const Features token{{"token", Array::ofInts({1, 1}, {state.decoderState.lastToken})},
                         {"token_length", Array::ofInts({1}, {1})},
                         {"h_in", state.decoderState.hidden},
                         {"c_in", state.decoderState.cell}};
    const Array frame = zeros({1, config.encoderDim, 1});
    Features tokenAndFrame = token;
    tokenAndFrame.emplace("encoder", frame);
    constexpr std::int64_t width = NemotronNetworkFiles::projectionWidth;
    const Array prediction = zeros({1, width, 1}); // the usual shape of what `decoder` returns
    if (networks.contains(decoderJointArgmax)) {
        runIfPresent(decoderJointArgmax, tokenAndFrame);
    } else if (networks.contains(decoderJoint)) {
        runIfPresent(decoderJoint, tokenAndFrame);
    } else if (networks.contains(decoder) && networks.contains(joint)) {
        runIfPresent(decoder, token);
        runIfPresent(joint, {{"encoder", frame}, {"decoder", prediction}});
    }
    runIfPresent(jointNoEncProjBatched,
                 {{"encoder_proj", zeros({1, framesPerBatch, width})}, {"decoder", prediction}});
    logger_.info("Model warm-up complete");
}

} // namespace vantor
