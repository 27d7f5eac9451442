#include "Platform/Audio/AVAudioPCMBuffer.h"

#include "Platform/Audio/AudioError.h"

#include <algorithm>

namespace platform {

AVAudioPCMBuffer::AVAudioPCMBuffer(const AVAudioFormat& format, std::size_t frameCapacity)
    : format_(format), frameCapacity_(frameCapacity) {
    if (!format.isValid()) {
        throw AudioError(AudioError::Case::formatUnsupported,
                         "No audio buffer has this format: " + format.description());
    }
    if (frameCapacity > samples_.max_size() / format.channelCount) {
        throw AudioError(AudioError::Case::formatUnsupported,
                         "An audio buffer of this length doesn't fit into memory.");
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

} // namespace platform
