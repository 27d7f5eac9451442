#include "Auralex/Audio/AudioProcessor.h"

#include "Auralex/Audio/EnergyVAD.h"
#include "Auralex/Models/Logging.h"
#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/Audio/SampleConverter.h"
#include "Platform/Compute/VectorMath.h"
#include "Platform/Text/Numbers.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace auralex {

using platform::AVAudioPCMBuffer;

std::optional<platform::MLMultiArray> AudioProcessor::padOrTrimAudio(std::span<const float> fromArray,
                                                                     std::int64_t startAt,
                                                                     std::int64_t toLength) {
    if (startAt < 0 || startAt >= std::ssize(fromArray)) {
        Logging::error("startIndex is outside the buffer size");
        return std::nullopt;
    }
    const platform::MLMultiArray window({toLength}, platform::MLMultiArrayDataType::float32);
    const auto length = static_cast<std::size_t>(std::min(toLength, std::ssize(fromArray) - startAt));
    std::copy_n(fromArray.begin() + startAt, length, window.data<float>());
    platform::replaceInvalidSamples({window.data<float>(), length});
    return window;
}

std::optional<AudioProcessorOutputType>
AudioProcessor::padOrTrim(std::span<const float> fromArray, std::int64_t startAt, std::int64_t toLength) {
    return padOrTrimAudio(fromArray, startAt, toLength);
}

float AudioProcessor::calculateAverageEnergy(std::span<const float> signal) {
    if (signal.empty()) return 0;
    return static_cast<float>(std::sqrt(platform::sumOfSquares(signal) / static_cast<double>(signal.size())));
}

AudioProcessor::Energy AudioProcessor::calculateEnergy(std::span<const float> signal) {
    return {calculateAverageEnergy(signal), platform::largestMagnitude(signal),
            platform::smallestMagnitude(signal)};
}

float AudioProcessor::calculateRelativeEnergy(std::span<const float> signal, std::optional<float> reference) {
    // Full scale is 0 dB. The minimum of 1e-8 avoids the logarithm of 0.
    const auto decibels = [](float level) { return 20 * std::log10(level); };
    const float level = decibels(calculateAverageEnergy(signal));
    const float floor = reference ? decibels(std::max(1e-8f, *reference)) : -60;
    const float relative = std::min((level - floor) / (0 - floor), 1.0f);
    // A NaN becomes 0, too. It occurs for a recording's first buffer, whose reference is infinite.
    return relative >= 0 ? relative : 0;
}

std::vector<bool> AudioProcessor::calculateVoiceActivityInChunks(std::span<const float> signal,
                                                                 std::size_t chunkCount,
                                                                 std::size_t frameLengthSamples,
                                                                 std::size_t frameOverlapSamples,
                                                                 float energyThreshold) {
    std::vector<bool> activity;
    for (std::size_t i = 0; i < chunkCount; ++i) {
        const std::size_t start = std::min(i * frameLengthSamples, signal.size());
        const auto frame =
            signal.subspan(start, std::min(frameLengthSamples + frameOverlapSamples, signal.size() - start));
        activity.push_back(calculateAverageEnergy(frame) > energyThreshold);
    }
    return activity;
}

std::vector<AudioProcessor::Range> AudioProcessor::calculateNonSilentChunks(std::span<const float> signal) {
    return EnergyVAD().calculateActiveChunks(signal);
}

bool AudioProcessor::isVoiceDetected(std::span<const float> relativeEnergy, float nextBufferInSeconds,
                                     float silenceThreshold) {
    // Each value stands for 0.1 s. The newest 10 values are left out, but the first 10 always count.
    const auto buffers = platform::numbers::truncated(nextBufferInSeconds / 0.1f).value_or(0);
    const auto recent = relativeEnergy.last(std::clamp<std::int64_t>(buffers, 0, std::ssize(relativeEnergy)));
    const auto examined = std::min(recent.size(), std::max<std::size_t>(recent.size(), 20) - 10);
    return std::ranges::any_of(recent.first(examined),
                               [&](float energy) { return energy > silenceThreshold; });
}

std::vector<float> AudioProcessor::convertToMono(const AVAudioPCMBuffer& buffer, const ChannelMode& mode) {
    const auto count = static_cast<int>(buffer.format().channelCount);
    if (count == 1) return buffer.mean();
    const auto channel = [&](int index) {
        return std::span<const float>(buffer.floatChannelData(index), buffer.frameLength());
    };

    std::vector<int> channels;
    if (const auto* specific = std::get_if<AudioInputOptions::SpecificChannel>(&mode)) {
        channels.push_back(specific->channel);
    } else if (const auto& listed = std::get<AudioInputOptions::SumChannels>(mode).channels;
               listed && !listed->empty()) {
        channels = *listed;
    } else {
        for (int index = 0; index < count; ++index) channels.push_back(index);
    }
    std::erase_if(channels, [&](int index) { return index < 0 || index >= count; });
    if (channels.empty()) {
        Logging::debug("No valid channel indices provided, defaulting to first channel");
        channels.push_back(0);
    }

    // Adds up the channels and scales the sum to the peak of the loudest one. 0.0001 avoids a division by 0.
    std::vector<float> mix(buffer.frameLength());
    float peak = 0;
    for (const int index : channels) {
        platform::addScaled(mix, 1, channel(index));
        peak = std::max(peak, platform::largestMagnitude(channel(index)));
    }
    if (channels.size() > 1) platform::scale(mix, peak / std::max(0.0001f, platform::largestMagnitude(mix)));
    return mix;
}

std::optional<AudioProcessor::Image> AudioProcessor::createWaveformImage(std::span<const float> fromAudio,
                                                                         int width, int height) {
    if (width < 1 || height < 1 || std::int64_t{width} * height > std::ssize(fromAudio)) return std::nullopt;
    Image image{width, height, {}};
    for (const float sample : fromAudio.first(std::size_t(width) * std::size_t(height)))
        image.pixels.push_back(std::bit_cast<std::uint32_t>(sample));
    return image;
}

} // namespace auralex
