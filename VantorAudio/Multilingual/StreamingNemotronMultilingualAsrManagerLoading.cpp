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

/// A network, the environment variable that selects its compute units, and the message to log.
struct OptionalNetwork {
    NemotronNetwork network;
    const char* variable;
    const char* message;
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

void logSpeculation(const AppLogger& logger, bool hasBatchedJoint, std::int64_t batchLength) {
    const char* const variable = "VANTORAUDIO_ENABLE_SMART_SPECULATIVE";
    const auto setting = platform::environment::get(variable);
    if (NemotronNetworkFiles::isSetToFalse(variable))
        logger.info("Smart-spec: explicitly disabled via VANTORAUDIO_ENABLE_SMART_SPECULATIVE=" + *setting);
    else if (hasBatchedJoint)
        logger.info(fmt::format("Smart-spec: enabled (default-on; assets present; K={})", batchLength));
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
    const platform::OperationGate::Turn turn(gate_);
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
    const platform::OperationGate::Turn turn(gate_);
    switchTo(models, std::nullopt);
    logger_.info(fmt::format("Nemotron multilingual manager initialized from shared models ({}ms chunks).",
                             config_.chunkMs));
}

/// Loads what is needed from the folder, and warms it up. If none of its networks finds tokens, adds the
/// previous ones.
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
    NemotronNetworks before;
    std::int64_t batchLength;
    bool wantsScores;
    {
        std::lock_guard lock(mutex_);
        models.mlConfiguration = mlConfiguration_;
        batchLength = jointNoEncProjBatchedK_;
        wantsScores = !vocabularyTerms_.empty();
        // The previous networks can only be used with the new encoder if these sizes are the same.
        const auto sizes = [](const NemotronMultilingualStreamingConfig& of) {
            return std::tuple(of.vocabSize, of.blankIdx, of.encoderDim, of.decoderHidden, of.decoderLayers);
        };
        if (sizes(config) == sizes(config_)) before = networks_;
    }

    const auto load = [&](NemotronNetwork network, const char* variable) {
        const platform::Path file = NemotronNetworkFiles::locateModelBundle(folder, network, logger_);
        models.networks.emplace(
            network, platform::MLModel(file, variable ? NemotronNetworkFiles::computeUnitOverride(
                                                            variable, models.mlConfiguration, logger_)
                                                      : models.mlConfiguration));
    };
    load(encoder, "VANTORAUDIO_ENCODER_CU");
    if (NemotronNetworkFiles::encoderIsStateful(models.networks))
        logger_.info("Loaded stateful encoder (MLState cache) — using ANE-resident cache path");
    for (const OptionalNetwork& next : optionalNetworks) {
        // One fused network is enough. They are tried in order of speed, the fastest first.
        const auto has = [&](NemotronNetwork network) { return models.networks.contains(network); };
        if ((next.network == decoderJointNoEncProj || next.network == decoderJoint) &&
            (has(decoderJointArgmax) || has(decoderJointNoEncProj)))
            continue;
        if (!NemotronNetworkFiles::find(folder, next.network)) continue;
        load(next.network, next.variable);
        if (next.message) logger_.info(next.message);
    }
    // Networks of two folders may differ in training. The previous ones are only added if there would be no
    // text otherwise.
    if (!NemotronNetworkFiles::hasDecodePath(models.networks)) models.networks.merge(before);
    NemotronNetworkFiles::requireCompatible(models.networks, config);
    if (wantsScores) loadLogitsStepDecoderForVocabulary(models, folder);
    if (const auto length = NemotronNetworkFiles::batchLength(models.networks)) {
        batchLength = *length;
        logger_.info(fmt::format("Smart-spec K = {} (from joint_noencproj_batched encoder_proj input shape)",
                                 *length));
    }
    logSpeculation(logger_, models.networks.contains(jointNoEncProjBatched), batchLength);

    models.tokenizer = std::make_shared<const NemotronMultilingualTokenizer>(folder / names::tokenizer,
                                                                             config.langTagTokenIds);
    warmUp(models, batchLength);
    return models;
}

