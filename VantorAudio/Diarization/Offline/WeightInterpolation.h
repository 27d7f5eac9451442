#pragma once

#include <span>
#include <vector>

namespace vantor {

/// Stretches or shrinks a mask, which has one weight per frame, to another number of frames. Interpolates
/// linearly between the middles of the frames.
class WeightInterpolation {
public:
    /// Both lengths must be positive.
    WeightInterpolation(int inputLength, int outputLength);

    /// `input` must have the length given to the constructor.
    std::vector<float> interpolate(std::span<const float> input) const;

private:
    /// An output value is a mix of two input values. `upperWeight` is the second one's part, from 0 to 1.
    struct Source {
        int lower, upper;
        float upperWeight;
    };
    std::vector<Source> sources_;
};

} // namespace vantor
