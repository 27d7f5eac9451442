#include "VantorAudio/Multilingual/StreamingNemotronMultilingualAsrManager.h"

#include "Platform/Compute/VectorMath.h"
#include "Platform/Text/CodePoints.h"
#include "Platform/Text/Utf8.h"
#include "VantorAudio/Recognition/ASRConstants.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <utility>

namespace vantor {

using Manager = StreamingNemotronMultilingualAsrManager;

namespace {

constexpr std::size_t windowLength = ASRConstants::samplesPerEncoderFrame;
constexpr std::size_t maxPreRoll = 3 * windowLength; ///< quiet sound to keep before speech: 0.24 s
/// Longer stretches aren't decoded again: 15 s.
constexpr std::size_t maxSpan = 15 * ASRConstants::sampleRate;
constexpr double frameSeconds = ASRConstants::secondsPerEncoderFrame;

/// Whether the text has a letter or digit, not only punctuation.
bool containsLexicalContent(std::string_view text) {
    return std::ranges::any_of(platform::utf8::codePoints(text), platform::codepoints::isAlphanumeric);
}

} // namespace

bool Manager::rescueActive() const { return tuning_.blankRescueEnabled && tuning_.rescueRmsThreshold > 0; }

/// Looks for stretches of speech in the chunk. A stretch begins with a loud window of 80 ms and ends with the
/// second quiet one in a row.
void Manager::updateRescueSpans(std::span<const float> chunk, std::int64_t chunkStartFrame) {
    for (std::int64_t frame = chunkStartFrame; chunk.size() >= windowLength; ++frame) {
        const std::span<const float> window = chunk.first(windowLength);
        chunk = chunk.subspan(windowLength);
        const bool isSpeech = std::sqrt(platform::dotProduct(window, window) / float(windowLength)) >=
                              tuning_.rescueRmsThreshold;
        auto& span = rescue_.open;
        if (isSpeech && !span) {
            span = Span();
            span->startFrame = frame;
            span->audio = rescue_.preRollTail;
            span->preRollFrames = std::int64_t(span->audio.size() / windowLength);
        }
        if (!span) {
            auto& tail = rescue_.preRollTail;
            tail.insert(tail.end(), window.begin(), window.end());
            if (tail.size() > maxPreRoll) tail.erase(tail.begin(), tail.end() - maxPreRoll);
            continue;
        }
        if (isSpeech) {
            span->lastSpeechFrame = frame;
            ++span->speechWindows;
        }
        span->silentRun = isSpeech ? 0 : span->silentRun + 1;
        if (!span->overflowed) span->audio.insert(span->audio.end(), window.begin(), window.end());
        if (span->audio.size() > maxSpan) {
            span->overflowed = true;
            span->audio = {};
        }
        if (span->silentRun >= 2) closeSpanAndMaybeRescue();
    }
}

/// Ends the current stretch of speech. Decodes it again if it yielded no words, unless it is too short or too
/// long.
void Manager::closeSpanAndMaybeRescue() {
    const Span span = *std::exchange(rescue_.open, std::nullopt);
    rescue_.preRollTail.clear();
    if (span.overflowed || span.speechWindows < 2 ||
        spanEmittedLexicalToken(accumulatedTokenTimings_, span.startFrame, span.lastSpeechFrame))
        return;
    ++detectedBlankSpanCount_;
    rescueDecode(span);
}

/// Whether a word was found in the stretch. The word's time may be up to one frame before the stretch, or
/// five frames after it.
bool Manager::spanEmittedLexicalToken(std::span<const TokenTiming> timings, std::int64_t startFrame,
                                      std::int64_t lastSpeechFrame) {
    const double from = double(startFrame - 1) * frameSeconds,
                 to = double(lastSpeechFrame + 5) * frameSeconds;
    return std::ranges::any_of(timings, [&](const TokenTiming& timing) {
        return timing.startTime >= from && timing.startTime <= to && containsLexicalContent(timing.token);
    });
}

/// Decodes the stretch again on its own, from a fresh state.
void Manager::rescueDecode(const Span& span) {
    const Stream stream = stream_;
    const std::int64_t chunkCount = chunkCount_;
    const std::int64_t startFrame = span.startFrame - span.preRollFrames;
    const auto restoreStream = [&] {
        stream_ = stream;
        chunkCount_ = chunkCount;
        return *std::exchange(rescued_, std::nullopt);
    };
    rescued_.emplace();
    try {
        stream_.networks = initialNetworkState(config_, networks_);
        applyForcedPrefixIfNeeded();
        stream_.frameBase = std::max<std::int64_t>(startFrame, 0);
        // Silence after the last sound brings out the last words.
        const auto length = std::size_t(config_.chunkSamples());
        std::vector<float> audio = span.audio;
        audio.resize((audio.size() + length - 1) / length * length + length);
        for (std::size_t start = 0; start < audio.size(); start += length)
            processChunk(std::span(audio).subspan(start, length), {});
    } catch (...) {
        restoreStream();
        throw;
    }
    const std::size_t recovered = insertRescued(restoreStream(), span.lastSpeechFrame + 1);
    const double seconds = double(span.audio.size()) / ASRConstants::sampleRate;
    if (recovered) ++blankRescueCount_;
    logger_.info((recovered ? fmt::format("Blank-span rescue recovered {} token(s) from a ", recovered)
                            : "Blank-span rescue found no lexical content in a ") +
                 fmt::format("{:.2f}s span at frame {}", seconds, startFrame));
}

/// If there are words among the rescued tokens, inserts all of them where they belong in time. Returns how
/// many were inserted.
std::size_t Manager::insertRescued(Tokens rescued, std::int64_t endFrame) {
    std::erase_if(rescued.ids, [&](int id) { return tokenizer_->isTag(id); });
    if (std::ranges::none_of(rescued.timings, containsLexicalContent, &TokenTiming::token)) return 0;

    const double end = double(endFrame) * frameSeconds;
    for (TokenTiming& timing : rescued.timings) {
        if (timing.startTime <= end) continue;
        timing.startTime = end; // it came with the silence after the span
        timing.endTime = end + frameSeconds;
    }
    const double anchor = rescued.timings.front().startTime;

    std::lock_guard lock(mutex_);
    auto& ids = accumulatedTokenIds_;
    auto& timings = accumulatedTokenTimings_;
    const auto later =
        std::ranges::find_if(timings, [&](const TokenTiming& timing) { return timing.startTime > anchor; });
    const auto timing = std::size_t(later - timings.begin()), id = idPosition(timing);
    ids.insert(ids.begin() + std::ptrdiff_t(id), rescued.ids.begin(), rescued.ids.end());
    timings.insert(later, rescued.timings.begin(), rescued.timings.end());
    if (checkpoint_)
        checkpoint_->insertions.push_back({id, rescued.ids.size(), timing, rescued.timings.size()});
    return rescued.ids.size();
}

/// Returns the index of the token that a timing belongs to. The two indices may differ, because language tags
/// have no timing.
std::size_t Manager::idPosition(std::size_t timingIndex) const {
    std::size_t timed = 0;
    for (std::size_t i = 0; i < accumulatedTokenIds_.size(); ++i) {
        if (tokenizer_->isTag(accumulatedTokenIds_[i])) continue;
        if (timed++ == timingIndex) return i;
    }
    return accumulatedTokenIds_.size();
}

/// Returns how many tokens can be published. A rescue may insert words before the latest ones, so those are
/// held back.
std::size_t Manager::publishableIds() const {
    const auto& timings = accumulatedTokenTimings_;
    std::int64_t frame = rescue_.frameCursor - std::int64_t(rescue_.preRollTail.size() / windowLength);
    if (const auto& span = rescue_.open) {
        if (span->overflowed || spanEmittedLexicalToken(timings, span->startFrame, span->lastSpeechFrame))
            return accumulatedTokenIds_.size();
        frame = span->startFrame - span->preRollFrames;
    }
    const double until = double(std::max<std::int64_t>(frame, 0)) * frameSeconds;
    const auto late =
        std::ranges::find_if(timings, [&](const TokenTiming& timing) { return timing.startTime > until; });
    return idPosition(std::size_t(late - timings.begin()));
}

void Manager::publishPartialTranscript(bool isFinal) {
    PartialCallback callback;
    {
        std::lock_guard lock(mutex_);
        callback = partialCallback_;
    }
    if (!callback || !tokenizer_) return;
    std::span<const int> ids = accumulatedTokenIds_;
    if (rescueActive() && !isFinal) ids = ids.first(publishableIds());
    const std::string text = tokenizer_->decode(ids).text;
    if (rescueActive()) {
        if (lastDeliveredPartialText_ == text) return;
        lastDeliveredPartialText_ = text;
    }
    callback(text);
}

} // namespace vantor
