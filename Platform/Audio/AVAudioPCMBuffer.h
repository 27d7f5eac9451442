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

    /// The samples of one channel that there is, one after the other.
    float* floatChannelData(std::size_t channel) { return samples_.data() + channel * frameCapacity_; }
    const float* floatChannelData(std::size_t channel) const {
        return samples_.data() + channel * frameCapacity_;
    }

    /// The plain average of all channels, frame by frame.
    std::vector<float> mean() const;
    /// The same, but of more than two channels as loud as the loudest of them: a voice often stands in one,
    /// in the centre of a film or before one of a laptop's microphones. Of two that cancel each other, as
    /// those of some laptops and of wrong cables do, it is the first.
    std::vector<float> loudMean() const;

private:
    AVAudioFormat format_;
    std::size_t frameCapacity_ = 0;
    std::size_t frameLength_ = 0;
    std::vector<float> samples_; ///< one run a channel
};

} // namespace platform
