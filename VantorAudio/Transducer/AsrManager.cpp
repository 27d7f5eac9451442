#include "VantorAudio/Transducer/AsrManager.h"

#include "Platform/Audio/AVAudioFile.h"
#include "Platform/Audio/SampleConverter.h"
#include "Platform/System/Date.h"
#include "Platform/System/Files.h"
#include "Platform/Text/WhiteSpace.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/Foundation/AudioConverter.h"
#include "VantorAudio/Foundation/AudioSampleSource.h"
#include "VantorAudio/Foundation/MLArrayCache.h"
#include "VantorAudio/Recognition/ASRError.h"
#include "VantorAudio/Transducer/ChunkProcessor.h"

#include <cmath>
#include <utility>

namespace vantor {

using platform::clocks::steadySeconds;

namespace {

const AppLogger& logger() {
    static const AppLogger instance("ASR");
    return instance;
}

/// Whether the file's header promises at most `maxSamples` samples, converted to `sampleRate`. False if the
/// header gives no length. Also false for a pipe, which can be read only once.
bool isDeclaredShort(const platform::Path& file, int sampleRate, int maxSamples) {
    const auto info = platform::files::info(file);
    if (info && !info->isFile) return false;
    const platform::AVAudioFile audio(file);
    const std::int64_t length = audio.estimatedLength();
    return length > 0 &&
           std::ceil(sampleRate / audio.processingFormat().sampleRate * double(length)) <= maxSamples;
}

/// Whether the models include an encoder. Without a split frontend, it is a part of the preprocessor.
bool isComplete(const AsrModels* models) {
    return models && (models->encoder || !models->usesSplitFrontend());
}

} // namespace

AsrManager::AsrManager(const ASRConfig& config) : config_(config.corrected()) {}

AsrManager::AsrManager(const ASRConfig& config, AsrModels models) : AsrManager(config) {
    setModels(std::move(models));
}

/// Takes over models that are already loaded.
void AsrManager::loadModels(AsrModels models) {
    logger().info("Loading AsrManager with provided models");
    setModels(std::move(models));
    logger().info("AsrManager loaded successfully with provided models");
}

void AsrManager::setModels(AsrModels models) {
    auto tokenInfo = std::make_shared<const TokenInfo>(
        TokenInfo{models.vocabulary, ASRConstants::punctuationTokenIds(models.vocabulary)});
    Loaded loaded{std::make_shared<const AsrModels>(std::move(models)), std::move(tokenInfo)};
    {
        std::lock_guard lock(mutex_);
        std::swap(loaded_, loaded);
    }
    sharedMLArrayCache().prewarm(
        {{{1, ASRConstants::maxModelSamples}, platform::MLMultiArrayDataType::float32}});
}

void AsrManager::cleanup() {
    std::shared_ptr<const AsrModels> models;
    {
        std::lock_guard lock(mutex_);
        std::swap(loaded_.models, models);
    }
    sharedMLArrayCache().clear();
    logger().info("AsrManager resources cleaned up");
}

/// Despite the name, this only frees memory. The decoder states belong to the callers.
void AsrManager::reset() { sharedMLArrayCache().clear(); }

AsrManager::Loaded AsrManager::loaded() const {
    std::lock_guard lock(mutex_);
    return loaded_;
}

AsrManager::Loaded AsrManager::requireLoaded() const {
    Loaded current = loaded();
    if (!isComplete(current.models.get())) throw ASRError::notInitialized();
    return current;
}

std::shared_ptr<const AsrModels> AsrManager::asrModels() const { return loaded().models; }

std::shared_ptr<const TokenPieces> AsrManager::vocabulary() const {
    const auto tokenInfo = loaded().tokenInfo;
    return {tokenInfo, &tokenInfo->vocabulary};
}

bool AsrManager::isAvailable() const { return isComplete(asrModels().get()); }

int AsrManager::decoderLayerCount() const {
    const auto models = asrModels();
    return versionInfo(models ? models->version : AsrModelVersion::v3).decoderLayers;
}

/// Returns for which lengths of sound there are encoders of their own: the encoder ladder.
std::vector<double> AsrManager::encoderLadderSeconds() const {
    std::vector<double> seconds;
    if (const auto models = asrModels())
        for (const EncoderLadderFunction& shortEncoder : models->encoderLadder)
            seconds.push_back(shortEncoder.seconds);
    return seconds;
}

bool AsrManager::melChunkContext() const { return usesMelContext(asrModels().get()); }

bool AsrManager::usesMelContext(const AsrModels* models) const {
    if (config_.melChunkContextOverride || !models) return config_.melChunkContext();
    // By default, only the English models get mel context: the last moment of sound before a window.
    return models->version == AsrModelVersion::v2 || models->version == AsrModelVersion::tdtCtc110m;
}

void AsrManager::setWindowHandler(WindowHandler handler) {
    std::lock_guard lock(mutex_);
    std::swap(windowHandler_, handler);
}

AsrManager::WindowHandler AsrManager::windowHandler() const {
    std::lock_guard lock(mutex_);
    return windowHandler_;
}

ProgressEmitter::ProgressStream AsrManager::transcriptionProgressStream() const {
    return progressEmitter_.startSession();
}

void AsrManager::requireLength(std::int64_t sampleCount) const {
    if (sampleCount < ASRConstants::minimumRequiredSamples(config_.sampleRate))
        throw ASRError::invalidAudioData();
}

int AsrManager::roundedUpToFrames(std::int64_t sampleCount) {
    const std::int64_t roundedUp =
        ASRConstants::calculateEncoderFrames(sampleCount) * ASRConstants::samplesPerEncoderFrame;
    return int(roundedUp <= ASRConstants::maxModelSamples ? roundedUp : sampleCount);
}

ASRResult AsrManager::transcribe(std::vector<float> samples, TdtDecoderState& state,
                                 std::optional<Language> language) const {
    const std::int64_t count = std::int64_t(samples.size());
    const double startedAt = steadySeconds();
    // The windows of long sound are decoded independently, each from a fresh state instead of `state`.
    if (count > ASRConstants::maxModelSamples)
        return transcribeInWindows(std::make_shared<ArrayAudioSampleSource>(std::move(samples)), startedAt,
                                   language);
    const Loaded loaded = requireLoaded();
    requireLength(count);
    platform::replaceInvalidSamples(samples);
    samples.resize(ASRConstants::maxModelSamples);
    // The padding up to the end of the last frame counts as sound, so `originalLength` is rounded up.
    const TdtHypothesis decoded =
        infer(loaded, {.samples = samples, .originalLength = roundedUpToFrames(count)}, state,
              {.isLastChunk = true, .language = language})
            .hypothesis;
    return makeResult(*loaded.tokenInfo,
                      {.ids = decoded.ySequence,
                       .timestamps = decoded.timestamps,
                       .confidences = decoded.tokenConfidences,
                       .durations = decoded.tokenDurations},
                      count, startedAt);
}

ASRResult AsrManager::transcribe(const platform::AVAudioPCMBuffer& buffer, TdtDecoderState& state,
                                 std::optional<Language> language) const {
    return transcribe(AudioConverter().resampleBuffer(buffer), state, language);
}

ASRResult AsrManager::transcribe(const platform::Path& file, TdtDecoderState& state,
                                 std::optional<Language> language) const {
    if (!config_.streamingEnabled || isDeclaredShort(file, config_.sampleRate, config_.streamingThreshold))
        return transcribe(AudioConverter().resampleAudioFile(file), state, language);
    requireLoaded();
    const double startedAt = steadySeconds();
    auto source = AudioSourceFactory::makeDiskBackedSource(file, config_.sampleRate).source;
    if (source->sampleCount() > config_.streamingThreshold)
        return transcribeInWindows(std::move(source), startedAt, language);
    // The file is short after all: its header gave a wrong length, or none.
    std::vector<float> samples(std::size_t(source->sampleCount()));
    source->copySamples(samples, 0);
    return transcribe(std::move(samples), state, language);
}

ASRResult AsrManager::transcribeDiskBacked(const platform::Path& file,
                                           std::optional<Language> language) const {
    requireLoaded();
    const double startedAt = steadySeconds();
    return transcribeInWindows(AudioSourceFactory::makeDiskBackedSource(file, config_.sampleRate).source,
                               startedAt, language);
}

ASRResult AsrManager::transcribeInWindows(std::shared_ptr<const AudioSampleSource> source, double startedAt,
                                          std::optional<Language> language) const {
    const std::int64_t count = source->sampleCount();
    requireLength(count);
    const ChunkProcessor processor{.sampleSource = std::move(source), .totalSamples = count};
    const auto process = [&] {
        return processor.process(
            *this, startedAt, [this](double fraction) { progressEmitter_.report(fraction); }, language);
    };
    if (count <= ASRConstants::maxModelSamples) return process(); // too short to report progress
    progressEmitter_.startSession();
    try {
        ASRResult result = process();
        progressEmitter_.finishSession();
        return result;
    } catch (...) {
        progressEmitter_.failSession(std::current_exception());
        throw;
    }
}

std::string AsrManager::convertTokensToText(std::span<const int> tokens) const {
    return vantor::convertTokensToText(tokens, *vocabulary());
}

ASRResult AsrManager::makeResult(DecodedTokens tokens, std::int64_t sampleCount, double startedAt) const {
    return makeResult(*loaded().tokenInfo, std::move(tokens), sampleCount, startedAt);
}

ASRResult AsrManager::makeResult(const TokenInfo& tokenInfo, DecodedTokens tokens, std::int64_t sampleCount,
                                 double startedAt) const {
    tokens = droppingUnknownTokens(std::move(tokens), tokenInfo.vocabulary);
    std::string transcript = vantor::convertTokensToText(tokens.ids, tokenInfo.vocabulary);
    const bool isTextEmpty =
        platform::text::trimmed(transcript, platform::text::Space::blanksAndBreaks).empty();
    return {.text = std::move(transcript),
            .confidence = calculateConfidence(tokens, isTextEmpty),
            .duration = double(sampleCount) / config_.sampleRate,
            .processingTime = steadySeconds() - startedAt,
            .tokenTimings = createTokenTimings(tokens, tokenInfo.vocabulary)};
}

} // namespace vantor