/// Switches to another complete set of networks, or throws and changes nothing. The text and its times
/// continue, unless the vocabulary is another one. Afterwards, `models` contains the previous networks.
void Manager::switchTo(SharedNemotronMultilingualModels& models,
                       const std::optional<platform::Path>& folder) {
    std::map<NemotronNetwork, platform::MLPredictionOptions> options;
    for (const auto& [network, model] : models.networks)
        if (auto own = NemotronNetworkFiles::makePredictionOptions(model))
            options.emplace(network, *std::move(own));
    NetworkState state = initialNetworkState(models.config, models.networks);
    NemotronMelExtractor now(int(models.config.melFeatures)), ahead(int(models.config.melFeatures));
    const bool hasSameVocabulary =
        tokenizer_ && tokenizer_->base().vocabulary() == models.tokenizer->base().vocabulary();

    restoreCheckpoint();
    predictionOptions_ = std::move(options);
    melExtractor_.emplace(std::move(now));
    prefetchMelExtractor_.emplace(std::move(ahead));
    modelDirectory_ = folder;
    currentPromptId_ = std::int32_t(models.config.defaultPromptId);
    {
        std::lock_guard lock(mutex_);
        config_ = models.config;
        networks_.swap(models.networks);
        jointNoEncProjBatchedK_ =
            NemotronNetworkFiles::batchLength(networks_).value_or(jointNoEncProjBatchedK_);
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
    caches.len.set(0, 1);
    const Array::Shape shape{config.decoderLayers, 1, config.decoderHidden};
    NetworkState state{.encoder = {caches.channel, caches.time, caches.len},
                       .encoderState = {},
                       .decoder = {int(config.blankIdx), Array(shape, MLMultiArrayDataType::float32),
                                   Array(shape, MLMultiArrayDataType::float32)}};
    if (NemotronNetworkFiles::encoderIsStateful(networks))
        state.encoderState = networks.at(encoder).makeState();
    return state;
}

void Manager::resetStates(NetworkState state) {
    lastDeliveredPartialText_.reset();
    stream_.networks = std::move(state);
    rescue_ = {.frameCursor = stream_.frameBase};
    detectedBlankSpanCount_ = blankRescueCount_ = 0;
}

/// Runs most of the networks once, so that the first chunk doesn't have to wait for one-time work.
void Manager::warmUp(const SharedNemotronMultilingualModels& models, std::int64_t batchLength) const {
    const NemotronMultilingualStreamingConfig& config = models.config;
    const NemotronNetworks& networks = models.networks;
    const NetworkState state = initialNetworkState(config, networks);
    const auto zeros = [](Array::Shape shape) {
        return Array(std::move(shape), MLMultiArrayDataType::float32);
    };
    const auto run = [&](NemotronNetwork network, Features input) {
        const auto found = networks.find(network);
        if (found == networks.end()) return;
        try {
            found->second.prediction(platform::MLDictionaryFeatureProvider(std::move(input)));
        } catch (const platform::Error&) { // the first chunk will report it
        }
    };
    run(encoder, {{"mel", zeros({1, config.melFeatures, config.totalMelFrames})},
                  {"mel_length", Array::ofInts({1}, {std::int32_t(config.totalMelFrames)})},
                  {"cache_channel", state.encoder.channel},
                  {"cache_time", state.encoder.time},
                  {"cache_len", state.encoder.length},
                  {"prompt_id", Array::ofInts({1}, {std::int32_t(config.defaultPromptId)})}});
    const Features token{{"token", Array::ofInts({1, 1}, {state.decoder.lastToken})},
                         {"token_length", Array::ofInts({1}, {1})},
                         {"h_in", state.decoder.hidden},
                         {"c_in", state.decoder.cell}};
    Features tokenAndFrame = token;
    tokenAndFrame.emplace("encoder", zeros({1, config.encoderDim, 1}));
    constexpr std::int64_t width = 640;
    if (networks.contains(decoderJointArgmax)) {
        run(decoderJointArgmax, tokenAndFrame);
    } else if (networks.contains(decoderJoint)) {
        run(decoderJoint, tokenAndFrame);
    } else if (networks.contains(decoder) && networks.contains(joint)) {
        run(decoder, token);
        run(joint, {{"encoder", zeros({1, config.encoderDim, 1})}, {"decoder", zeros({1, width, 1})}});
    }
    run(jointNoEncProjBatched,
        {{"encoder_proj", zeros({1, batchLength, width})}, {"decoder", zeros({1, width, 1})}});
    logger_.info("Model warm-up complete");
}

} // namespace vantor
