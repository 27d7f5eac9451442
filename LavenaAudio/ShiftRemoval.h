#pragma once

#include <optional>
#include <span>

namespace lavena {

/// Removes the DC offset of cheap sound cards, which would pass for endless speech. A high-pass filter whose
/// cut-off is below every voice, for one stream at 16 kHz.
class ShiftRemoval {
public:
    void apply(std::span<float> samples) {
        if (!shift_ && !samples.empty()) shift_ = samples.front();
        for (float& sample : samples) {
            *shift_ += (sample - *shift_) / 200; // cut-off at 13 Hz
            sample -= float(*shift_);
        }
    }

private:
    std::optional<double> shift_;
};

} // namespace lavena
