#include "LavenaCore/Calls/MicrophoneLevel.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <optional>
#include <utility>
#include <vector>

namespace lavena {

namespace {

constexpr SpeechSegmenter::Config usual;
/// From this level on a voice loses hardly a word to the usual threshold.
constexpr float usualVoice = 0.01f;

/// Of the voices that people have, in samples at 4 kHz.
constexpr std::size_t shortestPeriod = 10, longestPeriod = 57;

/// Whether the frame that begins there has a pitch: one period is like the next, and the sound between them
/// is not. Keys, breath, fans and most creaks have none.
bool isVoiced(std::span<const float> wave, std::size_t at, std::size_t frame) {
    bool wasUnlike = false; // a rumble is always like itself shortly before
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

/// How loud the voice in it is. None without as much of it as an utterance needs. Only moments count of whose
/// level so large a share is as deep as a voice.
std::optional<float> voiceLevel(std::span<const float> samples, float quietest, float deepShare = 0) {
    constexpr std::size_t step = 4, frame = 120; // 30 ms at 4 kHz
    std::vector<float> wave(samples.size() / step);
    for (std::size_t i = 0; i < wave.size() * step; ++i) wave[i / step] += samples[i];

    int voiced = 0;
    float sum = 0, squares = 0;
    for (std::size_t at = longestPeriod; at + frame <= wave.size(); at += frame) {
        const float level = SpeechSegmenter::rms(samples.subspan(at * step, frame * step));
        const float deep = SpeechSegmenter::rms(std::span(wave).subspan(at, frame)) / float(step);
        if (level <= quietest || deep < deepShare * level || !isVoiced(wave, at, frame)) continue;
        ++voiced;
        sum += level;
        squares += level * level;
    }
    if (voiced * usual.frameDuration < usual.minSpeech) return std::nullopt;
    const float mean = sum / float(voiced), variance = squares / float(voiced) - mean * mean;
    // What hums has a pitch, too. But even a trained voice rises and falls by more than an eighth.
    if (variance < mean * mean / 64) return std::nullopt;
    return mean;
}

} // namespace

std::optional<Utterance> MicrophoneLevel::hear(std::span<const float> samples, std::int64_t at,
                                               bool othersSpeak) {
    std::optional<Utterance> missed;
    std::vector<Utterance> completed = listener_.advanceSilence(at - listener_.position());
    std::ranges::move(listener_.feed(samples), std::back_inserter(completed));
    for (Utterance& utterance : completed)
        if (showsQuiet(utterance)) missed = std::move(utterance);
    if (listener_.returnedUntil() == listener_.position()) heard_ = heardWithOthers_ = 0;
    heard_ += samples.size();
    if (othersSpeak) heardWithOthers_ += samples.size();
    return missed;
}

std::optional<Utterance> MicrophoneLevel::flush() {
    auto last = listener_.flush();
    return last && showsQuiet(*last) ? std::move(last) : std::nullopt;
}

bool MicrophoneLevel::hasVoice(std::span<const float> samples) {
    return voiceLevel(samples, quietest).has_value();
}

float MicrophoneLevel::gain(std::span<const float> recording) {
    constexpr std::size_t second = 16'000, frame = 480;
    constexpr float faintest = 0.0001f; // three steps of 16 bits
    // Noise that would drown parts of a voice is at this level loud enough to pass for speech itself.
    constexpr float clearVoice = 0.025f, loudestVoice = 0.15f;
    std::vector<float> voices;
    while (!recording.empty()) {
        const auto next = recording.first(std::min(second, recording.size()));
        recording = recording.subspan(next.size());
        float noise = SpeechSegmenter::rms(next);
        for (std::size_t at = 0; at + frame <= next.size(); at += frame)
            noise = std::min(noise, SpeechSegmenter::rms(next.subspan(at, frame)));
        // Somewhere in a second speech is half as loud, also in a hall. What hums isn't, and doesn't count
        // between words either. Birds and dishes are higher than any voice, but what 4 kHz leave of them
        // seems to have a pitch. A live voice isn't held to that: in a tinny microphone only some of its
        // moments are deep.
        if (const auto voice = voiceLevel(next, std::max(faintest, 2 * noise), 0.5f))
            voices.push_back(*voice);
    }
    if (voices.empty()) return 1;
    std::ranges::sort(voices);
    // One speaker may sit far away from the microphone, another close to it.
    const float quiet = voices[voices.size() / 5], loud = voices[voices.size() * 4 / 5];
    return std::max(1.0f, std::clamp(loudestVoice / loud, usualVoice / quiet, clearVoice / quiet));
}

/// Whether it lowers the threshold.
bool MicrophoneLevel::showsQuiet(const Utterance& utterance) {
    const float before = minThreshold();
    judge(utterance, heardWithOthers_ * 2 > heard_);
    heard_ = heardWithOthers_ = 0;
    return minThreshold() < before;
}

float MicrophoneLevel::minThreshold() const { return evidence_ >= 4 ? quietest : usual.minThreshold; }

void MicrophoneLevel::judge(const Utterance& utterance, bool isOfOthers) {
    const auto level = voiceLevel(utterance.samples, quietest);
    if (!level)
        evidence_ -= evidence_ > 2; // noises alone keep no user from being noticed
    else if (isOfOthers)
        evidence_ = std::max(evidence_ - 1, 0); // half as much: his loudspeakers tell nothing about him
    else if (*level < usualVoice)
        evidence_ = std::min(evidence_ + 2, 20);
    else
        evidence_ = 0;
}

} // namespace lavena
