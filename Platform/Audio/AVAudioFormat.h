#pragma once

#include <cstddef>
#include <string>

namespace platform {

/// What the sound of a buffer, a file or a device is like. Samples are 32-bit floats, 1 being full scale. A
/// plain value.
struct AVAudioFormat {
    double sampleRate = 0; ///< frames a second
    std::size_t channelCount = 0;

    bool operator==(const AVAudioFormat&) const = default;

    static AVAudioFormat standard(double sampleRate, std::size_t channelCount) {
        return {sampleRate, channelCount};
    }

    /// False without channels or with a rate that no sound has, as for a machine without a microphone.
    /// Buffers and converters refuse such a format with AudioError::formatUnsupported.
    bool isValid() const {
        return sampleRate >= 1000 && sampleRate <= 3'072'000 && channelCount > 0 && channelCount <= 63;
    }

    /// For log lines and error texts: "2 ch, 44100 Hz".
    std::string description() const;
};

} // namespace platform
