#pragma once

#include <optional>
#include <span>

namespace lavena {

/// Removes the DC offset of cheap sound cards, which would pass for endless speech. A high-pass filter whose
/// cut-off is below every voice, for one stream at 16 kHz.
class DcOffsetFilter {
public:
    void apply(std::span<float> samples) {
        if (!offset_ && !samples.empty()) offset_ = samples.front();
        for (float& sample : samples) {
            *offset_ += (sample - *offset_) / 200; // cut-off at 13 Hz
            sample -= float(*offset_);
        }
    }

private:
    std::optional<double> offset_;
};

} // namespace lavena
