#pragma once

#include <optional>
#include <span>

namespace lavena {

/// Cheap sound cards shift all that they record, which would pass for endless speech. This takes away what
/// lies below every voice, from one stream at 16 kHz.
class ShiftRemoval {
public:
    void apply(std::span<float> samples) {
        if (!shift_ && !samples.empty()) shift_ = samples.front();
        for (float& sample : samples) {
            *shift_ += (sample - *shift_) / 200; // 13 Hz
            sample -= float(*shift_);
        }
    }

private:
    std::optional<double> shift_;
};

} // namespace lavena
