#include "Auralex/Audio/VoiceActivityDetector.h"

#include <algorithm>
#include <stdexcept>

namespace auralex {

VoiceActivityDetector::VoiceActivityDetector(int sampleRate, int frameLengthSamples, int frameOverlapSamples)
    : sampleRate(sampleRate),
      frameLengthSamples(frameLengthSamples),
      frameOverlapSamples(frameOverlapSamples) {
    if (sampleRate < 1 || frameLengthSamples < 1 || frameOverlapSamples < 0)
        throw std::invalid_argument("VoiceActivityDetector: invalid sample rate, frame length or overlap");
}

std::vector<VoiceActivityDetector::Range>
VoiceActivityDetector::calculateActiveChunks(std::span<const float> samples) const {
    std::vector<Range> chunks;
    const std::vector<bool> voice = voiceActivity(samples);
    for (std::size_t frame = 0; frame < voice.size(); ++frame) {
        if (!voice[frame]) continue;
        const std::int64_t start = voiceActivityIndexToAudioSampleIndex(static_cast<std::int64_t>(frame));
        const std::int64_t end = std::min(std::ssize(samples), start + frameLengthSamples);
        if (frame > 0 && voice[frame - 1]) {
            chunks.back().endIndex = end;
        } else {
            chunks.push_back({start, end});
        }
    }
    return chunks;
}

std::int64_t VoiceActivityDetector::voiceActivityIndexToAudioSampleIndex(std::int64_t frame) const {
    return frame * frameLengthSamples;
}

float VoiceActivityDetector::voiceActivityIndexToSeconds(std::int64_t frame) const {
    return static_cast<float>(voiceActivityIndexToAudioSampleIndex(frame)) / static_cast<float>(sampleRate);
}

std::optional<VoiceActivityDetector::Range>
VoiceActivityDetector::findLongestSilence(const std::vector<bool>& voiceActivity) const {
    std::optional<Range> longest;
    const auto begin = voiceActivity.begin(), end = voiceActivity.end();
    for (auto from = std::find(begin, end, false); from != end;) {
        const auto to = std::find(from, end, true);
        if (!longest || to - from > longest->endIndex - longest->startIndex)
            longest = Range{from - begin, to - begin};
        from = std::find(to, end, false);
    }
    return longest;
}

} // namespace auralex
