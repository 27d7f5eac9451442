#include "Auralex/Audio/AudioProcessor.h"
#include "Auralex/Models/Constants.h"
#include "Auralex/Models/Logging.h"
#include "Auralex/Models/WhisperError.h"
#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/Audio/AudioError.h"
#include "Platform/Audio/SampleReader.h"
#include "Platform/System/Files.h"

#include <algorithm>

namespace auralex {

using platform::AVAudioPCMBuffer;
using platform::Path;

std::vector<float> AudioProcessor::loadAudioAsFloatArray(const Path& fromPath, const ChannelMode& channelMode,
                                                         double startTime, std::optional<double> endTime) {
    if (!platform::files::exists(fromPath))
        throw WhisperError(WhisperError::Case::loadAudioFailed,
                           "Resource path does not exist " + fromPath.string());
    platform::SampleReader reader(
        fromPath, Constants::sampleRate, [&](const auto& piece) { return convertToMono(piece, channelMode); },
        startTime, endTime);
    std::vector<float> samples;
    try {
        samples = reader.readAll();
    } catch (const platform::AudioError& error) {
        throw WhisperError(WhisperError::Case::loadAudioFailed,
                           std::string("Failed to read audio file: ") + error.what());
    }
    // The file is shorter than its header says.
    if (reader.isTruncated()) Logging::error(fromPath.string(), "is truncated; its end is missing");
    Logging::logCurrentMemoryUsage("After loadAudio function");
    return samples;
}

std::vector<Outcome<std::vector<float>>> AudioProcessor::loadAudio(const std::vector<Path>& fromPaths,
                                                                   const ChannelMode& channelMode) {
    // 0 means that four files per processor core are loaded at once.
    return platform::runInParallel(
        fromPaths.size(), 0, [&](std::size_t i) { return loadAudioAsFloatArray(fromPaths[i], channelMode); });
}

AVAudioPCMBuffer AudioProcessor::loadAudio(const Path& fromPath, const ChannelMode& channelMode,
                                           double startTime, std::optional<double> endTime) {
    const std::vector<float> samples = loadAudioAsFloatArray(fromPath, channelMode, startTime, endTime);
    AVAudioPCMBuffer buffer({Constants::sampleRate, 1}, samples.size());
    std::ranges::copy(samples, buffer.floatChannelData(0));
    buffer.setFrameLength(samples.size());
    return buffer;
}

bool AudioProcessor::appendContents(AVAudioPCMBuffer& target, const AVAudioPCMBuffer& source,
                                    std::size_t startingFrame, std::size_t frameCount) {
    if (target.format() != source.format()) {
        Logging::debug("Format mismatch");
        return false;
    }
    if (startingFrame > source.frameLength() || frameCount > source.frameLength() - startingFrame) {
        Logging::error("Insufficient audio in buffer");
        return false;
    }
    const std::size_t oldLength = target.frameLength();
    const std::size_t copiedCount = std::min(frameCount, target.frameCapacity() - oldLength);
    if (copiedCount < frameCount) Logging::debug("Insufficient space in buffer, reducing frame count to fit");
    for (std::size_t channel = 0; channel < target.format().channelCount; ++channel)
        std::copy_n(source.floatChannelData(channel) + startingFrame, copiedCount,
                    target.floatChannelData(channel) + oldLength);
    target.setFrameLength(oldLength + copiedCount);
    return true;
}

} // namespace auralex
