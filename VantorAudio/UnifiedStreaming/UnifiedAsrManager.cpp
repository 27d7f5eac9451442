#include "VantorAudio/UnifiedStreaming/UnifiedAsrManager.h"

#include "Platform/System/Date.h"
#include "Platform/Text/WhiteSpace.h"
#include "VantorAudio/Foundation/AudioConverter.h"
#include "VantorAudio/Recognition/ASRConstants.h"

#include <algorithm>

namespace vantor {

UnifiedAsrManager::UnifiedAsrManager(const UnifiedConfig& config, UnifiedEncoderPrecision precision,
                                     const std::optional<platform::MLModelConfiguration>& modelConfiguration)
    : UnifiedRecognizer(config, precision, modelConfiguration, /*isOffline=*/true) {}

std::string UnifiedAsrManager::displayName() const {
    return config().family.displayName() + " (offline 15s batch)";
}

void UnifiedAsrManager::onModelsLoaded(const UnifiedEngine&) {
    logger_.info(config().family.displayName() + " offline models loaded (15 s window, 2 s overlap).");
}

std::string UnifiedAsrManager::finish() {
    const platform::OperationGate::Turn turn(gate_);
    requireLoaded();
    const std::int64_t end = audio_.flush();
    const std::string text = transcribeAll(audio_.samples(audio_.begin(), end)).text;
    audio_.release(end); // sound that has arrived in the meantime belongs to the next recording
    setTranscript(text);
    publishTranscript();
    return text;
}

void UnifiedAsrManager::unload() {
    engine_.reset();
    logger_.info("UnifiedAsrManager resources cleaned up");
}

std::string UnifiedAsrManager::transcribe(const platform::AVAudioPCMBuffer& buffer) {
    return transcribe(AudioConverter().resampleBuffer(buffer));
}

ASRResult UnifiedAsrManager::transcribeDetailed(std::span<const float> samples) {
    const platform::OperationGate::Turn turn(gate_);
    requireLoaded();
    return transcribeAll(samples);
}

UnifiedAsrManager::TranscriptionWithTimings
UnifiedAsrManager::transcribeWithTimings(std::span<const float> samples) {
    const ASRResult result = transcribeDetailed(samples);
    return {result.text, *result.tokenTimings};
}

ASRResult UnifiedAsrManager::transcribeAll(std::span<const float> samples) {
    const double startedAt = platform::clocks::steadySeconds();
    const UnifiedConfig& config = this->config();
    const RecognizedTokens tokens = recognizeTokens(samples);

    ASRResult result;
    result.duration = double(samples.size()) / double(config.sampleRate);
    std::vector<int> ids;
    std::vector<TokenTiming> timings;
    double confidence = 0;
    for (const RecognizedToken& token : tokens) {
        ids.push_back(token.token);
        confidence += token.confidence;
        appendTiming(timings, {token.token, token.timestamp, token.confidence}, engine_->vocabulary(),
                     config.secondsPerFrame());
    }
    if (!timings.empty() && timings.back().endTime > result.duration)
        timings.back().endTime = std::max(timings.back().startTime, result.duration);
    result.text = decodeTokens(ids, engine_->vocabulary());
    result.tokenTimings = std::move(timings);
    result.confidence = ASRConstants::minConfidence;
    if (!platform::text::trimmed(result.text, platform::text::Space::blanksAndBreaks).empty())
        result.confidence = std::clamp(float(confidence / double(tokens.size())), ASRConstants::minConfidence,
                                       ASRConstants::maxConfidence);
    result.processingTime = platform::clocks::steadySeconds() - startedAt;
    if (!vocabularyBoosting_) return result;
    // The user's vocabulary corrects only the text. The tokens keep their times and confidence.
    const auto boosted = vocabularyBoosting_(result, samples);
    return boosted ? result.withRescoring(boosted->text, boosted->ctcDetectedTerms, boosted->ctcAppliedTerms,
                                          boosted->ctcReplacements)
                   : result;
}

/// Decodes each window from a fresh state and joins their tokens.
RecognizedTokens UnifiedAsrManager::recognizeTokens(std::span<const float> samples) {
    const UnifiedBatchLayout layout{config()};
    const UnifiedConfig& config = layout.config;
    // The text may be cut only before words and punctuation. "The" and "the" count as the same.
    const TokenMerge::Rules rules{.spliceSafeTokenIds = TokenMerge::spliceSafeTokenIds(engine_->vocabulary()),
                                  .caseVariantIds =
                                      TokenMerge::caseVariantCanonicalIds(engine_->vocabulary())};
    const std::int64_t total = std::int64_t(samples.size());
    RecognizedTokens all;
    std::optional<WindowFrames> previousFrames;
    for (const std::int64_t start : layout.chunkStarts(total)) {
        platform::checkCancellation();
        const std::int64_t end = std::min(total, start + layout.windowSamples());
        const WindowFrames frames{int(start / config.frameSamples), int(end / config.frameSamples)};
        const auto encoded = engine_->encode(samples.subspan(std::size_t(start), std::size_t(end - start)));
        const RnntDecoder& decoder = engine_->decoder();
        RecognizedTokens decoded;
        for (const RnntDecoder::Emission& emission :
             decoder.decode(encoded.frames, 0, encoded.validFrames, decoder.initialState()).emissions)
            decoded.push_back({.token = emission.token,
                               .timestamp = frames.decodeStart + int(emission.frame),
                               .confidence = emission.probability});

        std::optional<TokenMerge::SeamWindows> seam;
        if (previousFrames && config.seamTimingRealignment) seam = {*previousFrames, frames};
        all = all.empty() ? std::move(decoded) : TokenMerge::mergeChunks(all, decoded, rules, seam);
        previousFrames = frames;
    }
    std::ranges::stable_sort(all, {}, &RecognizedToken::timestamp);
    return TokenMerge::collapseSeamWordDuplicates(all, engine_->vocabulary());
}

} // namespace vantor
