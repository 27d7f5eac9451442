#pragma once

#include <span>
#include <vector>

namespace vantor {

/// Resamples a mask over a window's frames to another number of frames, linearly between frame centres.
class WeightInterpolation {
public:
    /// Both lengths must be positive.
    WeightInterpolation(int inputLength, int outputLength);

    /// `input` must have the length given to the constructor.
    std::vector<float> interpolate(std::span<const float> input) const;

private:
    struct Source {
        int lower, upper;
        float upperWeight;
    };
    std::vector<Source> sources_;
};

} // namespace vantor
