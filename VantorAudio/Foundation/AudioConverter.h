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
/// their mean. Each call is independent: use AudioStream for sound that arrives in pieces.
///
/// Throws AudioConverterError, platform::AudioError for files, and platform::CancellationError.
class AudioConverter {
public:
    explicit AudioConverter(const platform::AVAudioFormat& targetFormat = {16000, 1}, bool debug = false)
        : targetFormat_(targetFormat), debug_(debug) {}
    explicit AudioConverter(double sampleRate, bool debug = false)
        : AudioConverter(platform::AVAudioFormat::standard(sampleRate, 1), debug) {}

    /// Converts an audio file. If the file breaks off or is damaged, returns the sound before that point.
    std::vector<float> resampleAudioFile(const platform::Path& file) const;
    /// Converts mono sound to the target's sample rate. If it already has this rate, returns it unchanged,
    /// except that invalid samples become silence.
    std::vector<float> resample(std::vector<float> samples, double sampleRate) const;
    /// Converts a buffer with any sample rate and number of channels.
    std::vector<float> resampleBuffer(const platform::AVAudioPCMBuffer& buffer) const;
    /// Like `resampleBuffer`, but converts to the sample rate of `format`. Always returns a single channel,
    /// usually the mean of the buffer's channels. The exception is a stereo buffer if `format` isn't mono:
    /// then only the first channel is returned. Buffers with more than two channels are resampled by linear
    /// interpolation, which is less accurate.
    std::vector<float> convertBuffer(const platform::AVAudioPCMBuffer& buffer,
                                     const platform::AVAudioFormat& format) const;

private:
    void log(const char* activity, double sourceSamples, std::size_t resultSamples) const;

    platform::AVAudioFormat targetFormat_;
    bool debug_; ///< logs each conversion
};

namespace AudioWAV {

/// Returns the content of a mono WAV file with 16-bit samples. `samples` are from -1 to 1, and louder ones
/// are clipped. With `normalize`, they are first scaled so that the loudest one is 1 or -1. Throws
/// AudioConverterError if the samples or their rate don't fit into a WAV file.
std::string data(std::span<const float> samples, double sampleRate, bool normalize);

} // namespace AudioWAV
} // namespace vantor
