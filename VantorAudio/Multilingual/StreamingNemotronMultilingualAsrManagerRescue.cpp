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

constexpr std::size_t frameSamples = ASRConstants::samplesPerEncoderFrame;
constexpr double frameSeconds = ASRConstants::secondsPerEncoderFrame;
// Speech that has yielded no words is decoded again.
constexpr std::size_t maxQuietBefore = 3 * frameSamples; ///< quiet sound to decode before speech: 0.24 s
constexpr std::size_t maxSpan = 15 * ASRConstants::sampleRate; ///< longest speech to decode again: 15 s

/// Whether the text has a letter or digit, not only punctuation.
bool containsLexicalContent(std::string_view text) {
    return std::ranges::any_of(platform::utf8::codePoints(text), platform::codepoints::isAlphanumeric);
}

} // namespace

bool Manager::rescuesMissedWords() const {
    return tuning_.blankRescueEnabled && tuning_.rescueRmsThreshold > 0;
}

/// Looks for stretches of speech in the chunk, and decodes them again if they yielded no words. A stretch
/// begins with a loud frame of 80 ms and ends with the second quiet one in a row.
void Manager::updateRescueSpans(std::span<const float> chunk, std::int64_t chunkStartFrame) {
    for (std::int64_t frame = chunkStartFrame; chunk.size() >= frameSamples; ++frame) {
        const std::span<const float> samples = chunk.first(frameSamples);
        chunk = chunk.subspan(frameSamples);
        const bool isSpeech = std::sqrt(platform::dotProduct(samples, samples) / float(frameSamples)) >=
                              tuning_.rescueRmsThreshold;
        auto& span = speechTracker_.openSpan;
        if (isSpeech && !span) {
            span = Span();
            span->startFrame = frame;
            span->audio = speechTracker_.lastQuietAudio;
            span->quietFramesBefore = std::int64_t(span->audio.size() / frameSamples);
        }
        if (!span) {
            auto& quiet = speechTracker_.lastQuietAudio;
            quiet.insert(quiet.end(), samples.begin(), samples.end());
            if (quiet.size() > maxQuietBefore) quiet.erase(quiet.begin(), quiet.end() - maxQuietBefore);
            continue;
        }
        if (isSpeech) {
            span->lastSpeechFrame = frame;
            ++span->loudFrames;
        }
        span->quietFramesAtEnd = isSpeech ? 0 : span->quietFramesAtEnd + 1;
        if (!span->overflowed) span->audio.insert(span->audio.end(), samples.begin(), samples.end());
        if (span->audio.size() > maxSpan) {
            span->overflowed = true;
            span->audio = {};
        }
        if (span->quietFramesAtEnd >= 2) closeSpanAndMaybeRescue();
    }
}

/// Ends the current stretch of speech. Decodes it again if it yielded no words, unless it is too short or too
/// long.
void Manager::closeSpanAndMaybeRescue() {
    const Span span = *std::exchange(speechTracker_.openSpan, std::nullopt);
    speechTracker_.lastQuietAudio.clear();
    if (span.overflowed || span.loudFrames < 2 ||
        spanEmittedLexicalToken(accumulatedTokenTimings_, span.startFrame, span.lastSpeechFrame))
        return;
    ++detectedBlankSpanCount_;
    rescueDecode(span);
}

/// Whether a word was found where speech was heard. Words are often found late, so the word's time may be up
/// to five frames after the speech, or one frame before it.
bool Manager::spanEmittedLexicalToken(std::span<const TokenTiming> timings, std::int64_t startFrame,
                                      std::int64_t lastSpeechFrame) {
    const double from = double(startFrame - 1) * frameSeconds,
                 to = double(lastSpeechFrame + 5) * frameSeconds;
    return std::ranges::any_of(timings, [&](const TokenTiming& timing) {
        return timing.startTime >= from && timing.startTime <= to && containsLexicalContent(timing.token);
    });
}

