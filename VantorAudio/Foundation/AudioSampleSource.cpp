#include "VantorAudio/Foundation/AudioSampleSource.h"

#include <algorithm>

namespace vantor {

void ArrayAudioSampleSource::copySamples(std::span<float> destination, std::int64_t offset) const {
    const std::size_t start = std::size_t(std::clamp<std::int64_t>(offset, 0, sampleCount()));
    std::copy_n(samples_.begin() + std::ptrdiff_t(start),
                std::min(destination.size(), samples_.size() - start), destination.begin());
}

} // namespace vantor
