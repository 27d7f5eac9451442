#include "LavenaAudio/AudioFileReader.h"

#include "LavenaAudio/PCMConverter.h"
#include "Platform/Audio/AVAudioFile.h"
#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/Tasks/Cancellation.h"

#include <algorithm>
#include <cstddef>

namespace lavena {

std::vector<float> AudioFileReader::samples(const platform::Path& path) {
    platform::AVAudioFile file(path);
    platform::AVAudioPCMBuffer buffer(file.processingFormat(), 16384);
    PCMConverter converter;
    std::vector<float> samples;
    // A header may promise anything.
    const double promised = double(file.estimatedLength()) * 16'000 / file.processingFormat().sampleRate;
    samples.reserve(std::size_t(std::clamp(promised, 0.0, 3 * 3600 * 16'000.0)));
    for (file.read(buffer); buffer.frameLength() > 0; file.read(buffer)) {
        platform::checkCancellation();
        const auto converted = converter.convert(buffer);
        samples.insert(samples.end(), converted.begin(), converted.end());
    }
    const auto rest = converter.flush();
    samples.insert(samples.end(), rest.begin(), rest.end());
    return samples;
}

} // namespace lavena
