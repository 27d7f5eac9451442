#include "LavenaAudio/AudioFileReader.h"

#include "Platform/Audio/SampleReader.h"

namespace lavena {

std::vector<float> AudioFileReader::samples(const platform::Path& path) {
    return platform::SampleReader(path, 16'000).readAll();
}

} // namespace lavena
