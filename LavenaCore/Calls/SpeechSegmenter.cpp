#include "LavenaCore/Calls/SpeechSegmenter.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

namespace lavena {

SpeechSegmenter::SpeechSegmenter(const Config& config)
    : config_(config),
      frameSize_(std::max<std::size_t>(1, std::size_t(config.sampleRate * config.frameDuration))) {}

float SpeechSegmenter::rms(std::span<const float> samples) {
    if (samples.empty()) return 0;
    float sum = 0;
    for (const float sample : samples) sum += sample * sample;
    return std::sqrt(sum / float(samples.size()));
}

std::vector<Utterance> SpeechSegmenter::feed(std::span<const float> samples) {
    return process(samples, true);
}

std::vector<Utterance> SpeechSegmenter::advanceSilence(std::int64_t count) {
    std::vector<Utterance> completed;
    if (count < 1) return completed;
    if (inSpeech_) {
        // Enough to end the utterance, which includes this silence like any other.
        const auto toClose =
            std::int64_t(config_.silenceToClose * config_.sampleRate) + 2 * std::int64_t(frameSize_);
        const std::vector<float> silence(std::size_t(std::min(count, toClose)));
        completed = process(silence, false);
        count -= std::int64_t(silence.size());
        if (count == 0) return completed;
    }
    const auto frameSize = std::int64_t(frameSize_);
    const std::int64_t total = std::int64_t(pending_.size()) + count;
    consumed_ += total / frameSize * frameSize;
    pending_.assign(std::size_t(total % frameSize), 0);
    recent_.clear();
    return completed;
}

std::optional<Utterance> SpeechSegmenter::flush() {
    if (inSpeech_) current_.insert(current_.end(), pending_.begin(), pending_.end());
    pending_.clear();
    return close();
}

std::vector<Utterance> SpeechSegmenter::process(std::span<const float> samples, bool adaptNoise) {
    std::vector<Utterance> completed;
    pending_.insert(pending_.end(), samples.begin(), samples.end());
    std::size_t done = 0;
    for (; pending_.size() - done >= frameSize_; done += frameSize_) {
        if (auto utterance = processFrame({pending_.data() + done, frameSize_}, adaptNoise))
            completed.push_back(std::move(*utterance));
        consumed_ += std::int64_t(frameSize_);
    }
    pending_.erase(pending_.begin(), pending_.begin() + std::ptrdiff_t(done));
    return completed;
}

std::optional<Utterance> SpeechSegmenter::processFrame(std::span<const float> frame, bool adaptNoise) {
    const float level = rms(frame);
    const bool isSpeech = level > std::max(config_.minThreshold, noiseFloor_ * config_.noiseRatio);

    if (inSpeech_) {
        current_.insert(current_.end(), frame.begin(), frame.end());
        if (isSpeech) {
            ++speechFrames_;
            silenceFrames_ = 0;
        } else {
            ++silenceFrames_;
        }
        const bool isOver = silenceFrames_ >= 1 / config_.frameDuration * config_.silenceToClose;
        const bool isFull = double(current_.size()) >= config_.maxUtterance * config_.sampleRate;
        if (isOver) return close();
        if (isFull) return split();
        return std::nullopt;
    }
    if (isSpeech) {
        inSpeech_ = true;
        speechFrames_ = 1;
        currentStart_ = consumed_ - std::int64_t(recent_.size());
        current_ = std::exchange(recent_, {});
        current_.insert(current_.end(), frame.begin(), frame.end());
        return std::nullopt;
    }
    if (adaptNoise) noiseFloor_ = 0.05f * level + 0.95f * noiseFloor_;
    recent_.insert(recent_.end(), frame.begin(), frame.end());
    const auto preRoll = std::size_t(config_.preRoll * config_.sampleRate);
    if (recent_.size() > preRoll) recent_.erase(recent_.begin(), recent_.end() - std::ptrdiff_t(preRoll));
    return std::nullopt;
}

/// Ends a full utterance at the quietest moment of its last third, so that no word is cut in two. The rest
/// becomes the next one, which is still open.
Utterance SpeechSegmenter::split() {
    const std::size_t pause = 5 * frameSize_;
    std::size_t restSize = 0;
    float quietest = std::numeric_limits<float>::max();
    for (std::size_t after = 0; after < current_.size() / 3; after += frameSize_) {
        const float level = rms(std::span(current_).last(after + pause).first(pause));
        if (level >= quietest) continue;
        quietest = level;
        restSize = after + 2 * frameSize_;
    }
    const auto next = current_.end() - std::ptrdiff_t(restSize);
    Utterance utterance{std::max<std::int64_t>(0, currentStart_), {current_.begin(), next}};
    currentStart_ += next - current_.begin();
    current_.erase(current_.begin(), next);
    // One frame of speech makes the rest an utterance, as the last word before silence may be short.
    speechFrames_ = int(std::ceil(config_.minSpeech / config_.frameDuration)) - 1 +
                    std::max(0, int(restSize / frameSize_) - silenceFrames_);
    return utterance;
}

std::optional<Utterance> SpeechSegmenter::close() {
    const bool isUtterance = inSpeech_ && config_.minSpeech <= config_.frameDuration * speechFrames_;
    std::vector<float> samples = std::exchange(current_, {});
    inSpeech_ = false;
    speechFrames_ = silenceFrames_ = 0;
    if (!isUtterance) return std::nullopt;
    return Utterance{std::max<std::int64_t>(0, currentStart_), std::move(samples)};
}

} // namespace lavena
