#include "Platform/Audio/AVAudioPCMBuffer.h"

#include "Platform/Audio/AudioError.h"

#include <algorithm>
#include <cmath>
#include <span>

namespace platform {

namespace {

/// Returns the sum of the squares, which measures loudness.
float energy(std::span<const float> samples) {
    float sum = 0;
    for (const float sample : samples) sum += sample * sample;
    return sum;
}

} // namespace

AVAudioPCMBuffer::AVAudioPCMBuffer(const AVAudioFormat& format, std::size_t frameCapacity)
    : format_(format), frameCapacity_(frameCapacity) {
    if (!format.isValid()) {
        throw AudioError(AudioError::Case::formatUnsupported,
                         "Unsupported audio format: " + format.description());
    }
    if (frameCapacity > samples_.max_size() / format.channelCount) {
        throw AudioError(AudioError::Case::formatUnsupported, "The audio buffer is too large.");
    }
    samples_.resize(frameCapacity * format.channelCount);
}

void AVAudioPCMBuffer::setFrameLength(std::size_t frames) { frameLength_ = std::min(frames, frameCapacity_); }

std::vector<float> AVAudioPCMBuffer::mean() const {
    std::vector<float> mean(floatChannelData(0), floatChannelData(0) + frameLength_);
    if (format_.channelCount == 1) return mean;
    for (std::size_t channel = 1; channel < format_.channelCount; ++channel) {
        const float* samples = floatChannelData(channel);
        for (std::size_t frame = 0; frame < frameLength_; ++frame) mean[frame] += samples[frame];
    }
    const float share = 1 / static_cast<float>(format_.channelCount);
    for (float& sample : mean) sample *= share;
    return mean;
}

std::vector<float> AVAudioPCMBuffer::meanKeepingLoudness() const {
    std::vector<float> mean = this->mean();
    if (format_.channelCount == 1) return mean;
    // Works in blocks of 50 ms: each channel may be a microphone, and the next speaker closer to another one.
    const auto blockLength = static_cast<std::size_t>(format_.sampleRate / 20);
    for (std::size_t at = 0; at < mean.size(); at += blockLength) {
        const std::span samples(mean.data() + at, std::min(blockLength, mean.size() - at));
        float maxEnergy = 0; // of the loudest channel
        for (std::size_t channel = 0; channel < format_.channelCount; ++channel)
            maxEnergy = std::max(maxEnergy, energy({floatChannelData(channel) + at, samples.size()}));
        if (maxEnergy == 0) continue;
        if (format_.channelCount == 2) {
            // The average of two unrelated channels has at least a quarter of the louder one's energy. If
            // less than a sixteenth is left, the channels cancel each other out. They are equally loud then,
            // so the first one will do.
            if (energy(samples) < maxEnergy / 16)
                std::copy_n(floatChannelData(0) + at, samples.size(), samples.begin());
            continue;
        }
        // The limit of 16 prevents extreme amplification if the channels cancel each other out.
        const float gain = std::min(std::sqrt(maxEnergy / energy(samples)), 16.0f);
        for (float& sample : samples) sample *= gain;
    }
    return mean;
}

} // namespace platform
