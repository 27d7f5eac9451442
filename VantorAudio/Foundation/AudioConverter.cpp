#include "VantorAudio/Foundation/AudioConverter.h"

#include "Platform/Audio/AudioError.h"
#include "Platform/Audio/SampleReader.h"
#include "Platform/Tasks/Cancellation.h"
#include "VantorAudio/Foundation/AppLogger.h"

#include <fmt/format.h>

#include <algorithm>
#include <bit>
#include <cmath>

namespace vantor {

using platform::AudioError;
using platform::AVAudioFormat;
using platform::AVAudioPCMBuffer;
using Case = AudioConverterError::Case;

namespace {

constexpr std::size_t sliceSize = 1 << 20; ///< samples to convert before checking for cancellation again

const AppLogger& logger() {
    static const AppLogger instance("AudioConverter");
    return instance;
}

std::string textOf(Case kind, const std::string& reason) {
    return kind == Case::conversionFailed ? "Audio conversion failed: " + reason
                                          : "Failed to create audio converter";
}

/// Converts a complete recording to another sample rate.
std::vector<float> resampled(std::span<const float> samples, double sourceRate, double targetRate) {
    if (!AVAudioFormat::standard(sourceRate, 1).isValid())
        throw AudioConverterError(Case::failedToCreateConverter);
    try {
        platform::SampleConverter converter(targetRate);
        std::vector<float> result;
        // The result may be a little longer than expected.
        result.reserve(std::size_t(double(samples.size()) * targetRate / sourceRate) + 4096);
        while (!samples.empty()) {
            platform::checkCancellation();
            const auto slice = samples.first(std::min(samples.size(), sliceSize));
            converter.convert(slice, sourceRate, result);
            samples = samples.subspan(slice.size());
        }
        converter.finish(result);
        return result;
    } catch (const AudioError& error) {
        if (error.kind == AudioError::Case::formatUnsupported)
            throw AudioConverterError(Case::failedToCreateConverter);
        throw AudioConverterError(Case::conversionFailed, error.what());
    }
}

/// Resamples by linear interpolation. `step` is the distance between two results, in samples of the source.
std::vector<float> resampledLinearly(const std::vector<float>& samples, double step) {
    std::vector<float> result(std::size_t(double(samples.size()) / step));
    for (std::size_t i = 0; i < result.size(); ++i) {
        const double position = step * double(i);
        const auto before = std::min(std::size_t(position), samples.size() - 1);
        const auto after = std::min(before + 1, samples.size() - 1);
        const float fraction = float(position - double(before));
        result[i] =
            before == after ? samples[before] : (1 - fraction) * samples[before] + fraction * samples[after];
    }
    return result;
}

} // namespace

AudioConverterError::AudioConverterError(Case errorKind, const std::string& reason)
    : Error(textOf(errorKind, reason)), kind(errorKind) {}

void AudioConverter::log(const char* activity, double sourceSamples, std::size_t resultSamples) const {
    if (debug_)
        logger().debug(fmt::format("{}: {:.0f} samples → {} samples, ratio: {}", activity, sourceSamples,
                                   resultSamples, double(resultSamples) / std::max(sourceSamples, 1.0)));
}

std::vector<float> AudioConverter::resampleAudioFile(const platform::Path& path) const {
    platform::SampleReader reader(path, targetFormat_.sampleRate);
    std::vector<float> samples;
    reader.read(samples); // throws if nothing at all can be read
    try {
        while (!reader.isAtEnd()) reader.read(samples);
        if (reader.isTruncated()) logger().warning(path.string() + " is truncated; its end is missing");
    } catch (const AudioError& error) {
        // The file is damaged. What could be read before is better than nothing.
        logger().warning(error.what());
    }
    log("Audio resample", double(reader.file().estimatedLength()), samples.size());
    return samples;
}

std::vector<float> AudioConverter::resample(std::vector<float> samples, double sampleRate) const {
    if (samples.empty()) return samples;
    if (sampleRate == targetFormat_.sampleRate) {
        platform::replaceInvalidSamples(samples);
        return samples;
    }
    auto result = resampled(samples, sampleRate, targetFormat_.sampleRate);
    log("Audio resample", double(samples.size()), result.size());
    return result;
}

std::vector<float> AudioConverter::resampleBuffer(const AVAudioPCMBuffer& buffer) const {
    return convertBuffer(buffer, targetFormat_);
}

std::vector<float> AudioConverter::convertBuffer(const AVAudioPCMBuffer& buffer,
                                                 const AVAudioFormat& format) const {
    const AVAudioFormat& source = buffer.format();
    if (buffer.frameLength() == 0) return {};
    if (source.channelCount <= 2) {
        const float* const firstChannel = buffer.floatChannelData(0);
        const bool mixesChannels = format.channelCount == 1;
        const auto channel =
            mixesChannels ? buffer.mean() : std::vector(firstChannel, firstChannel + buffer.frameLength());
        const auto samples = resampled(channel, source.sampleRate, format.sampleRate);
        log("Audio conversion", double(buffer.frameLength()), samples.size());
        return samples;
    }
    // More than two channels are always mixed to one, and resampled by linear interpolation.
    if (debug_)
        logger().debug(fmt::format("Manual resampling: {} channels → mono, {}Hz → {}Hz", source.channelCount,
                                   source.sampleRate, format.sampleRate));
    auto mono = buffer.mean();
    platform::replaceInvalidSamples(mono);
    if (source.sampleRate == format.sampleRate) return mono;
    return resampledLinearly(mono, source.sampleRate / format.sampleRate);
}

std::string AudioWAV::data(std::span<const float> samples, double sampleRate, bool normalize) {
    // The header of a WAV file has 44 bytes. One of its fields is the number of bytes after this field: 36 of
    // the header, and those of the samples. The fields have 32 bits.
    constexpr std::size_t headerBytes = 44;
    constexpr double maxFieldValue = 4294967295.0;
    const std::size_t bytes = samples.size() * 2;
    if (double(bytes) + 36 > maxFieldValue || !(sampleRate >= 0 && sampleRate * 2 <= maxFieldValue))
        throw AudioConverterError(Case::conversionFailed, "length or sample rate out of range for WAV");

    std::string file;
    file.reserve(headerBytes + bytes);
    const auto append = [&file](auto number) {
        static_assert(std::endian::native == std::endian::little);
        file.append(reinterpret_cast<const char*>(&number), sizeof number);
    };
    file += "RIFF";
    append(std::uint32_t(bytes + 36)); // bytes after this field
    file += "WAVEfmt ";
    append(std::uint32_t(16)); // bytes in this part of the header
    append(std::uint16_t(1));  // integer samples
    append(std::uint16_t(1));  // channels
    append(std::uint32_t(sampleRate));
    append(std::uint32_t(sampleRate * 2)); // bytes per second
    append(std::uint16_t(2));              // bytes per frame
    append(std::uint16_t(16));             // bits per sample
    file += "data";
    append(std::uint32_t(bytes));

    float peak = 0;
    if (normalize)
        for (const float sample : samples) peak = std::max(peak, std::abs(sample));
    for (float sample : samples) {
        if (peak > 0) sample /= peak;
        const float clipped = sample < 1 ? std::max(sample, -1.0f) : 1; // NaN becomes 1
        append(std::int16_t(clipped * 32767));
    }
    return file;
}

} // namespace vantor
