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
    return process(samples, NoiseEstimate::adapts);
}

std::vector<Utterance> SpeechSegmenter::advanceSilence(std::int64_t count) {
    std::vector<Utterance> completed;
    if (count < 1) return completed;
    if (inSpeech_) {
        // This much silence ends the utterance, and becomes part of it like any other silence. The first
        // frame may still have sound, and the last may stay incomplete, so two frames are added.
        const auto toClose =
            std::int64_t(config_.silenceToClose * config_.sampleRate) + 2 * std::int64_t(frameSize_);
        const std::vector<float> silence(std::size_t(std::min(count, toClose)));
        completed = process(silence, NoiseEstimate::stays);
        count -= std::int64_t(silence.size());
        if (count == 0) return completed;
    }
    // Skip whole frames. Only the rest, which doesn't fill a frame, is stored. Pending sound becomes silence,
    // but it's shorter than a frame.
    const auto frameSize = std::int64_t(frameSize_);
    const std::int64_t total = std::int64_t(pending_.size()) + count;
    consumed_ += total / frameSize * frameSize;
    pending_.assign(std::size_t(total % frameSize), 0);
    recentSilence_.clear();
    return completed;
}

std::optional<Utterance> SpeechSegmenter::flush() {
    if (inSpeech_) openUtterance_.insert(openUtterance_.end(), pending_.begin(), pending_.end());
    pending_.clear();
    return close();
}

std::vector<Utterance> SpeechSegmenter::process(std::span<const float> samples, NoiseEstimate estimate) {
    std::vector<Utterance> completed;
    pending_.insert(pending_.end(), samples.begin(), samples.end());
    std::size_t done = 0;
    for (; pending_.size() - done >= frameSize_; done += frameSize_) {
        if (auto utterance = processFrame({pending_.data() + done, frameSize_}, estimate))
            completed.push_back(std::move(*utterance));
        consumed_ += std::int64_t(frameSize_);
    }
    pending_.erase(pending_.begin(), pending_.begin() + std::ptrdiff_t(done));
    return completed;
}

std::optional<Utterance> SpeechSegmenter::processFrame(std::span<const float> frame, NoiseEstimate estimate) {
    const float level = rms(frame);
    const bool isSpeech = level > std::max(config_.minThreshold, noiseFloor_ * config_.noiseRatio);

    if (inSpeech_) {
        openUtterance_.insert(openUtterance_.end(), frame.begin(), frame.end());
        if (isSpeech) {
            ++speechFrames_;
            silenceFrames_ = 0;
        } else {
            ++silenceFrames_;
        }
        const double framesPerSecond = 1 / config_.frameDuration;
        const bool isOver = silenceFrames_ >= framesPerSecond * config_.silenceToClose;
        const bool isFull = double(openUtterance_.size()) >= config_.maxUtterance * config_.sampleRate;
        if (isOver) return close();
        if (isFull) return split();
        return std::nullopt;
    }
    if (isSpeech) {
        inSpeech_ = true;
        speechFrames_ = 1;
        openUtteranceStart_ = consumed_ - std::int64_t(recentSilence_.size());
        openUtterance_ = std::exchange(recentSilence_, {});
        openUtterance_.insert(openUtterance_.end(), frame.begin(), frame.end());
        return std::nullopt;
    }
    // A moving average over about 20 frames.
    if (estimate == NoiseEstimate::adapts) noiseFloor_ = 0.05f * level + 0.95f * noiseFloor_;
    // Keep the latest silence, with which the next utterance will begin.
    recentSilence_.insert(recentSilence_.end(), frame.begin(), frame.end());
    const auto preRoll = std::size_t(config_.preRoll * config_.sampleRate);
    if (recentSilence_.size() > preRoll)
        recentSilence_.erase(recentSilence_.begin(), recentSilence_.end() - std::ptrdiff_t(preRoll));
    return std::nullopt;
}

/// Ends an utterance that has reached its maximum length. It is cut at the quietest moment of its last third,
/// so that usually no word is cut in two. The rest becomes the next utterance, which is still open.
Utterance SpeechSegmenter::split() {
    const std::size_t pauseSize = 5 * frameSize_; // the quietest 0.15 s are sought
    std::size_t restSize = 0;
    float quietest = std::numeric_limits<float>::max();
    for (std::size_t sizeAfterPause = 0; sizeAfterPause < openUtterance_.size() / 3;
         sizeAfterPause += frameSize_) {
        const auto pause = std::span(openUtterance_).last(sizeAfterPause + pauseSize).first(pauseSize);
        const float level = rms(pause);
        if (level >= quietest) continue;
        quietest = level;
        restSize = sizeAfterPause + 2 * frameSize_; // cuts in the middle of the pause
    }
    const auto next = openUtterance_.end() - std::ptrdiff_t(restSize);
    Utterance utterance{openUtteranceStart_, {openUtterance_.begin(), next}};
    openUtteranceStart_ += next - openUtterance_.begin();
    openUtterance_.erase(openUtterance_.begin(), next);
    // The rest may have only one short word, less speech than an utterance needs. So the counter starts one
    // below the needed number, and a single frame of speech in the rest is enough.
    const int neededFrames = int(std::ceil(config_.minSpeech / config_.frameDuration));
    const int ownSpeechFrames = std::max(0, int(restSize / frameSize_) - silenceFrames_);
    speechFrames_ = neededFrames - 1 + ownSpeechFrames;
    return utterance;
}

std::optional<Utterance> SpeechSegmenter::close() {
    const bool isUtterance = inSpeech_ && config_.minSpeech <= config_.frameDuration * speechFrames_;
    std::vector<float> samples = std::exchange(openUtterance_, {});
    inSpeech_ = false;
    speechFrames_ = silenceFrames_ = 0;
    if (!isUtterance) return std::nullopt;
    return Utterance{openUtteranceStart_, std::move(samples)};
}

} // namespace lavena
