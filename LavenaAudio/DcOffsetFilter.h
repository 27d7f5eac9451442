#pragma once

#include <optional>
#include <span>

namespace lavena {

/// Removes the DC offset, a constant that cheap sound cards add to every sample. Without the filter, it would
/// pass for endless speech. Each stream of 16 kHz sound needs a filter of its own.
class DcOffsetFilter {
public:
    void apply(std::span<float> samples) {
        if (!offset_ && !samples.empty()) offset_ = samples.front();
        for (float& sample : samples) {
            // The offset follows the samples slowly. Dividing by 200 removes only sound below 13 Hz, which is
            // lower than any voice.
            *offset_ += (sample - *offset_) / 200;
            sample -= float(*offset_);
        }
    }

private:
    std::optional<double> offset_;
};

} // namespace lavena
