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

/// Converts any sound to the samples that models need, by default 16 kHz mono. Mixes several channels to
/// their mean; if the target format has more than one, returns only the first. Each call is independent: use
/// AudioStream for sound that arrives in pieces.
///
/// Throws AudioConverterError, platform::AudioError for files, and platform::CancellationError.
class AudioConverter {
public:
    explicit AudioConverter(const platform::AVAudioFormat& targetFormat = {16000, 1}, bool debug = false)
        : targetFormat_(targetFormat), debug_(debug) {}
    explicit AudioConverter(double sampleRate, bool debug = false)
        : AudioConverter(platform::AVAudioFormat::standard(sampleRate, 1), debug) {}

    /// If the file is truncated, returns what could be read.
    std::vector<float> resampleAudioFile(const platform::Path& file) const;
    /// Resamples mono sound, unless it already has the target's rate.
    std::vector<float> resample(std::vector<float> samples, double sampleRate) const;
    std::vector<float> resampleBuffer(const platform::AVAudioPCMBuffer& buffer) const;
    /// Converts to another format than the target's. With three or more channels, the result is mono and
    /// linearly interpolated.
    std::vector<float> convertBuffer(const platform::AVAudioPCMBuffer& buffer,
                                     const platform::AVAudioFormat& format) const;

private:
    void log(const char* activity, double frames, std::size_t samples) const;

    platform::AVAudioFormat targetFormat_;
    bool debug_; ///< logs each conversion
};

namespace AudioWAV {

/// Returns a WAV file with 16-bit samples. `normalize` scales them to the full range. Throws
/// AudioConverterError if there are too many for a WAV file.
std::string data(std::span<const float> samples, double sampleRate, bool normalize);

} // namespace AudioWAV
} // namespace vantor
