#pragma once

#include "Platform/Audio/AVAudioFormat.h"

#include <cstddef>
#include <vector>

namespace platform {

/// A run of frames in memory: room for `frameCapacity()` frames, of which the first `frameLength()` hold
/// sound. A value: copies are deep, moves are cheap. Not for use by two threads at once.
class AVAudioPCMBuffer {
public:
    /// All samples zero, frame length 0. Throws AudioError when the format is not valid.
    AVAudioPCMBuffer(const AVAudioFormat& format, std::size_t frameCapacity);

    const AVAudioFormat& format() const { return format_; }
    std::size_t frameCapacity() const { return frameCapacity_; }
    std::size_t frameLength() const { return frameLength_; }
    /// At most the capacity; more is cut to it.
    void setFrameLength(std::size_t frames);

    /// The samples of one channel, from the first frame on, `stride()` floats apart. nullptr when the samples
    /// are no 32-bit floats or there is no such channel.
    float* floatChannelData(std::size_t channel);
    const float* floatChannelData(std::size_t channel) const;
    std::size_t stride() const { return format_.interleaved ? format_.channelCount : 1; }

    /// The memory behind a channel whatever its sample type; interleaved buffers have one run, channel 0.
    std::byte* data(std::size_t channel = 0) { return storage_.data() + channel * runBytes(); }
    const std::byte* data(std::size_t channel = 0) const { return storage_.data() + channel * runBytes(); }

private:
    std::size_t runBytes() const { return frameCapacity_ * format_.bytesPerFrame(); }

    AVAudioFormat format_;
    std::size_t frameCapacity_ = 0;
    std::size_t frameLength_ = 0;
    std::vector<std::byte> storage_;
};

} // namespace platform
