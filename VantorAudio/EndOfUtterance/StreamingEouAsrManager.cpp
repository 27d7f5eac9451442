#include "VantorAudio/EndOfUtterance/StreamingEouAsrManager.h"

#include "Platform/Json/Json.h"
#include "Platform/System/Environment.h"
#include "Platform/System/Files.h"
#include "Platform/Text/WhiteSpace.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/ModelHub/ModelHub.h"
#include "VantorAudio/ModelHub/ModelNames.h"
#include "VantorAudio/Recognition/ASRConstants.h"
#include "VantorAudio/Recognition/ASRError.h"
#include "VantorAudio/Recognition/EncoderCacheManager.h"
#include "VantorAudio/Recognition/ModelInputs.h"

#include <fmt/format.h>

#include <utility>

namespace vantor {

namespace names = ModelNames::ParakeetEOU;
using platform::MLMultiArray;
using platform::MLMultiArrayDataType;
using platform::Path;

namespace {

const AppLogger& logger() {
    static const AppLogger instance("StreamingEOU");
    return instance;
}

constexpr RnntDecoder::Settings decoderSettings{
    .blankId = 1026, .maxSymbolsPerFrame = 2, .endOfUtteranceId = 1024, .layers = 1};
constexpr std::int64_t melBands = 128; ///< values per mel frame
// The shapes of the arrays in which the encoder keeps its state.
const MLMultiArray::Shape channelCache{17, 1, 70, 512}, timeCache{17, 1, 512, 8};

} // namespace

StreamingEouModels StreamingEouModels::load(const Path& folder,
                                            const platform::MLModelConfiguration& configuration,
                                            StreamingChunkSize chunkSize) {
    logger().info("Loading CoreML models from " + folder.string() + "...");
    const auto model = [&](const char* name) { return platform::MLModel(folder / name, configuration); };
    StreamingEouModels models{
        model(names::encoderFile), {model(names::decoderFile), model(names::jointFile)}, {}};
    models.vocabulary = Tokenizer(folder / names::vocab).vocabulary();
    const char* const fused = "decoder_joint_decision_fused.mlmodelc";
    const bool wantsFused = platform::environment::get("VANTOR_EOU_FUSED") == "1";
    if (wantsFused && platform::files::exists(folder / fused)) {
        models.decoder.fused = model(fused);
        logger().info("VANTOR_EOU_FUSED=1: using fused decoder+joint_decision (1 dispatch per RNNT step)");
    } else if (wantsFused) {
        logger().warning(
            fmt::format("VANTOR_EOU_FUSED=1 set but {} not found in {}; using reference decoder+joint path",
                        fused, folder.string()));
    }

    const StreamingChunkGeometry shape = geometry(chunkSize);
    for (const auto& [input, size] :
         {std::pair("audio_signal", MLMultiArray::Shape{1, melBands, shape.melFrames}),
          {"pre_cache", {1, melBands, shape.preCacheSize}},
          {"cache_last_channel", channelCache},
          {"cache_last_time", timeCache}})
        requireInput(models.encoder, names::encoderFile, input, size);
    RnntDecoder::requireCompatible(models.decoder, decoderSettings,
                                   {names::decoderFile, names::jointFile, fused}, models.encoder,
                                   "encoded_output");
    return models;
}

StreamingEouAsrManager::StreamingEouAsrManager(const Settings& settings)
    : chunkSize_(settings.chunkSize),
      debugFeatures_(settings.debugFeatures),
      eouDebounceMs_(settings.eouDebounceMs),
      configuration_(settings.configuration) {
    logger().info(fmt::format("Initialized with chunk size: {}ms, EOU debounce: {}ms", geometry_.durationMs,
                              settings.eouDebounceMs));
}

std::string StreamingEouAsrManager::displayName() const {
    return fmt::format("Parakeet EOU 120M ({}ms)", geometry_.durationMs);
}

void StreamingEouAsrManager::loadModels(const std::optional<Path>& directory,
                                        const std::optional<platform::MLModelConfiguration>& configuration,
                                        const ProgressHandler& progressHandler) {
    const Path standard = MLModelConfigurationUtils::defaultModelsDirectory() / "parakeet-eou-streaming";
    replaceModels([&] {
        if (configuration) configuration_ = *configuration;
        return ModelHub::loadWithRecovery(
            {.repo = geometry_.repo,
             .directory = directory.value_or(standard),
             .progressHandler = progressHandler},
            names::requiredModels(),
            [&](const Path& folder) { return StreamingEouModels::load(folder, configuration_, chunkSize_); });
    });
}

void StreamingEouAsrManager::loadModelsFrom(const Path& folder) {
    replaceModels([&] { return StreamingEouModels::load(folder, configuration_, chunkSize_); });
}

void StreamingEouAsrManager::loadModels(StreamingEouModels models) {
    replaceModels([&] { return std::move(models); });
}

void StreamingEouAsrManager::replaceModels(const std::function<StreamingEouModels()>& load) {
    const auto prepare = [&] {
        StreamingEouModels models = load();
        const RnntDecoder decoder(std::move(models.decoder), decoderSettings);
        return std::make_unique<Loaded>(Loaded{std::move(models.encoder), decoder,
                                               std::move(models.vocabulary), initialEncoderState(),
                                               decoder.initialState()});
    };
    loadAndReplace(loaded_, prepare, [&](Loaded&) { audio_.clear(); });
    logger().info("Models loaded successfully.");
}

StreamingEouAsrManager::EncoderState StreamingEouAsrManager::initialEncoderState() const {
    auto caches = EncoderCacheManager::createInitialCaches(
        {.channelShape = channelCache, .timeShape = timeCache, .lenShape = {1}});
    return {EncoderCacheManager::createZeroArray({1, melBands, geometry_.preCacheSize},
                                                 MLMultiArrayDataType::float32),
            std::move(caches.channel), std::move(caches.time), std::move(caches.len)};
}

std::optional<LiveRecognizer::Window> StreamingEouAsrManager::nextWindow(std::int64_t end, bool isFinal) {
    return nextFixedLengthWindow(geometry_.chunkSamples, geometry_.shiftSamples, end, isFinal);
}

LiveRecognizer::Notification StreamingEouAsrManager::decode(const Window&, std::vector<float> samples) {
    if (!loaded_) throw ASRError::notInitialized();
    samples.resize(std::size_t(geometry_.chunkSamples));
    const AudioMelSpectrogram::Flat mel = melProcessor_.computeFlat(samples);
    const EncoderState& state = loaded_->encoderState;
    const auto output = loaded_->encoder.prediction(platform::MLDictionaryFeatureProvider(
        {{"audio_signal", MLMultiArray::ofFloats({1, melBands, mel.numFrames}, mel.mel)},
         {"audio_length", MLMultiArray::ofInts({1}, {std::int32_t(mel.melLength)})},
         {"pre_cache", state.pre},
         {"cache_last_channel", state.channel},
         {"cache_last_time", state.time},
         {"cache_last_channel_len", state.length}}));
    const auto encoded = output->multiArray("encoded_output");
    if (!encoded) throw ASRError::processingFailed("Missing encoder output");
    RnntDecoder::Result result =
        loaded_->decoder.decode(*encoded, 0, geometry_.validOutputLen, loaded_->decoderState);

    // Nothing can fail from here on.
    const auto next = [&](const char* name, const MLMultiArray& before) {
        return output->multiArray(name).value_or(before);
    };
    loaded_->encoderState = EncoderState{
        next("new_pre_cache", state.pre), next("new_cache_last_channel", state.channel),
        next("new_cache_last_time", state.time), next("new_cache_last_channel_len", state.length)};
    loaded_->decoderState = std::move(result.state);

    const bool hasTokens = !result.emissions.empty();
    const std::int64_t firstFrame = processedChunks_ * geometry_.validOutputLen;
    std::vector<std::int64_t> frames;
    bool hasUtteranceEnded;
    {
        std::lock_guard lock(resultsMutex_);
        for (const RnntDecoder::Emission& emission : result.emissions) {
            const auto piece = loaded_->vocabulary.find(emission.token);
            const bool isKnown = piece != loaded_->vocabulary.end();
            if (isKnown) text_ += platform::text::replacing(piece->second, "▁", " ");
            results_.rawTokenStrings.push_back(isKnown ? piece->second
                                                       : fmt::format("<id:{}>", emission.token));
            frames.push_back(emission.frame);
        }
        const std::vector<int> times =
            computeTokenTimestampsMs(firstFrame, frames, geometry_.frameDurationMs());
        results_.tokenTimestampsMs.insert(results_.tokenTimestampsMs.end(), times.begin(), times.end());
        if (debugFeatures_)
            debugFeatureBuffer_.insert(debugFeatureBuffer_.end(), mel.mel.begin(), mel.mel.end());
        hasUtteranceEnded = updateEndOfUtterance(hasTokens, result.endOfUtterance);
    }
    ++processedChunks_;
    if (hasTokens) setTranscript(text_);
    return [this, hasTokens, hasUtteranceEnded] {
        if (hasTokens) publishTranscript();
        if (!hasUtteranceEnded) return;
        const auto callback = [&] {
            std::lock_guard lock(resultsMutex_);
            return eouCallback_;
        }();
        if (callback) callback(getPartialTranscript());
    };
}

bool StreamingEouAsrManager::updateEndOfUtterance(bool hasTokens, bool isEndReported) {
    if (hasTokens) {
        eouFirstReportedAt_.reset();
        return false;
    }
    // The end is confirmed if there are no new tokens for a while after the decoder has reported it.
    if (!eouFirstReportedAt_ && !isEndReported) return false;
    const std::int64_t now = (processedChunks_ + 1) * geometry_.shiftSamples;
    if (!eouFirstReportedAt_) eouFirstReportedAt_ = now;
    constexpr int perMillisecond = ASRConstants::sampleRate / 1000;
    if (isEouConfirmed_ || (now - *eouFirstReportedAt_) / perMillisecond < eouDebounceMs_) return false;
    isEouConfirmed_ = true;
    results_.eouTimestampsMs.push_back(int(now / perMillisecond));
    logger().info(
        fmt::format("EOU confirmed at chunk {} ({}ms)", processedChunks_, results_.eouTimestampsMs.back()));
    return true;
}

/// Returns all text so far, and begins again without text.
std::string StreamingEouAsrManager::finalText() {
    const std::string text = getPartialTranscript(); // no longer partial, because all sound was decoded
    text_.clear();
    setTranscript("");
    std::lock_guard lock(resultsMutex_);
    results_ = {};
    return text;
}

void StreamingEouAsrManager::resetStream() {
    if (loaded_) {
        loaded_->encoderState = initialEncoderState();
        loaded_->decoderState = loaded_->decoder.initialState();
    }
    text_.clear();
    processedChunks_ = 0;
    eouFirstReportedAt_.reset();
    std::lock_guard lock(resultsMutex_);
    results_ = {};
    isEouConfirmed_ = false;
    debugFeatureBuffer_.clear();
}

void StreamingEouAsrManager::unload() {
    loaded_.reset();
    logger().info("StreamingEouAsrManager resources cleaned up");
}

void StreamingEouAsrManager::injectSilence(double seconds) {
    constexpr double maxSeconds = 3600; // more must be a mistake, and would need too much memory
    if (seconds > 0 && seconds <= maxSeconds)
        audio_.appendSilence(std::int64_t(seconds * ASRConstants::sampleRate));
}

void StreamingEouAsrManager::setEouCallback(std::function<void(const std::string&)> callback) {
    std::lock_guard lock(resultsMutex_);
    eouCallback_ = std::move(callback);
}

bool StreamingEouAsrManager::eouDetected() const {
    std::lock_guard lock(resultsMutex_);
    return isEouConfirmed_;
}

std::vector<int> StreamingEouAsrManager::computeTokenTimestampsMs(std::int64_t baseFrame,
                                                                  std::span<const std::int64_t> tokenFrames,
                                                                  int frameDurationMs) {
    std::vector<int> times;
    for (const std::int64_t frame : tokenFrames) times.push_back(int((baseFrame + frame) * frameDurationMs));
    return times;
}

std::vector<int> StreamingEouAsrManager::getTokenTimestampsMs() const {
    std::lock_guard lock(resultsMutex_);
    return results_.tokenTimestampsMs;
}

std::vector<std::string> StreamingEouAsrManager::getRawTokenStrings() const {
    std::lock_guard lock(resultsMutex_);
    return results_.rawTokenStrings;
}

std::vector<int> StreamingEouAsrManager::getEouTimestampsMs() const {
    std::lock_guard lock(resultsMutex_);
    return results_.eouTimestampsMs;
}

void StreamingEouAsrManager::saveDebugFeatures(const Path& file) const {
    const std::vector<float> features = [&] {
        std::lock_guard lock(resultsMutex_);
        return debugFeatureBuffer_;
    }();
    platform::files::write(file,
                           platform::Json::object({{"mel_features", features}, {"count", features.size()}})
                               .write({.pretty = true}));
    logger().info(fmt::format("Dumped {} features to {}", features.size(), file.string()));
}

} // namespace vantor
