#include "VantorAudio/UnifiedStreaming/StreamingUnifiedAsrManager.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

namespace vantor {

namespace {

constexpr double segmentSeconds = 15;    ///< a longer segment is closed; its last word moves to the next one
constexpr double maxSegmentSeconds = 60; ///< a longer segment is closed even if it has only one word
constexpr double preRollSeconds = 1;     ///< sound kept before the next segment's first token

std::string joined(std::span<const TokenTiming> tokens) {
    std::string text;
    for (const TokenTiming& token : tokens) text += token.token;
    return text;
}

} // namespace

StreamingUnifiedAsrManager::StreamingUnifiedAsrManager(
    const UnifiedConfig& config, UnifiedEncoderPrecision precision,
    const std::optional<platform::MLModelConfiguration>& modelConfiguration)
    : UnifiedRecognizer(config, precision, modelConfiguration, /*isOffline=*/false),
      windower_{config},
      windowerForRetry_(windower_) {}

std::string StreamingUnifiedAsrManager::displayName() const {
    return fmt::format("{} ({}ms)", config().family.displayName(), config().latencyMs());
}

void StreamingUnifiedAsrManager::onModelsLoaded(const UnifiedEngine& engine) {
    decoderState_ = engine.decoder().initialState();
    logger_.info(
        fmt::format("{} models loaded (latency {}ms).", config().family.displayName(), config().latencyMs()));
}

void StreamingUnifiedAsrManager::onBoostingChanged() {
    // The open segment is the text that may still be corrected. But earlier sound may have been released
    // already, so only the text of later sound can be corrected.
    openSegmentStart_ = audio_.end();
    if (!vocabularyBoosting_) closeSegment();
}

/// Closes the open segment without corrections.
void StreamingUnifiedAsrManager::closeSegment() {
    closedText_ += joined(openSegment_);
    openSegment_.clear();
}

std::optional<LiveRecognizer::Window> StreamingUnifiedAsrManager::nextWindow(std::int64_t end, bool isFinal) {
    windowerForRetry_ = windower_;
    const auto plan = windower_.nextWindow(end, isFinal);
    if (!plan) return std::nullopt;
    plan_ = *plan;
    return Window{plan->startSample, plan->endSample, firstNeededSample()};
}

/// Returns the start of the sound that is still needed: by later windows, and to correct the open segment.
std::int64_t StreamingUnifiedAsrManager::firstNeededSample() const {
    const std::int64_t start = windower_.consumedSamples - config().windowSamples();
    return vocabularyBoosting_ ? std::min(start, openSegmentStart_) : start;
}

/// If a window fails, the next ones decode its sound, too, as long as it is in their left context. Only the
/// final window has no next one, so it is planned again.
LiveRecognizer::Notification StreamingUnifiedAsrManager::decode(const Window&, std::vector<float> samples) {
    try {
        return decodePlanned(samples);
    } catch (...) {
        if (windower_.finalFlushEmitted) windower_ = windowerForRetry_;
        throw;
    }
}

LiveRecognizer::Notification StreamingUnifiedAsrManager::decodePlanned(const std::vector<float>& samples) {
    const UnifiedEngine::Encoded encoded = engine_->encode(samples);
    // After many failures, the first frame to decode may no longer be available.
    const std::int64_t first = std::max<std::int64_t>(0, windower_.decodedFrames - plan_.startFrame);
    const std::int64_t end = encoded.validFrames - plan_.heldBackFrames;
    if (first >= end) return {};
    RnntDecoder::Result result = engine_->decoder().decode(encoded.frames, first, end, *decoderState_);

    // Nothing can fail from here on.
    decoderState_ = std::move(result.state);
    windower_.decodedFrames = plan_.startFrame + end;
    {
        std::lock_guard lock(resultsMutex_);
        for (RnntDecoder::Emission emission : result.emissions) {
            emission.frame += plan_.startFrame;
            const double frameSeconds = config().secondsPerFrame();
            appendTiming(pendingTokenTimings_, emission, engine_->vocabulary(), frameSeconds);
            appendTiming(openSegment_, emission, engine_->vocabulary(), frameSeconds);
        }
    }
    if (!vocabularyBoosting_) closeSegment();
    setTranscript(text());
    return [this, output = encoded.output, first, end, offset = plan_.startFrame,
            hasTokens = !result.emissions.empty()] {
        publishEncoderOutput(*output, {.firstFrame = first, .endFrame = end, .frameOffset = offset});
        if (hasTokens) publishTranscript();
    };
}

std::string StreamingUnifiedAsrManager::text() const { return closedText_ + joined(openSegment_); }

void StreamingUnifiedAsrManager::onWindowsDecoded(bool isFinal) {
    const std::int64_t end = audio_.end();
    if (windower_.finalFlushEmitted && openSegment_.empty()) audio_.release(end); // no window will need it
    if (!vocabularyBoosting_) return;
    if (openSegment_.empty()) // its first token will be in the next window, which starts here or later
        openSegmentStart_ = std::max(openSegmentStart_, end - config().windowSamples());
    else if (const std::size_t count = findSegmentEnd(isFinal, end - openSegmentStart_); count > 0)
        correctAndCloseSegment(count, end);
    audio_.release(firstNeededSample());
}

/// Returns after how many tokens the open segment should be closed: before the last word, which may still
/// grow. Returns 0 as long as the segment is short.
std::size_t StreamingUnifiedAsrManager::findSegmentEnd(bool isFinal, std::int64_t soundLength) const {
    const double seconds = double(soundLength) / double(config().sampleRate);
    if (isFinal) return openSegment_.size();
    if (seconds < segmentSeconds) return 0;
    for (std::size_t i = openSegment_.size() - 1; i > 0; --i)
        if (openSegment_[i].token.starts_with(' ')) return i;
    return seconds < maxSegmentSeconds ? 0 : openSegment_.size();
}

/// Closes the open segment after its first `count` tokens, and applies the user's vocabulary to them. The
/// other tokens begin the next segment.
void StreamingUnifiedAsrManager::correctAndCloseSegment(std::size_t count, std::int64_t soundEnd) {
    const std::vector<TokenTiming> tokens(openSegment_.begin(), openSegment_.begin() + std::ptrdiff_t(count));
    const std::string original = joined(tokens);
    const double startSeconds = double(openSegmentStart_) / double(config().sampleRate);
    std::string corrected = original;
    // If the vocabulary was set within the segment, the sound of its first tokens may be missing.
    const bool hasAllSound =
        std::ranges::all_of(tokens, [&](const auto& token) { return token.startTime >= startSeconds; });
    if (hasAllSound) {
        ASRResult segment{.text = original, .tokenTimings = tokens};
        for (TokenTiming& token : *segment.tokenTimings) {
            token.startTime -= startSeconds;
            token.endTime = std::max(0.0, token.endTime - startSeconds);
        }
        if (const auto boosted = vocabularyBoosting_(segment, audio_.samples(openSegmentStart_, soundEnd))) {
            if (boosted->text != original) corrected = (original.starts_with(' ') ? " " : "") + boosted->text;
            const auto& replacements = boosted->ctcReplacements;
            std::lock_guard lock(resultsMutex_);
            if (replacements)
                pendingReplacements_.insert(pendingReplacements_.end(), replacements->begin(),
                                            replacements->end());
        }
    }
    closedText_ += corrected;
    openSegment_.erase(openSegment_.begin(), openSegment_.begin() + std::ptrdiff_t(count));
    const std::int64_t nextStart =
        openSegment_.empty()
            ? soundEnd
            : std::int64_t((openSegment_.front().startTime - preRollSeconds) * double(config().sampleRate));
    openSegmentStart_ = std::clamp(nextStart, openSegmentStart_, soundEnd);
    if (corrected == original) return;
    setTranscript(text());
    publishTranscript();
}

void StreamingUnifiedAsrManager::resetStream() {
    if (engine_) decoderState_ = engine_->decoder().initialState();
    windower_ = {config()};
    closedText_.clear();
    openSegment_.clear();
    openSegmentStart_ = 0;
    std::lock_guard lock(resultsMutex_);
    pendingTokenTimings_.clear();
    pendingReplacements_.clear();
}

void StreamingUnifiedAsrManager::unload() {
    engine_.reset();
    logger_.info("StreamingUnifiedAsrManager resources cleaned up");
}

std::vector<TokenTiming> StreamingUnifiedAsrManager::consumeTokenTimings() {
    std::lock_guard lock(resultsMutex_);
    return std::exchange(pendingTokenTimings_, {});
}

std::vector<WordTiming> StreamingUnifiedAsrManager::consumeWordTimings() {
    return buildWordTimings(consumeTokenTimings());
}

std::vector<RescoringResult> StreamingUnifiedAsrManager::consumeVocabularyReplacements() {
    std::lock_guard lock(resultsMutex_);
    return std::exchange(pendingReplacements_, {});
}

} // namespace vantor
