#pragma once

#include "Platform/Audio/AVAudioFormat.h"
#include "Platform/System/Error.h"
#include "Platform/System/Path.h"

#include <cstddef>
#include <span>
#include <string>
#include <vector>

namespace platform {
class AVAudioPCMBuffer;
}

namespace vantor {

class AudioConverterError : public platform::Error {
public:
    enum class Case { conversionFailed, failedToCreateConverter };
    explicit AudioConverterError(Case kind, const std::string& reason = "Unknown error");
    Case kind;
};

/// Turns any sound into the samples that models take: 16 kHz mono unless asked for something else. Of a
/// format with more channels, the first one is returned. Several channels become one as their mean. Each call
/// is a sound of its own; AudioStream is for one that comes in pieces.
///
/// Throws AudioConverterError, platform::AudioError for files, and platform::CancellationError.
class AudioConverter {
public:
    explicit AudioConverter(const platform::AVAudioFormat& targetFormat = {16000, 1}, bool debug = false)
        : targetFormat_(targetFormat), debug_(debug) {}
    explicit AudioConverter(double sampleRate, bool debug = false)
        : AudioConverter(platform::AVAudioFormat::standard(sampleRate, 1), debug) {}

    /// A file that breaks off gives what could be read.
    std::vector<float> resampleAudioFile(const platform::Path& file) const;
    /// Mono samples; unchanged when they have the target's rate.
    std::vector<float> resample(std::vector<float> samples, double sampleRate) const;
    std::vector<float> resampleBuffer(const platform::AVAudioPCMBuffer& buffer) const;
    /// To another format than the target's. From three channels on the result is mono, between two samples on
    /// a straight line.
    std::vector<float> convertBuffer(const platform::AVAudioPCMBuffer& buffer,
                                     const platform::AVAudioFormat& format) const;

private:
    void log(const char* activity, double frames, std::size_t samples) const;

    platform::AVAudioFormat targetFormat_;
    bool debug_; ///< a line in the log for each conversion
};

namespace AudioWAV {

/// A WAV file of 16-bit samples. `normalize` makes the loudest one as loud as can be. Throws
/// AudioConverterError for more than such a file can hold.
std::string data(std::span<const float> samples, double sampleRate, bool normalize);

} // namespace AudioWAV
} // namespace vantor
