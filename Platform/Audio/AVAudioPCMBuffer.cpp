#include "Platform/Audio/AVAudioPCMBuffer.h"

#include "Platform/Audio/AudioError.h"

#include <algorithm>
#include <utility>

namespace platform {

AVAudioPCMBuffer::AVAudioPCMBuffer(const AVAudioFormat& format, std::size_t frameCapacity)
    : format_(format), frameCapacity_(frameCapacity) {
    if (!format.isValid()) {
        throw AudioError(AudioError::Case::formatUnsupported,
                         "No audio buffer has this format: " + format.description());
    }
    const std::size_t frameBytes = format.channelCount * format.bytesPerSample();
    if (frameCapacity > storage_.max_size() / frameBytes) {
        throw AudioError(AudioError::Case::formatUnsupported,
                         "An audio buffer of this length doesn't fit into memory.");
    }
    storage_.resize(frameCapacity * frameBytes);
}

void AVAudioPCMBuffer::setFrameLength(std::size_t frames) { frameLength_ = std::min(frames, frameCapacity_); }

const float* AVAudioPCMBuffer::floatChannelData(std::size_t channel) const {
    if (format_.sampleType != AVAudioFormat::SampleType::float32 || channel >= format_.channelCount)
        return nullptr;
    return format_.interleaved ? reinterpret_cast<const float*>(data()) + channel
                               : reinterpret_cast<const float*>(data(channel));
}

float* AVAudioPCMBuffer::floatChannelData(std::size_t channel) {
    return const_cast<float*>(std::as_const(*this).floatChannelData(channel));
}

} // namespace platform
