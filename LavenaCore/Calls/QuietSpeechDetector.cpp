#include "LavenaCore/Calls/QuietSpeechDetector.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <optional>
#include <utility>
#include <vector>

namespace lavena {

namespace {

constexpr SpeechSegmenter::Config defaults;
/// All levels are root mean squares of the samples, from 0 to 1. With its usual threshold, the segmenter
/// misses hardly a word of a voice that has at least this level.
constexpr float usualVoice = 0.01f;

/// The pitch of human voices is between 400 and 70 Hz. These are the lengths of one vibration, in samples at
/// 4 kHz.
constexpr std::size_t shortestPeriod = 10, longestPeriod = 57;

/// Returns whether the frame at that position has a pitch: the sound resembles itself one vibration earlier,
/// but differs from itself at some shorter distance. A rumble doesn't differ there. Keyboards, breath, fans
/// and most creaks have no pitch either.
bool isVoiced(std::span<const float> wave, std::size_t at, std::size_t frameSize) {
    constexpr float differentBelow = 0.5f, alikeAbove = 0.7f; // correlations
    bool hasDiffered = false;
    for (std::size_t period = 1; period <= longestPeriod; ++period) {
        float product = 0, energy = 0, energyBefore = 0;
        for (std::size_t i = at; i < at + frameSize; ++i) {
            product += wave[i] * wave[i - period];
            energy += wave[i] * wave[i];
            energyBefore += wave[i - period] * wave[i - period];
        }
        const float norm = std::sqrt(energy * energyBefore); // the correlation is product / norm
        if (product < differentBelow * norm) hasDiffered = true;
        if (hasDiffered && period >= shortestPeriod && product > alikeAbove * norm) return true;
    }
    return false;
}

/// Returns the level of the voice in the samples, or nothing if there is less voice than an utterance needs.
/// A frame counts as voice if it has a pitch and its level is above `minLevel`. In addition, low frequencies
/// must make up at least `minLowFrequencyShare` of the level.
std::optional<float> voiceLevel(std::span<const float> samples, float minLevel,
                                float minLowFrequencyShare = 0) {
    constexpr std::size_t step = 4, frameSize = 120; // 30 ms at 4 kHz
    // Each value is the sum of four samples. This reduces the sound from 16 kHz to 4 kHz, which is enough to
    // find the pitch.
    std::vector<float> wave(samples.size() / step);
    for (std::size_t i = 0; i < wave.size() * step; ++i) wave[i / step] += samples[i];

    int voiced = 0;
    float sum = 0, squares = 0;
    for (std::size_t at = longestPeriod; at + frameSize <= wave.size(); at += frameSize) {
        const float level = SpeechSegmenter::rms(samples.subspan(at * step, frameSize * step));
        const float levelOfSums = SpeechSegmenter::rms(std::span(wave).subspan(at, frameSize));
        const float lowFrequencyLevel = levelOfSums / float(step);
        if (level <= minLevel || lowFrequencyLevel < minLowFrequencyShare * level ||
            !isVoiced(wave, at, frameSize))
            continue;
        ++voiced;
        sum += level;
        squares += level * level;
    }
    if (voiced * defaults.frameDuration < defaults.minSpeech) return std::nullopt;
    const float mean = sum / float(voiced), variance = squares / float(voiced) - mean * mean;
    // A hum has a pitch, too, but an even level. The level of a voice, even a newsreader's, varies by more
    // than an eighth of its mean. In the variance, which is squared, that is 1/64.
    if (variance < mean * mean / 64) return std::nullopt;
    return mean;
}

} // namespace

std::optional<Utterance> QuietSpeechDetector::feed(std::span<const float> samples, std::int64_t at,
                                                   bool othersSpeak) {
    std::vector<Utterance> completed =
        sensitiveSegmenter_.advanceSilence(at - sensitiveSegmenter_.position());
    std::ranges::move(sensitiveSegmenter_.feed(samples), std::back_inserter(completed));
    std::optional<Utterance> tooQuiet;
    for (Utterance& utterance : completed) {
        const float thresholdBefore = minThreshold();
        updateEvidence(utterance);
        const bool provesQuietMicrophone = minThreshold() < thresholdBefore;
        if (provesQuietMicrophone) tooQuiet = std::move(utterance);
    }
    // If no utterance is open, count the samples from here.
    if (sensitiveSegmenter_.completedUntil() == sensitiveSegmenter_.position())
        openUtteranceSamples_ = samplesWithOthers_ = 0;
    openUtteranceSamples_ += samples.size();
    if (othersSpeak) samplesWithOthers_ += samples.size();
    return tooQuiet;
}

std::optional<Utterance> QuietSpeechDetector::flush() {
    auto last = sensitiveSegmenter_.flush();
    const float thresholdBefore = minThreshold();
    if (last) updateEvidence(*last);
    return minThreshold() < thresholdBefore ? std::move(last) : std::nullopt;
}

bool QuietSpeechDetector::hasVoice(std::span<const float> samples) {
    return voiceLevel(samples, lowThreshold).has_value();
}

float QuietSpeechDetector::gain(std::span<const float> recording) {
    constexpr std::size_t second = 16'000, frameSize = 480;
    constexpr float faintest = 0.0001f;   // about three steps of 16-bit sound
    constexpr float clearVoice = 0.025f;  // the segmenter misses no part of a voice with this level
    constexpr float loudestVoice = 0.15f; // loud voices shouldn't exceed this level
    std::vector<float> voiceLevels;
    while (!recording.empty()) {
        const auto next = recording.first(std::min(second, recording.size()));
        recording = recording.subspan(next.size());
        float noise = SpeechSegmenter::rms(next);
        for (std::size_t at = 0; at + frameSize <= next.size(); at += frameSize)
            noise = std::min(noise, SpeechSegmenter::rms(next.subspan(at, frameSize)));
        // Only frames that are twice as loud as the background count. Even in a hall, speech drops to half
        // its level somewhere within a second, but a hum doesn't.
        // Birdsong and clattering dishes are higher than any voice. But voiceLevel() reduces the sound to
        // 4 kHz, where aliasing makes them seem lower. So half of the level must come from low frequencies.
        constexpr float minLowFrequencyShare = 0.5f;
        if (const auto voice = voiceLevel(next, std::max(faintest, 2 * noise), minLowFrequencyShare))
            voiceLevels.push_back(*voice);
    }
    if (voiceLevels.empty()) return 1;
    std::ranges::sort(voiceLevels);
    // One speaker may sit far away from the microphone and another close to it. In a fifth of the seconds
    // with a voice, it is quieter than `quietVoice`, and in another fifth, it is louder than `loudVoice`.
    const float quietVoice = voiceLevels[voiceLevels.size() / 5];
    const float loudVoice = voiceLevels[voiceLevels.size() * 4 / 5];
    // The loud voices decide how far the sound can be amplified. But the quiet voices must at least reach
    // `usualVoice`, and needn't get louder than `clearVoice`.
    const float minGain = usualVoice / quietVoice, maxGain = clearVoice / quietVoice;
    return std::max(1.0f, std::clamp(loudestVoice / loudVoice, minGain, maxGain));
}

float QuietSpeechDetector::minThreshold() const {
    const bool isMicrophoneTurnedDown = evidence_ >= enoughEvidence;
    return isMicrophoneTurnedDown ? lowThreshold : defaults.minThreshold;
}

void QuietSpeechDetector::updateEvidence(const Utterance& utterance) {
    constexpr int maxEvidence = 20; // so that the others' voices can outweigh it
    const bool othersSpoke = samplesWithOthers_ * 2 > openUtteranceSamples_; // during more than half of it
    openUtteranceSamples_ = samplesWithOthers_ = 0;
    const auto level = voiceLevel(utterance.samples, lowThreshold);
    if (!level) { // only noise
        if (evidence_ > nearlyEnough) --evidence_;
    } else if (othersSpoke) {
        evidence_ = std::max(evidence_ - 1, 0);
    } else if (*level < usualVoice) {
        evidence_ = std::min(evidence_ + evidenceOfSentence, maxEvidence);
    } else {
        evidence_ = 0; // the user's voice is loud enough
    }
}

} // namespace lavena
