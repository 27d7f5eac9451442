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

/// A network of the set, the variable that chooses where it runs, and what the log says of it.
struct Loading {
    NemotronNetwork network;
    const char* variable;
    const char* message;
};
constexpr Loading optionalNetworks[]{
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
    const auto wish = platform::environment::get(variable);
    if (NemotronNetworkFiles::isDeclined(variable))
        logger.info("Smart-spec: explicitly disabled via VANTORAUDIO_ENABLE_SMART_SPECULATIVE=" + *wish);
    else if (hasBatchedJoint)
        logger.info(fmt::format("Smart-spec: enabled (default-on; assets present; K={})", batchLength));
    else
        logger.log(wish ? AppLogger::Level::warning : AppLogger::Level::info,
                   "Smart-spec: assets missing (joint_noencproj_batched.mlpackage); falling back to legacy "
                   "inner loop");
}

} // namespace

/// What belonged to the networks before goes: state, tokens, and networks that can't work with the new ones.
void Manager::beginLoading(const NemotronMultilingualStreamingConfig& config) {
    const auto sizes = [](const NemotronMultilingualStreamingConfig& of) {
        return std::tuple(of.vocabSize, of.blankIdx, of.encoderDim, of.decoderHidden, of.decoderLayers);
    };
    if (sizes(config) != sizes(config_)) {
        networks_.clear();
        jointNoEncProjBatchedK_ = 8;
    }
    returnToCheckpoint();
    stream_.networks.reset();
    stream_.frameBase = 0;
    rescue_ = {};
    currentPromptId_ = std::int32_t(config.defaultPromptId);
    melExtractor_.emplace(int(config.melFeatures));
    prefetchMelExtractor_.emplace(int(config.melFeatures));
    std::lock_guard lock(mutex_);
    config_ = config;
    tokenizer_.reset(); // nothing works until the new one is there
    accumulatedTokenIds_.clear();
    accumulatedTokenTimings_.clear();
}

void Manager::loadModels(const platform::Path& folder) {
    const OperationGate::Turn turn(gate_);
    logger_.info("Loading Nemotron multilingual CoreML models from " + folder.string() + "...");
    const platform::Path metadata = folder / names::metadata;
    if (!files::exists(metadata))
        throw ASRError::processingFailed("metadata.json not found at " + metadata.string() +
                                         ". The multilingual variant requires it for prompt_dictionary and "
                                         "lang_tag_token_ids.");
    const auto config = NemotronMultilingualStreamingConfig::fromFile(metadata);
    config.requireUsable();
    beginLoading(config);
    modelDirectory_ = folder;
    logger_.info(fmt::format("Loaded multilingual config: {}ms chunks, vocab={}, {} prompts, default={}",
                             config.chunkMs, config.vocabSize, config.numPrompts, config.defaultPromptId));

    const auto load = [&](NemotronNetwork network, const char* variable) {
        const platform::Path file = NemotronNetworkFiles::locateModelBundle(folder, network, logger_);
        networks_.insert_or_assign(
            network, platform::MLModel(file, variable ? NemotronNetworkFiles::computeUnitOverride(
                                                            variable, mlConfiguration_, logger_)
                                                      : mlConfiguration_));
    };
    load(encoder, "VANTORAUDIO_ENCODER_CU");
    if (NemotronNetworkFiles::encoderIsStateful(networks_))
        logger_.info("Loaded stateful encoder (MLState cache) — using ANE-resident cache path");
    for (const Loading& next : optionalNetworks) {
        // One fused network is enough: the quickest.
        const bool hasBetter = (next.network == decoderJointNoEncProj || next.network == decoderJoint) &&
                               (networks_.contains(decoderJointArgmax) ||
                                (next.network == decoderJoint && networks_.contains(decoderJointNoEncProj)));
        if (hasBetter || !NemotronNetworkFiles::find(folder, next.network)) continue;
        load(next.network, next.variable);
        if (next.message) logger_.info(next.message);
    }
    if (const auto length = NemotronNetworkFiles::batchLength(networks_)) {
        jointNoEncProjBatchedK_ = *length;
        logger_.info(fmt::format("Smart-spec K = {} (from joint_noencproj_batched encoder_proj input shape)",
                                 *length));
    }
    logSpeculation(logger_, networks_.contains(jointNoEncProjBatched), jointNoEncProjBatchedK_);

    setTokenizer(std::make_shared<const NemotronMultilingualTokenizer>(folder / names::tokenizer,
                                                                       config.langTagTokenIds));
    prepareNetworks();
    warmupModels();
    logger_.info(
        fmt::format("Nemotron multilingual models loaded successfully ({}ms chunks).", config.chunkMs));
}

