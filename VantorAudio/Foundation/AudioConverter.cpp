#include "VantorAudio/Foundation/AudioConverter.h"

#include "Platform/Audio/AVAudioConverter.h"
#include "Platform/Audio/AVAudioFile.h"
#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/Audio/AudioError.h"
#include "Platform/Tasks/Cancellation.h"
#include "VantorAudio/Foundation/AppLogger.h"

#include <fmt/format.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <optional>
#include <utility>

namespace vantor {

using platform::AudioError;
using platform::AVAudioFormat;
using platform::AVAudioPCMBuffer;
using Case = AudioConverterError::Case;

namespace {

constexpr std::size_t sliceFrames = 1 << 20;

const AppLogger& logger() {
    static const AppLogger instance("AudioConverter");
    return instance;
}

std::string textOf(Case kind, const std::string& reason) {
    switch (kind) {
    case Case::conversionFailed:
        return "Audio conversion failed: " + reason;
    case Case::failedToCreateConverter:
        return "Failed to create audio converter";
    case Case::failedToCreateBuffer:
        break;
    }
    return "Failed to create conversion buffer";
}

void appendFirstChannel(const AVAudioPCMBuffer& buffer, std::vector<float>& samples) {
    const float* channel = buffer.floatChannelData(0);
    if (!channel) throw AudioConverterError(Case::failedToCreateBuffer);
    for (std::size_t i = 0; i < buffer.frameLength(); ++i) samples.push_back(channel[i * buffer.stride()]);
}

std::vector<float> meanOfChannels(const AVAudioPCMBuffer& buffer) {
    const std::size_t channels = buffer.format().channelCount;
    std::vector<float> mean(buffer.frameLength());
    for (std::size_t c = 0; c < channels; ++c) {
        const float* channel = buffer.floatChannelData(c);
        if (!channel) throw AudioConverterError(Case::failedToCreateBuffer);
        for (std::size_t i = 0; i < mean.size(); ++i) mean[i] += channel[i * buffer.stride()];
    }
    for (float& sample : mean) sample *= 1 / float(channels);
    return mean;
}

std::vector<float> resampledLinearly(const std::vector<float>& samples, double step) {
    std::vector<float> result(std::size_t(double(samples.size()) / step));
    for (std::size_t i = 0; i < result.size(); ++i) {
        const double position = step * double(i);
        const auto before = std::min(std::size_t(position), samples.size() - 1);
        const auto after = std::min(before + 1, samples.size() - 1);
        const float part = float(position - double(before));
        result[i] = before == after ? samples[before] : (1 - part) * samples[before] + part * samples[after];
    }
    return result;
}

} // namespace

AudioConverterError::AudioConverterError(Case why, const std::string& reason)
    : Error(textOf(why, reason)), kind(why) {}

std::vector<float> AudioConverter::convert(const char* activity, const AVAudioFormat& source,
                                           const AVAudioFormat& target, double frames,
                                           const NextBuffer& next) const {
    std::optional<platform::AVAudioConverter> converter;
    try {
        converter.emplace(source, target);
    } catch (const AudioError&) {
        throw AudioConverterError(Case::failedToCreateConverter);
    }
    const double expected = std::ceil(target.sampleRate / source.sampleRate * frames);
    AVAudioPCMBuffer output(target, std::size_t(std::clamp(expected + 4096, 4096.0, double(sliceFrames))));
    std::vector<float> samples;
    // The number comes from a file's header, which may promise anything.
    samples.reserve(std::size_t(std::clamp(expected, 0.0, double(64 * sliceFrames))) + 4096);
    using Input = platform::AVAudioConverter::Input;
    for (auto status = platform::AVAudioConverter::OutputStatus::haveData;
         status != platform::AVAudioConverter::OutputStatus::endOfStream;) {
        try {
            status = converter->convert(output, [&]() -> Input {
                platform::checkCancellation();
                const AVAudioPCMBuffer* buffer = next();
                if (!buffer) return {};
                return {platform::AVAudioConverter::InputStatus::haveData, buffer};
            });
        } catch (const AudioError& error) {
            throw AudioConverterError(Case::conversionFailed, error.what());
        }
        appendFirstChannel(output, samples);
    }
    if (debug_)
        logger().debug(fmt::format("{}: {:.0f} samples → {} samples, ratio: {}", activity, frames,
                                   samples.size(), double(samples.size()) / std::max(frames, 1.0)));
    return samples;
}

std::vector<float> AudioConverter::resampleAudioFile(const platform::Path& path) const {
    platform::AVAudioFile file(path);
    const AVAudioFormat& format = file.processingFormat();
    AVAudioPCMBuffer buffer(format, std::max<std::size_t>(std::size_t(format.sampleRate), 4096));
    file.read(buffer);
    return convert("Audio resample", format, AVAudioFormat::standard(targetFormat_.sampleRate, 1),
                   double(file.estimatedLength()), [&, isFirst = true]() mutable -> const AVAudioPCMBuffer* {
                       try {
                           if (!std::exchange(isFirst, false)) file.read(buffer);
                       } catch (const AudioError&) {
                           return nullptr; // what could be read is better than nothing
                       }
                       return buffer.frameLength() > 0 ? &buffer : nullptr;
                   });
}

std::vector<float> AudioConverter::resample(std::vector<float> samples, double sampleRate) const {
    if (samples.empty() || sampleRate == targetFormat_.sampleRate) return samples;
    const AVAudioFormat source = AVAudioFormat::standard(sampleRate, 1);
    if (!source.isValid()) throw AudioConverterError(Case::failedToCreateConverter);
    AVAudioPCMBuffer buffer(source, std::min(samples.size(), sliceFrames));
    return convert("Audio resample", source, AVAudioFormat::standard(targetFormat_.sampleRate, 1),
                   double(samples.size()),
                   [&, position = std::size_t(0)]() mutable -> const AVAudioPCMBuffer* {
                       if (position == samples.size()) return nullptr;
                       const std::size_t count = std::min(samples.size() - position, buffer.frameCapacity());
                       std::copy_n(samples.data() + position, count, buffer.floatChannelData(0));
                       buffer.setFrameLength(count);
                       position += count;
                       return &buffer;
                   });
}

std::vector<float> AudioConverter::resampleBuffer(const AVAudioPCMBuffer& buffer) const {
    if (buffer.format() != targetFormat_) return convertBuffer(buffer, targetFormat_);
    std::vector<float> samples;
    if (buffer.floatChannelData(0)) appendFirstChannel(buffer, samples);
    return samples;
}

std::vector<float> AudioConverter::convertBuffer(const AVAudioPCMBuffer& buffer,
                                                 const AVAudioFormat& format) const {
    const AVAudioFormat& source = buffer.format();
    if (buffer.frameLength() == 0) return {};
    if (source.channelCount < 3)
        return convert("Audio conversion", source, format, double(buffer.frameLength()),
                       [rest = &buffer]() mutable { return std::exchange(rest, nullptr); });
    if (debug_)
        logger().debug(fmt::format("Manual resampling: {} channels → mono, {}Hz → {}Hz", source.channelCount,
                                   source.sampleRate, format.sampleRate));
    auto samples = meanOfChannels(buffer);
    if (source.sampleRate == format.sampleRate) return samples;
    return resampledLinearly(samples, source.sampleRate / format.sampleRate);
}

std::string AudioWAV::data(std::span<const float> samples, double sampleRate, bool normalize) {
    constexpr std::size_t headerBytes = 44;
    constexpr double largest = 4294967295.0;
    const std::size_t bytes = samples.size() * 2;
    if (double(bytes) + 36 > largest || !(sampleRate >= 0 && sampleRate * 2 <= largest))
        throw AudioConverterError(Case::conversionFailed, "too much for a WAV file");

    std::string file;
    file.reserve(headerBytes + bytes);
    const auto append = [&file](auto number) {
        static_assert(std::endian::native == std::endian::little);
        file.append(reinterpret_cast<const char*>(&number), sizeof number);
    };
    file += "RIFF";
    append(std::uint32_t(bytes + 36));
    file += "WAVEfmt ";
    append(std::uint32_t(16));
    append(std::uint16_t(1)); // whole numbers
    append(std::uint16_t(1)); // channels
    append(std::uint32_t(sampleRate));
    append(std::uint32_t(sampleRate * 2)); // bytes a second
    append(std::uint16_t(2));              // bytes a frame
    append(std::uint16_t(16));             // bits a sample
    file += "data";
    append(std::uint32_t(bytes));

    float loudest = 0;
    if (normalize)
        for (const float sample : samples) loudest = std::max(loudest, std::abs(sample));
    for (float sample : samples) {
        if (loudest > 0) sample /= loudest;
        append(std::int16_t(sample < 1 ? std::max(sample, -1.0f) * 32767 : 32767)); // also for no number
    }
    return file;
}

} // namespace vantor
