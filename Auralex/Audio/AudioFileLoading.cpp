#include "Auralex/Audio/AudioProcessor.h"
#include "Auralex/Models/Constants.h"
#include "Auralex/Models/Logging.h"
#include "Auralex/Models/WhisperError.h"
#include "Platform/Audio/AudioError.h"
#include "Platform/Audio/SampleReader.h"
#include "Platform/System/Files.h"

namespace auralex {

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
    if (reader.isCutShort()) Logging::error(fromPath.string(), "breaks off: it promises more sound");
    Logging::logCurrentMemoryUsage("After loadAudio function");
    return samples;
}

std::vector<Outcome<std::vector<float>>> AudioProcessor::loadAudio(const std::vector<Path>& fromPaths,
                                                                   const ChannelMode& channelMode) {
    return platform::outcomes(
        fromPaths.size(), 0, [&](std::size_t i) { return loadAudioAsFloatArray(fromPaths[i], channelMode); });
}

} // namespace auralex
