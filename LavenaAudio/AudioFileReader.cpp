#include "LavenaAudio/AudioFileReader.h"

#include "Platform/Audio/SampleReader.h"

namespace lavena {

std::vector<float> AudioFileReader::samples(const platform::Path& path, bool* isCutShort) {
    platform::SampleReader reader(path, 16'000);
    std::vector<float> samples = reader.readAll();
    if (isCutShort) *isCutShort = reader.isCutShort();
    return samples;
}

} // namespace lavena
