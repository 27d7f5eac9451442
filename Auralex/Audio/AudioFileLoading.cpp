#include "Auralex/Audio/AudioFileReader.h"
#include "Auralex/Audio/AudioProcessor.h"
#include "Auralex/Models/Constants.h"
#include "Auralex/Models/WhisperError.h"
#include "Platform/System/Files.h"
#include "TensylCore/Runtime/Logging.h"

namespace auralex {

using platform::Path;

std::vector<float> AudioProcessor::loadAudioAsFloatArray(const Path& fromPath, const ChannelMode& channelMode,
                                                         double startTime, std::optional<double> endTime) {
    if (!platform::files::exists(fromPath))
        throw WhisperError(WhisperError::Case::loadAudioFailed,
                           "Resource path does not exist " + fromPath.string());
    AudioFileReader reader(fromPath, channelMode, startTime, endTime);
    std::vector<float> samples;
    try {
        // Growing step by step, a long recording would stand in memory twice.
        samples.reserve(reader.estimatedCount() + Constants::sampleRate);
    } catch (const std::exception&) {
        // The header promises more than the machine can hold. The sound may be shorter.
    }
    while (!reader.isAtEnd()) reader.read(samples, Constants::defaultWindowSamples);
    tensyl::Logging::logCurrentMemoryUsage("After loadAudio function");
    return samples;
}

std::vector<Outcome<std::vector<float>>> AudioProcessor::loadAudio(const std::vector<Path>& fromPaths,
                                                                   const ChannelMode& channelMode) {
    return platform::outcomes(fromPaths.size(), 0, [&](std::size_t i) {
        return loadAudioAsFloatArray(fromPaths[i], channelMode);
    });
}

} // namespace auralex
