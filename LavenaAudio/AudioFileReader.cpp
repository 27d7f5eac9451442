#include "LavenaAudio/AudioFileReader.h"

#include "Platform/Audio/SampleReader.h"

namespace lavena {

std::vector<float> AudioFileReader::samples(const platform::Path& path, Missing* missing) {
    constexpr auto mixChannels = &platform::AVAudioPCMBuffer::meanKeepingLoudness;
    platform::SampleReader reader(path, 16'000, mixChannels);
    std::vector<float> samples = reader.readAll();
    if (missing) *missing = {.end = reader.isTruncated(), .otherTracks = reader.file().trackCount() > 1};
    return samples;
}

} // namespace lavena
