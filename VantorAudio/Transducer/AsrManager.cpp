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

/// Returns the number of samples that the file's header promises. It may be wrong. Empty if the header has no
/// number. Also empty for a pipe, because a pipe can be read only once.
std::optional<double> declaredSamples(const platform::Path& file, int sampleRate) {
    const auto info = platform::files::info(file);
    if (info && !info->isFile) return std::nullopt;
    const platform::AVAudioFile audio(file);
    const std::int64_t length = audio.estimatedLength();
    if (length <= 0) return std::nullopt;
    return std::ceil(sampleRate / audio.processingFormat().sampleRate * double(length));
}

bool isComplete(const AsrModels* models) {
    return models && (models->encoder || !models->usesSplitFrontend());
}

} // namespace

AsrManager::AsrManager(const ASRConfig& config) : config_(config.corrected()) {}

AsrManager::AsrManager(const ASRConfig& config, AsrModels models) : AsrManager(config) {
    setModels(std::move(models));
}

void AsrManager::loadModels(AsrModels models) {
    logger().info("Loading AsrManager with provided models");
    setModels(std::move(models));
    logger().info("AsrManager loaded successfully with provided models");
}

void AsrManager::setModels(AsrModels models) {
    auto text = std::make_shared<const Text>(
        Text{models.vocabulary, ASRConstants::punctuationTokenIds(models.vocabulary)});
    Loaded loaded{std::make_shared<const AsrModels>(std::move(models)), std::move(text)};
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
    reset();
    logger().info("AsrManager resources cleaned up");
}

void AsrManager::reset() { sharedMLArrayCache().clear(); }

AsrManager::Loaded AsrManager::loaded() const {
    std::lock_guard lock(mutex_);
    return loaded_;
}

AsrManager::Loaded AsrManager::requireLoaded() const {
    Loaded all = loaded();
    if (!isComplete(all.models.get())) throw ASRError::notInitialized();
    return all;
}

std::shared_ptr<const AsrModels> AsrManager::asrModels() const { return loaded().models; }

std::shared_ptr<const TokenPieces> AsrManager::vocabulary() const {
    const auto text = loaded().text;
    return {text, &text->vocabulary};
}

bool AsrManager::isAvailable() const { return isComplete(asrModels().get()); }

int AsrManager::decoderLayerCount() const {
    const auto models = asrModels();
    return models ? versionInfo(models->version).decoderLayers : 2;
}

std::vector<double> AsrManager::encoderLadderSeconds() const {
    std::vector<double> seconds;
    if (const auto models = asrModels())
        for (const EncoderLadderFunction& function : models->encoderLadder)
            seconds.push_back(function.seconds);
    return seconds;
}

bool AsrManager::melChunkContext() const { return melChunkContext(asrModels().get()); }

bool AsrManager::melChunkContext(const AsrModels* models) const {
    if (config_.melChunkContextOverride) return *config_.melChunkContextOverride;
    // By default, only the English models get context.
    return !models || models->version == AsrModelVersion::v2 ||
           models->version == AsrModelVersion::tdtCtc110m;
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

ASRResult AsrManager::transcribe(std::vector<float> samples, TdtDecoderState& state,
                                 std::optional<Language> language) const {
    const std::int64_t count = std::int64_t(samples.size());
    const double start = steadySeconds();
    if (count > ASRConstants::maxModelSamples)
        return transcribeLong(std::make_shared<ArrayAudioSampleSource>(std::move(samples)), start, language);
    const Loaded all = requireLoaded();
    requireLength(count);

    // The sound's length is rounded up to whole encoder frames, unless that exceeds the model's input.
    const std::int64_t aligned =
        ASRConstants::calculateEncoderFrames(count) * ASRConstants::samplesPerEncoderFrame;
    platform::replaceInvalidSamples(samples);
    samples.resize(ASRConstants::maxModelSamples);
    const int length = int(aligned <= ASRConstants::maxModelSamples ? aligned : count);
    const TdtHypothesis decoded = infer(all, {.samples = samples, .originalLength = length}, state,
                                        {.isLastChunk = true, .language = language})
                                      .hypothesis;
    return makeResult(
        *all.text, {decoded.ySequence, decoded.timestamps, decoded.tokenConfidences, decoded.tokenDurations},
        count, start);
}

ASRResult AsrManager::transcribe(const platform::AVAudioPCMBuffer& buffer, TdtDecoderState& state,
                                 std::optional<Language> language) const {
    return transcribe(AudioConverter().resampleBuffer(buffer), state, language);
}

ASRResult AsrManager::transcribe(const platform::Path& file, TdtDecoderState& state,
                                 std::optional<Language> language) const {
    const auto isShort = [&] {
        const auto declared = declaredSamples(file, config_.sampleRate);
        return declared && *declared <= config_.streamingThreshold;
    };
    if (!config_.streamingEnabled || isShort())
        return transcribe(AudioConverter().resampleAudioFile(file), state, language);
    // The true length is only known after reading the file.
    requireLoaded();
    const double start = steadySeconds();
    auto source = AudioSourceFactory::makeDiskBackedSource(file, config_.sampleRate).source;
    if (source->sampleCount() > config_.streamingThreshold)
        return transcribeLong(std::move(source), start, language);
    std::vector<float> samples(std::size_t(source->sampleCount()));
    source->copySamples(samples, 0);
    return transcribe(std::move(samples), state, language);
}

ASRResult AsrManager::transcribeDiskBacked(const platform::Path& file,
                                           std::optional<Language> language) const {
    requireLoaded();
    const double start = steadySeconds();
    return transcribeLong(AudioSourceFactory::makeDiskBackedSource(file, config_.sampleRate).source, start,
                          language);
}

ASRResult AsrManager::transcribeLong(std::shared_ptr<const AudioSampleSource> source, double startSeconds,
                                     std::optional<Language> language) const {
    const std::int64_t count = source->sampleCount();
    requireLength(count);
    const ChunkProcessor processor{.sampleSource = std::move(source), .totalSamples = count};
    const auto process = [&] {
        return processor.process(
            *this, startSeconds, [this](double fraction) { progressEmitter_.report(fraction); }, language);
    };
    if (count <= ASRConstants::maxModelSamples) return process();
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

ASRResult AsrManager::makeResult(DecodedTokens tokens, std::int64_t sampleCount, double startSeconds) const {
    return makeResult(*loaded().text, std::move(tokens), sampleCount, startSeconds);
}

ASRResult AsrManager::makeResult(const Text& text, DecodedTokens tokens, std::int64_t sampleCount,
                                 double startSeconds) const {
    tokens = droppingUnknownTokens(std::move(tokens), text.vocabulary);
    std::string transcript = vantor::convertTokensToText(tokens.ids, text.vocabulary);
    const bool isEmpty = platform::text::trimmed(transcript, platform::text::Space::blanksAndBreaks).empty();
    return {.text = std::move(transcript),
            .confidence = calculateConfidence(tokens, isEmpty),
            .duration = double(sampleCount) / config_.sampleRate,
            .processingTime = steadySeconds() - startSeconds,
            .tokenTimings = createTokenTimings(tokens, text.vocabulary)};
}

} // namespace vantor
