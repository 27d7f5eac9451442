#include "LavenaCore/Calls/MicrophoneLevel.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <optional>
#include <utility>
#include <vector>

namespace lavena {

namespace {

constexpr SpeechSegmenter::Config defaults;
/// A voice of at least this level loses hardly a word to the usual threshold.
constexpr float usualVoice = 0.01f;

/// The pitch periods of human voices, in samples at 4 kHz.
constexpr std::size_t shortestPeriod = 10, longestPeriod = 57;

/// Returns whether the frame at that position has a pitch: the sound resembles itself one period earlier, but
/// not at every shorter distance. Keyboards, breath, fans and most creaks have none.
bool isVoiced(std::span<const float> wave, std::size_t at, std::size_t frame) {
    bool wasUnlike = false; // a rumble resembles itself at every short distance
    for (std::size_t period = 1; period <= longestPeriod; ++period) {
        float product = 0, energy = 0, energyBefore = 0;
        for (std::size_t i = at; i < at + frame; ++i) {
            product += wave[i] * wave[i - period];
            energy += wave[i] * wave[i];
            energyBefore += wave[i - period] * wave[i - period];
        }
        const float identical = std::sqrt(energy * energyBefore);
        if (product < 0.5f * identical) wasUnlike = true;
        if (wasUnlike && period >= shortestPeriod && product > 0.7f * identical) return true;
    }
    return false;
}

/// Returns the level of the voice, or nothing if there is less voice than an utterance needs. Only frames
/// count in which low frequencies make up at least `minLowFrequencyShare` of the level.
std::optional<float> voiceLevel(std::span<const float> samples, float quietest,
                                float minLowFrequencyShare = 0) {
    constexpr std::size_t step = 4, frame = 120; // 30 ms at 4 kHz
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
    // A hum has a pitch, too. But even a trained voice rises and falls by more than an eighth.
    if (variance < mean * mean / 64) return std::nullopt;
    return mean;
}

} // namespace

std::optional<Utterance> MicrophoneLevel::feed(std::span<const float> samples, std::int64_t at,
                                               bool othersSpeak) {
    std::optional<Utterance> missed;
    std::vector<Utterance> completed =
        sensitiveSegmenter_.advanceSilence(at - sensitiveSegmenter_.position());
    std::ranges::move(sensitiveSegmenter_.feed(samples), std::back_inserter(completed));
    for (Utterance& utterance : completed)
        if (lowersThreshold(utterance)) missed = std::move(utterance);
    if (sensitiveSegmenter_.returnedUntil() == sensitiveSegmenter_.position()) heard_ = heardWithOthers_ = 0;
    heard_ += samples.size();
    if (othersSpeak) heardWithOthers_ += samples.size();
    return missed;
}

std::optional<Utterance> MicrophoneLevel::flush() {
    auto last = sensitiveSegmenter_.flush();
    return last && lowersThreshold(*last) ? std::move(last) : std::nullopt;
}

bool MicrophoneLevel::hasVoice(std::span<const float> samples) {
    return voiceLevel(samples, quietest).has_value();
}

float MicrophoneLevel::gain(std::span<const float> recording) {
    constexpr std::size_t second = 16'000, frame = 480;
    constexpr float faintest = 0.0001f; // three steps of 16-bit sound
    // Noise that drowns parts of a voice of this level counts as speech itself, so nothing is cut out.
    constexpr float clearVoice = 0.025f, loudestVoice = 0.15f;
    std::vector<float> voices;
    while (!recording.empty()) {
        const auto next = recording.first(std::min(second, recording.size()));
        recording = recording.subspan(next.size());
        float noise = SpeechSegmenter::rms(next);
        for (std::size_t at = 0; at + frame <= next.size(); at += frame)
            noise = std::min(noise, SpeechSegmenter::rms(next.subspan(at, frame)));
        // Even in a hall, speech drops to half its level somewhere within a second. A hum doesn't, and isn't
        // counted between words either. Birds and dishes are higher than any voice, but seem to have a pitch
        // when reduced to 4 kHz, so the low frequencies must be strong. Live voices aren't held to that: a
        // tinny microphone has them only at times.
        if (const auto voice = voiceLevel(next, std::max(faintest, 2 * noise), 0.5f))
            voices.push_back(*voice);
    }
    if (voices.empty()) return 1;
    std::ranges::sort(voices);
    // One speaker may sit far away from the microphone, another close to it.
    const float quiet = voices[voices.size() / 5], loud = voices[voices.size() * 4 / 5];
    return std::max(1.0f, std::clamp(loudestVoice / loud, usualVoice / quiet, clearVoice / quiet));
}

/// Judges the utterance, and returns whether it lowers the threshold.
bool MicrophoneLevel::lowersThreshold(const Utterance& utterance) {
    const float before = minThreshold();
    judge(utterance, heardWithOthers_ * 2 > heard_);
    heard_ = heardWithOthers_ = 0;
    return minThreshold() < before;
}

float MicrophoneLevel::minThreshold() const { return evidence_ >= 4 ? quietest : defaults.minThreshold; }

void MicrophoneLevel::judge(const Utterance& utterance, bool isOfOthers) {
    const auto level = voiceLevel(utterance.samples, quietest);
    if (!level)
        evidence_ -= evidence_ > 2; // noise alone doesn't delay the detection
    else if (isOfOthers)
        evidence_ = std::max(evidence_ - 1, 0); // half as much: loudspeakers say nothing about the user
    else if (*level < usualVoice)
        evidence_ = std::min(evidence_ + 2, 20);
    else
        evidence_ = 0;
}

} // namespace lavena