void Manager::loadFromShared(const SharedNemotronMultilingualModels& models) {
    const OperationGate::Turn turn(gate_);
    models.config.requireUsable();
    beginLoading(models.config);
    modelDirectory_.reset();
    networks_ = models.networks;
    {
        std::lock_guard lock(mutex_);
        mlConfiguration_ = models.mlConfiguration;
    }
    jointNoEncProjBatchedK_ = NemotronNetworkFiles::batchLength(networks_).value_or(jointNoEncProjBatchedK_);
    setTokenizer(models.tokenizer);
    prepareNetworks();
    logger_.info(fmt::format("Nemotron multilingual manager initialized from shared models ({}ms chunks).",
                             models.config.chunkMs));
}

void Manager::setTokenizer(std::shared_ptr<const NemotronMultilingualTokenizer> tokenizer) {
    {
        std::lock_guard lock(mutex_);
        tokenizer_ = std::move(tokenizer);
    }
    rebuildVocabularyBias();
}

void Manager::prepareNetworks() {
    predictionOptions_.clear();
    for (const auto& [network, model] : networks_)
        if (auto options = NemotronNetworkFiles::makePredictionOptions(model))
            predictionOptions_.emplace(network, *std::move(options));
    resetStates();
}

Manager::NetworkState Manager::initialNetworkState() const {
    const auto caches = EncoderCacheManager::createInitialCaches(
        {.channelShape = config_.cacheChannelShape, .timeShape = config_.cacheTimeShape, .lenShape = {1}});
    caches.len.set(0, 1);
    const Array::Shape shape{config_.decoderLayers, 1, config_.decoderHidden};
    NetworkState state{.encoder = {caches.channel, caches.time, caches.len},
                       .encoderState = {},
                       .decoder = {int(config_.blankIdx), Array(shape, MLMultiArrayDataType::float32),
                                   Array(shape, MLMultiArrayDataType::float32)}};
    if (NemotronNetworkFiles::encoderIsStateful(networks_))
        state.encoderState = networks_.at(encoder).makeState();
    return state;
}

void Manager::resetStates() {
    lastDeliveredPartialText_.reset();
    stream_.networks = initialNetworkState();
    rescue_ = {};
    detectedBlankSpanCount_ = blankRescueCount_ = 0;
}

/// What a network does only the first time is done before the first chunk waits for it.
void Manager::warmupModels() {
    const NetworkState& state = *stream_.networks;
    const auto zeros = [](Array::Shape shape) {
        return Array(std::move(shape), MLMultiArrayDataType::float32);
    };
    const auto run = [&](NemotronNetwork network, const auto& input, bool freshOutputs = true) {
        try {
            if (networks_.contains(network)) predict(network, input(), freshOutputs);
        } catch (const platform::Error&) { // the first chunk will tell
        }
    };
    run(encoder, [&] {
        return Features{{"mel", zeros({1, config_.melFeatures, config_.totalMelFrames})},
                        {"mel_length", Array::ofInts({1}, {std::int32_t(config_.totalMelFrames)})},
                        {"cache_channel", state.encoder.channel},
                        {"cache_time", state.encoder.time},
                        {"cache_len", state.encoder.length},
                        {"prompt_id", Array::ofInts({1}, {currentPromptId_})}};
    });
    constexpr std::int64_t width = 640;
    const auto frame = [&] { return zeros({1, config_.encoderDim, 1}); };
    const auto fusedInput = [&] {
        Features input = tokenInput(state.decoder, false);
        input.emplace("encoder", frame());
        return input;
    };
    if (networks_.contains(decoderJointArgmax)) {
        run(decoderJointArgmax, fusedInput);
    } else if (networks_.contains(decoderJoint)) {
        run(decoderJoint, fusedInput);
    } else if (networks_.contains(decoder) && networks_.contains(joint)) {
        run(decoder, [&] { return tokenInput(state.decoder, false); });
        run(joint, [&] { return Features{{"encoder", frame()}, {"decoder", zeros({1, width, 1})}}; });
    }
    run(
        jointNoEncProjBatched,
        [&] {
            return Features{{"encoder_proj", zeros({1, jointNoEncProjBatchedK_, width})},
                            {"decoder", zeros({1, width, 1})}};
        },
        false);
    logger_.info("Model warm-up complete");
}

} // namespace vantor
