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
/// All levels are root mean squares of the samples, from 0 to 1. A voice of at least this level loses hardly
/// a word with the segmenter's usual threshold.
constexpr float usualVoice = 0.01f;

/// The pitch of human voices is between 400 and 70 Hz. These are the lengths of one vibration, in samples at
/// 4 kHz.
constexpr std::size_t shortestPeriod = 10, longestPeriod = 57;

/// Returns whether the frame at that position has a pitch. It has one if the sound resembles itself one
/// vibration earlier, but not at every shorter distance. Keyboards, breath, fans and most creaks have no
/// pitch.
bool isVoiced(std::span<const float> wave, std::size_t at, std::size_t frame) {
    bool wasUnlike = false; // stays false for a rumble, which resembles itself at every short distance
    for (std::size_t period = 1; period <= longestPeriod; ++period) {
        float product = 0, energy = 0, energyBefore = 0;
        for (std::size_t i = at; i < at + frame; ++i) {
            product += wave[i] * wave[i - period];
            energy += wave[i] * wave[i];
            energyBefore += wave[i - period] * wave[i - period];
        }
        // `product` reaches this value if both stretches have the same shape. Above 0.7 of it, they count as
        // alike, and below 0.5 as unlike.
        const float identical = std::sqrt(energy * energyBefore);
        if (product < 0.5f * identical) wasUnlike = true;
        if (wasUnlike && period >= shortestPeriod && product > 0.7f * identical) return true;
    }
    return false;
}

/// Returns the level of the voice in the samples, or nothing if there is less voice than an utterance needs.
/// A frame counts as voice if it has a pitch and is louder than `quietest`. In addition, low frequencies must
/// make up at least `minLowFrequencyShare` of its level.
std::optional<float> voiceLevel(std::span<const float> samples, float quietest,
                                float minLowFrequencyShare = 0) {
    constexpr std::size_t step = 4, frame = 120; // 30 ms at 4 kHz
    // Adding up every four samples reduces the sound from 16 kHz to 4 kHz, which is enough to find the pitch.
    std::vector<float> wave(samples.size() / step);
    for (std::size_t i = 0; i < wave.size() * step; ++i) wave[i / step] += samples[i];

    int voiced = 0;
    float sum = 0, squares = 0;
    for (std::size_t at = longestPeriod; at + frame <= wave.size(); at += frame) {
        const float level = SpeechSegmenter::rms(samples.subspan(at * step, frame * step));
        const float lowFrequencyLevel =
            SpeechSegmenter::rms(std::span(wave).subspan(at, frame)) / float(step);
        if (level <= quietest || lowFrequencyLevel < minLowFrequencyShare * level ||
            !isVoiced(wave, at, frame))
            continue;
        ++voiced;
        sum += level;
        squares += level * level;
    }
    if (voiced * defaults.frameDuration < defaults.minSpeech) return std::nullopt;
    const float mean = sum / float(voiced), variance = squares / float(voiced) - mean * mean;
    // A hum has a pitch, too, but an even level. The level of a voice, even a trained one, varies by more
    // than an eighth of its mean. In the variance, which is squared, that is 1/64.
    if (variance < mean * mean / 64) return std::nullopt;
    return mean;
}

} // namespace

std::optional<Utterance> QuietSpeechDetector::feed(std::span<const float> samples, std::int64_t at,
                                                   bool othersSpeak) {
    std::optional<Utterance> missed;
    std::vector<Utterance> completed =
        sensitiveSegmenter_.advanceSilence(at - sensitiveSegmenter_.position());
    std::ranges::move(sensitiveSegmenter_.feed(samples), std::back_inserter(completed));
    for (Utterance& utterance : completed)
        if (updateThreshold(utterance)) missed = std::move(utterance);
    // If no utterance is open, count the samples from here.
    if (sensitiveSegmenter_.completedUntil() == sensitiveSegmenter_.position())
        openSamples_ = openSamplesWithOthers_ = 0;
    openSamples_ += samples.size();
    if (othersSpeak) openSamplesWithOthers_ += samples.size();
    return missed;
}

std::optional<Utterance> QuietSpeechDetector::flush() {
    auto last = sensitiveSegmenter_.flush();
    return last && updateThreshold(*last) ? std::move(last) : std::nullopt;
}

bool QuietSpeechDetector::hasVoice(std::span<const float> samples) {
    return voiceLevel(samples, quietest).has_value();
}

float QuietSpeechDetector::gain(std::span<const float> recording) {
    constexpr std::size_t second = 16'000, frame = 480;
    constexpr float faintest = 0.0001f; // about three steps of 16-bit sound
    // From the level `clearVoice` on, the segmenter takes no part of a voice for silence: noise that is loud
    // enough to hide a part of it counts as speech itself. `loudestVoice` is the level that loud voices
    // shouldn't exceed.
    constexpr float clearVoice = 0.025f, loudestVoice = 0.15f;
    std::vector<float> voiceLevels;
    while (!recording.empty()) {
        const auto next = recording.first(std::min(second, recording.size()));
        recording = recording.subspan(next.size());
        float noise = SpeechSegmenter::rms(next);
        for (std::size_t at = 0; at + frame <= next.size(); at += frame)
            noise = std::min(noise, SpeechSegmenter::rms(next.subspan(at, frame)));
        // Only frames that are twice as loud as the background count. Even in a hall, speech drops to half
        // its level somewhere within a second, but a hum doesn't.
        // Low frequencies must make up half of the level. Birdsong and clattering dishes are higher than any
        // voice, but seem to have a pitch when reduced to 4 kHz. Live sound needn't have low frequencies,
        // because tinny microphones often lose them.
        if (const auto voice = voiceLevel(next, std::max(faintest, 2 * noise), 0.5f))
            voiceLevels.push_back(*voice);
    }
    if (voiceLevels.empty()) return 1;
    std::ranges::sort(voiceLevels);
    // One speaker may sit far away from the microphone and another close to it. In a fifth of the seconds
    // with a voice, it is quieter than `quiet`, and in another fifth, it is louder than `loud`.
    const float quiet = voiceLevels[voiceLevels.size() / 5], loud = voiceLevels[voiceLevels.size() * 4 / 5];
    // Make the quiet voices clear, unless that makes the loud ones too loud. But always raise the quiet
    // voices to the usual level.
    return std::max(1.0f, std::clamp(loudestVoice / loud, usualVoice / quiet, clearVoice / quiet));
}

/// Takes the utterance into account, and returns whether it lowers the threshold.
bool QuietSpeechDetector::updateThreshold(const Utterance& utterance) {
    const float before = minThreshold();
    // The utterance counts as the others' if they spoke during more than half of it.
    updateEvidence(utterance, openSamplesWithOthers_ * 2 > openSamples_);
    openSamples_ = openSamplesWithOthers_ = 0;
    return minThreshold() < before;
}

float QuietSpeechDetector::minThreshold() const { return evidence_ >= 4 ? quietest : defaults.minThreshold; }

/// Updates the evidence for a quiet microphone. A quiet sentence of the user adds 2, and one of usual
/// loudness sets it back to 0. The others' voices take away 1. So does noise, but never below 2, so that it
/// doesn't delay the detection.
void QuietSpeechDetector::updateEvidence(const Utterance& utterance, bool isOfOthers) {
    const auto level = voiceLevel(utterance.samples, quietest);
    if (!level)
        evidence_ -= evidence_ > 2;
    else if (isOfOthers)
        evidence_ = std::max(evidence_ - 1, 0);
    else if (*level < usualVoice)
        evidence_ = std::min(evidence_ + 2, 20);
    else
        evidence_ = 0;
}

} // namespace lavena
