#pragma once

#include <cstddef>
#include <string>

namespace platform {

/// The format of a buffer, a file or a device. Samples are 32-bit floats with a full scale of 1.
struct AVAudioFormat {
    double sampleRate = 0; ///< frames per second; a frame has one sample per channel
    std::size_t channelCount = 0;

    bool operator==(const AVAudioFormat&) const = default;

    static AVAudioFormat standard(double sampleRate, std::size_t channelCount) {
        return {sampleRate, channelCount};
    }

    /// Returns false if the rate or the number of channels is impossible. A machine without a microphone
    /// reports such a format. Buffers and converters reject it with AudioError::formatUnsupported.
    bool isValid() const {
        constexpr double maxSampleRate = 64 * 48'000; // far more than any recording has
        constexpr std::size_t maxChannels = 63;       // Resampler can't handle more
        return sampleRate >= 1000 && sampleRate <= maxSampleRate && channelCount > 0 &&
               channelCount <= maxChannels;
    }

    /// For logs and error messages: "2 ch, 44100 Hz".
    std::string description() const;
};

} // namespace platform
