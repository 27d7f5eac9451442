#pragma once

#include "Platform/Audio/AVAudioFormat.h"

#include <cstddef>
#include <vector>

namespace platform {

/// A buffer for `frameCapacity()` frames, of which the first `frameLength()` are in use. Copies are deep,
/// moves are cheap. Not thread-safe.
class AVAudioPCMBuffer {
public:
    /// All samples and the frame length are 0. Throws AudioError for an invalid format or an excessive size.
    AVAudioPCMBuffer(const AVAudioFormat& format, std::size_t frameCapacity);

    const AVAudioFormat& format() const { return format_; }
    std::size_t frameCapacity() const { return frameCapacity_; }
    std::size_t frameLength() const { return frameLength_; }
    /// Values above the capacity are reduced to it.
    void setFrameLength(std::size_t frames);

    /// The contiguous samples of one channel, which must exist.
    float* floatChannelData(std::size_t channel) { return samples_.data() + channel * frameCapacity_; }
    const float* floatChannelData(std::size_t channel) const {
        return samples_.data() + channel * frameCapacity_;
    }

    /// Returns the average of all channels, frame by frame.
    std::vector<float> mean() const;
    /// The same, but with more than two channels, amplified to the loudness of the loudest one: a voice is
    /// often in a single channel, such as the centre of a film or one of a laptop's microphones. If two
    /// channels cancel each other out, as with some laptops and wrong cables, returns the first one.
    std::vector<float> loudMean() const;

private:
    AVAudioFormat format_;
    std::size_t frameCapacity_ = 0;
    std::size_t frameLength_ = 0;
    std::vector<float> samples_; ///< one channel after the other
};

} // namespace platform
