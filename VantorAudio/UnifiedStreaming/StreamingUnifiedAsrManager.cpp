#include "VantorAudio/UnifiedStreaming/StreamingUnifiedAsrManager.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

namespace vantor {

namespace {

constexpr double segmentSeconds = 15;    ///< from this length on, a segment ends before its last word
constexpr double maxSegmentSeconds = 60; ///< from this length on, it ends even if it is a single word
constexpr double preRollSeconds = 1;     ///< sound kept before the next segment's first token

std::string joined(std::span<const TokenTiming> tokens) {
    std::string text;
    for (const TokenTiming& token : tokens) text += token.token;
    return text;
}

} // namespace

StreamingUnifiedAsrManager::StreamingUnifiedAsrManager(
    const UnifiedConfig& config, UnifiedEncoderPrecision precision,
    const std::optional<platform::MLModelConfiguration>& configuration)
    : UnifiedRecognizer(config, precision, configuration, false),
      windower_{config},
      previousWindower_(windower_) {}

std::string StreamingUnifiedAsrManager::displayName() const {
    return fmt::format("{} ({}ms)", config().family.displayName(), config().latencyMs());
}

void StreamingUnifiedAsrManager::onModelsLoaded(const UnifiedEngine& engine) {
    decoderState_ = engine.decoder().initialState();
    logger_.info(
        fmt::format("{} models loaded (latency {}ms).", config().family.displayName(), config().latencyMs()));
}

void StreamingUnifiedAsrManager::onBoostingChanged() {
    // Earlier sound may have been released already, so only the text after this point can be corrected.
    openSegmentStart_ = audio_.end();
    if (boosting_) return;
    settledText_ += joined(openSegment_);
    openSegment_.clear();
}

std::optional<LiveRecognizer::Window> StreamingUnifiedAsrManager::nextWindow(std::int64_t end, bool isFinal) {
    previousWindower_ = windower_;
    const auto plan = windower_.nextWindow(end, isFinal);
    if (!plan) return std::nullopt;
    plan_ = *plan;
    return Window{plan->startSample, plan->endSample, firstNeededSample()};
}

/// Returns the start of the sound that later windows and the open segment need.
std::int64_t StreamingUnifiedAsrManager::firstNeededSample() const {
    const std::int64_t start = windower_.consumedSamples - config().windowSamples();
    return boosting_ ? std::min(start, openSegmentStart_) : start;
}

/// If a window fails, the next ones decode its sound, too, as long as it is in their left context. But after
/// the last window there is no next one, so the last one is planned again.
LiveRecognizer::Notification StreamingUnifiedAsrManager::decode(const Window&, std::vector<float> samples) {
    try {
        return decodePlanned(samples);
    } catch (...) {
        if (windower_.finalFlushEmitted) windower_ = previousWindower_;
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
            const double frame = config().secondsPerFrame();
            appendTiming(pendingTokenTimings_, emission, engine_->vocabulary(), frame);
            appendTiming(openSegment_, emission, engine_->vocabulary(), frame);
        }
    }
    if (!boosting_) {
        settledText_ += joined(openSegment_);
        openSegment_.clear();
    }
    setTranscript(text());
    return [this, output = encoded.output, first, end, offset = plan_.startFrame,
            hasTokens = !result.emissions.empty()] {
        publishEncoderOutput(*output, {{}, first, end, offset});
        if (hasTokens) publishTranscript();
    };
}

std::string StreamingUnifiedAsrManager::text() const { return settledText_ + joined(openSegment_); }

void StreamingUnifiedAsrManager::onWindowsDecoded(bool isFinal) {
    const std::int64_t end = audio_.end();
    if (windower_.finalFlushEmitted && openSegment_.empty()) audio_.release(end); // no window will need it
    if (!boosting_) return;
    if (openSegment_.empty())
        openSegmentStart_ = std::max(openSegmentStart_, end - config().windowSamples());
    else if (const std::size_t length = segmentLength(isFinal, end - openSegmentStart_); length > 0)
        settleSegment(length, end);
    audio_.release(firstNeededSample());
}

/// Returns how many tokens of the open segment are finished: those before the last word, which may still
/// grow. Returns 0 as long as the segment is short.
std::size_t StreamingUnifiedAsrManager::segmentLength(bool isFinal, std::int64_t soundLength) const {
    const double seconds = double(soundLength) / double(config().sampleRate);
    if (isFinal) return openSegment_.size();
    if (seconds < segmentSeconds) return 0;
    for (std::size_t i = openSegment_.size() - 1; i > 0; --i)
        if (openSegment_[i].token.starts_with(' ')) return i;
    return seconds < maxSegmentSeconds ? 0 : openSegment_.size();
}

void StreamingUnifiedAsrManager::settleSegment(std::size_t length, std::int64_t soundEnd) {
    const std::vector<TokenTiming> finished(openSegment_.begin(),
                                            openSegment_.begin() + std::ptrdiff_t(length));
    const std::string original = joined(finished);
    const double startSeconds = double(openSegmentStart_) / double(config().sampleRate);
    std::string settled = original;
    // A segment can only be corrected if the sound of its beginning is still there.
    if (std::ranges::all_of(finished, [&](const auto& token) { return token.startTime >= startSeconds; })) {
        ASRResult segment{.text = original, .tokenTimings = finished};
        for (TokenTiming& token : *segment.tokenTimings) {
            token.startTime -= startSeconds;
            token.endTime = std::max(0.0, token.endTime - startSeconds);
        }
        if (const auto boosted = boosting_(segment, audio_.samples(openSegmentStart_, soundEnd))) {
            if (boosted->text != original) settled = (original.starts_with(' ') ? " " : "") + boosted->text;
            const auto& replacements = boosted->ctcReplacements;
            std::lock_guard lock(resultsMutex_);
            if (replacements)
                pendingReplacements_.insert(pendingReplacements_.end(), replacements->begin(),
                                            replacements->end());
        }
    }
    settledText_ += settled;
    openSegment_.erase(openSegment_.begin(), openSegment_.begin() + std::ptrdiff_t(length));
    const std::int64_t next =
        openSegment_.empty()
            ? soundEnd
            : std::int64_t((openSegment_.front().startTime - preRollSeconds) * double(config().sampleRate));
    openSegmentStart_ = std::clamp(next, openSegmentStart_, soundEnd);
    if (settled == original) return;
    setTranscript(text());
    publishTranscript();
}

void StreamingUnifiedAsrManager::resetStream() {
    if (engine_) decoderState_ = engine_->decoder().initialState();
    windower_ = {config()};
    settledText_.clear();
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
