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
    // A new array is filled with zeros. They remain as padding if the audio ends before the window.
    const platform::MLMultiArray window({toLength}, platform::MLMultiArrayDataType::float32);
    const auto length = static_cast<std::size_t>(std::min(toLength, std::ssize(fromArray) - startAt));
    std::copy_n(fromArray.begin() + startAt, length, window.data<float>());
    platform::replaceInvalidSamples({window.data<float>(), length}); // NaN, for example, becomes 0
    return window;
}

std::optional<AudioProcessorOutputType>
AudioProcessor::padOrTrim(std::span<const float> fromArray, std::int64_t startAt, std::int64_t toLength) {
    return padOrTrimAudio(fromArray, startAt, toLength);
}

float AudioProcessor::calculateAverageEnergy(std::span<const float> signal) {
    if (signal.empty()) return 0;
    const double meanSquare = platform::sumOfSquares(signal) / static_cast<double>(signal.size());
    return static_cast<float>(std::sqrt(meanSquare));
}

AudioProcessor::Energy AudioProcessor::calculateEnergy(std::span<const float> signal) {
    return {calculateAverageEnergy(signal), platform::largestMagnitude(signal),
            platform::smallestMagnitude(signal)};
}

float AudioProcessor::calculateRelativeEnergy(std::span<const float> signal, std::optional<float> reference) {
    const auto decibels = [](float amplitude) { return 20 * std::log10(amplitude); };
    constexpr float fullScale = 0;                                // decibels of the amplitude 1
    const float level = decibels(calculateAverageEnergy(signal)); // minus infinity for silence
    // A reference of 0 is raised to 1e-8, because the floor must not be minus infinity.
    const float floor = reference ? decibels(std::max(1e-8f, *reference)) : -60;
    const float relative = std::min((level - floor) / (fullScale - floor), 1.0f);
    // Levels below the floor become 0. So does NaN, the result for an infinite reference.
    return relative >= 0 ? relative : 0;
}

std::vector<bool> AudioProcessor::calculateVoiceActivityInChunks(std::span<const float> signal,
                                                                 std::size_t frameCount,
                                                                 std::size_t frameLengthSamples,
                                                                 std::size_t frameOverlapSamples,
                                                                 float energyThreshold) {
    std::vector<bool> isFrameLoud;
    for (std::size_t i = 0; i < frameCount; ++i) {
        const std::size_t start = std::min(i * frameLengthSamples, signal.size());
        const std::size_t length = std::min(frameLengthSamples + frameOverlapSamples, signal.size() - start);
        isFrameLoud.push_back(calculateAverageEnergy(signal.subspan(start, length)) > energyThreshold);
    }
    return isFrameLoud;
}

std::vector<AudioProcessor::Range> AudioProcessor::calculateNonSilentChunks(std::span<const float> signal) {
    return EnergyVAD().calculateActiveChunks(signal);
}

bool AudioProcessor::isVoiceDetected(std::span<const float> relativeEnergy, float newSeconds,
                                     float silenceThreshold) {
    // Each value is the energy of one buffer, which lasts 0.1 s.
    constexpr std::size_t oneSecond = 10;
    const auto newCount = platform::numbers::truncated(newSeconds / 0.1f).value_or(0);
    const auto newValues =
        relativeEnergy.last(std::clamp<std::int64_t>(newCount, 0, std::ssize(relativeEnergy)));
    // Leaves out the last second, because the next call finds a voice that has just begun. But if there are
    // at most two seconds, examines the first of them.
    const std::size_t examinedCount = newValues.size() > 2 * oneSecond
                                          ? newValues.size() - oneSecond
                                          : std::min(newValues.size(), oneSecond);
    return std::ranges::any_of(newValues.first(examinedCount),
                               [&](float energy) { return energy > silenceThreshold; });
}

std::vector<float> AudioProcessor::convertToMono(const AVAudioPCMBuffer& buffer, const ChannelMode& mode) {
    const auto channelCount = static_cast<int>(buffer.format().channelCount);
    if (channelCount == 1) return buffer.mean();
    const auto samplesOf = [&](int index) {
        return std::span<const float>(buffer.floatChannelData(index), buffer.frameLength());
    };

    std::vector<int> channels;
    if (const auto* specific = std::get_if<AudioInputOptions::SpecificChannel>(&mode)) {
        channels.push_back(specific->channel);
    } else if (const auto& listed = std::get<AudioInputOptions::SumChannels>(mode).channels;
               listed && !listed->empty()) {
        channels = *listed;
    } else {
        for (int index = 0; index < channelCount; ++index) channels.push_back(index);
    }
    std::erase_if(channels, [&](int index) { return index < 0 || index >= channelCount; });
    if (channels.empty()) {
        Logging::debug("No valid channel indices provided, defaulting to first channel");
        channels.push_back(0);
    }

    // Adds up the channels and scales the sum to the peak of the loudest one. 0.0001 avoids a division by 0.
    std::vector<float> mix(buffer.frameLength());
    float peak = 0;
    for (const int index : channels) {
        platform::addScaled(mix, 1, samplesOf(index));
        peak = std::max(peak, platform::largestMagnitude(samplesOf(index)));
    }
    if (channels.size() > 1) platform::scale(mix, peak / std::max(0.0001f, platform::largestMagnitude(mix)));
    return mix;
}

std::optional<AudioProcessor::Image> AudioProcessor::createWaveformImage(std::span<const float> fromAudio,
                                                                         int width, int height) {
    if (width < 1 || height < 1 || std::int64_t{width} * height > std::ssize(fromAudio)) return std::nullopt;
    // Despite the function's name, the image shows no curve: its pixels only carry the bits of the samples.
    Image image{.width = width, .height = height, .pixels = {}};
    for (const float sample : fromAudio.first(std::size_t(width) * std::size_t(height)))
        image.pixels.push_back(std::bit_cast<std::uint32_t>(sample));
    return image;
}

} // namespace auralex