/// Decodes a stretch of speech again on its own, from a fresh state. Inserts the words that this yields.
void Manager::rescueDecode(const Span& span) {
    const std::int64_t startFrame = span.startFrame - span.quietFramesBefore;
    const auto returnToStream = [&, streamBefore = stream_, chunkCountBefore = chunkCount_.load()] {
        stream_ = streamBefore;
        chunkCount_ = chunkCountBefore;
    };
    rescuedTokens_.emplace(); // from now on, new tokens go there
    try {
        stream_.networkState = initialNetworkState(config_, networks_);
        applyForcedPrefixIfNeeded();
        stream_.frameBase = std::max<std::int64_t>(startFrame, 0);
        const auto length = std::size_t(config_.chunkSamples());
        const std::size_t chunks = (span.audio.size() + length - 1) / length;
        // One more chunk, of silence, brings out the last words.
        std::vector<float> audio = span.audio;
        audio.resize((chunks + 1) * length);
        for (std::size_t start = 0; start < audio.size(); start += length)
            processChunk(std::span(audio).subspan(start, length), {});
    } catch (...) {
        returnToStream();
        rescuedTokens_.reset();
        throw;
    }
    returnToStream();
    Tokens rescued = *std::exchange(rescuedTokens_, std::nullopt);
    const std::size_t recovered = insertRescued(std::move(rescued), span.lastSpeechFrame + 1);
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
        timing.startTime = end; // the token was found only in the silence after the stretch
        timing.endTime = end + frameSeconds;
    }
    const double start = rescued.timings.front().startTime;

    std::lock_guard lock(mutex_);
    auto& ids = accumulatedTokenIds_;
    auto& timings = accumulatedTokenTimings_;
    const auto later =
        std::ranges::find_if(timings, [&](const TokenTiming& timing) { return timing.startTime > start; });
    const auto timingPosition = std::size_t(later - timings.begin());
    const std::size_t idPosition = tokenIndexOfTiming(timingPosition);
    ids.insert(ids.begin() + std::ptrdiff_t(idPosition), rescued.ids.begin(), rescued.ids.end());
    timings.insert(later, rescued.timings.begin(), rescued.timings.end());
    if (checkpoint_)
        checkpoint_->insertions.push_back(
            {idPosition, rescued.ids.size(), timingPosition, rescued.timings.size()});
    return rescued.ids.size();
}

/// Returns the index of the token that a timing belongs to. This index may be greater than the timing's own,
/// because language tags are tokens without a timing.
std::size_t Manager::tokenIndexOfTiming(std::size_t timingIndex) const {
    std::size_t timedTokens = 0;
    for (std::size_t i = 0; i < accumulatedTokenIds_.size(); ++i) {
        if (tokenizer_->isTag(accumulatedTokenIds_[i])) continue;
        if (timedTokens == timingIndex) return i;
        ++timedTokens;
    }
    return accumulatedTokenIds_.size();
}

/// Returns how many tokens precede the speech that may still be decoded again. This could insert words there.
std::size_t Manager::settledTokenCount() const {
    const auto& timings = accumulatedTokenTimings_;
    std::int64_t firstUnsettledFrame;
    if (const auto& span = speechTracker_.openSpan) {
        const bool mayBeDecodedAgain =
            !span->overflowed && !spanEmittedLexicalToken(timings, span->startFrame, span->lastSpeechFrame);
        if (!mayBeDecodedAgain) return accumulatedTokenIds_.size();
        firstUnsettledFrame = span->startFrame - span->quietFramesBefore;
    } else { // speech may begin in the next frame, and is decoded together with the quiet sound before it
        const auto quietFrames = std::int64_t(speechTracker_.lastQuietAudio.size() / frameSamples);
        firstUnsettledFrame = speechTracker_.nextFrame - quietFrames;
    }
    const double settledUntil = double(std::max<std::int64_t>(firstUnsettledFrame, 0)) * frameSeconds;
    const auto unsettled = std::ranges::find_if(
        timings, [&](const TokenTiming& timing) { return timing.startTime > settledUntil; });
    return tokenIndexOfTiming(std::size_t(unsettled - timings.begin()));
}

void Manager::publishPartialTranscript(TextPart part) {
    PartialCallback callback;
    {
        std::lock_guard lock(mutex_);
        callback = partialCallback_;
    }
    if (!callback || !tokenizer_) return;
    std::span<const int> ids = accumulatedTokenIds_;
    if (part == TextPart::settled) ids = ids.first(settledTokenCount());
    const std::string text = tokenizer_->decode(ids).text;
    if (rescuesMissedWords()) { // this function is then called after every chunk, even without new words
        if (lastDeliveredPartialText_ == text) return;
        lastDeliveredPartialText_ = text;
    }
    callback(text);
}

} // namespace vantor
