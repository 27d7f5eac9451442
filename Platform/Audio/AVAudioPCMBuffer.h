#pragma once

#include "Platform/Audio/AVAudioFormat.h"

#include <cstddef>
#include <vector>

namespace platform {

/// Holds the samples of up to frameCapacity() frames, of which the first frameLength() are in use. Copies are
/// deep. Not thread-safe.
class AVAudioPCMBuffer {
public:
    /// Creates a buffer that contains silence and has a frame length of 0. Throws AudioError for an invalid
    /// format or an impossible size.
    AVAudioPCMBuffer(const AVAudioFormat& format, std::size_t frameCapacity);

    const AVAudioFormat& format() const { return format_; }
    std::size_t frameCapacity() const { return frameCapacity_; }
    std::size_t frameLength() const { return frameLength_; }
    /// Values above the capacity are reduced to it.
    void setFrameLength(std::size_t frames);

    /// Returns the samples of one channel, one after the other. The channel must exist.
    float* floatChannelData(std::size_t channel) { return samples_.data() + channel * frameCapacity_; }
    const float* floatChannelData(std::size_t channel) const {
        return samples_.data() + channel * frameCapacity_;
    }

    /// Returns the average of all channels, frame by frame.
    std::vector<float> mean() const;
    /// Returns the average of all channels, but about as loud as the channels themselves. A voice is often in
    /// a single channel, such as the centre of a film or one of a laptop's microphones, and the plain average
    /// would be much quieter.
    ///
    /// With three or more channels, amplifies the average to the loudness of the loudest channel. The average
    /// of two channels is loud enough. Only if they cancel each other out, as with some laptops and wrong
    /// cables, returns the first channel.
    std::vector<float> meanKeepingLoudness() const;

private:
    AVAudioFormat format_;
    std::size_t frameCapacity_ = 0;
    std::size_t frameLength_ = 0;
    std::vector<float> samples_; ///< all samples of one channel, then those of the next
};

} // namespace platform
