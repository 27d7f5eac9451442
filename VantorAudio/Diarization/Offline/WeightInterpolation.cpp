#include "VantorAudio/Diarization/Offline/WeightInterpolation.h"

#include <algorithm>

namespace vantor {

WeightInterpolation::WeightInterpolation(int inputLength, int outputLength) {
    const float scale = float(outputLength) / float(inputLength);
    for (int i = 0; i < outputLength; ++i) {
        const float position = std::clamp((float(i) + 0.5f) / scale - 0.5f, 0.0f, float(inputLength - 1));
        const int lower = int(position);
        sources_.push_back({lower, std::min(lower + 1, inputLength - 1), position - float(lower)});
    }
}

std::vector<float> WeightInterpolation::interpolate(std::span<const float> input) const {
    std::vector<float> output;
    output.reserve(sources_.size());
    for (const Source& source : sources_)
        output.push_back(input[source.lower] * (1 - source.upperWeight) +
                         input[source.upper] * source.upperWeight);
    return output;
}

} // namespace vantor
