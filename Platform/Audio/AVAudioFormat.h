#pragma once

#include <cstddef>
#include <string>

namespace platform {

/// How the samples of a buffer, a file or a device are laid out. A plain value.
struct AVAudioFormat {
    enum class SampleType { float32, float64, int16, int32 };

    double sampleRate = 0; ///< frames a second
    std::size_t channelCount = 0;
    SampleType sampleType = SampleType::float32;
    bool interleaved = false; ///< true: the channels alternate in one run; false: one run a channel

    bool operator==(const AVAudioFormat&) const = default;

    /// 32-bit float, one run a channel.
    static AVAudioFormat standard(double sampleRate, std::size_t channelCount) {
        return {sampleRate, channelCount};
    }

    /// False without a rate or channels, as for a machine without a microphone. Buffers and converters
    /// refuse such a format with AudioError::formatUnsupported.
    bool isValid() const {
        return sampleRate > 0 && sampleRate <= 3'072'000 && channelCount > 0 && channelCount <= 63;
    }

    std::size_t bytesPerSample() const;
    /// Bytes from one frame to the next in a channel's run: all channels when interleaved, else one sample.
    std::size_t bytesPerFrame() const { return bytesPerSample() * (interleaved ? channelCount : 1); }

    /// For log lines and error texts: "2 ch, 44100 Hz, Float32, deinterleaved".
    std::string description() const;
};

} // namespace platform
