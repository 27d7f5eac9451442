#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

namespace platform {

class Resampler;

/// Makes sound of any numbers: what is none, infinity included, becomes silence, and what is louder than 50
/// times full scale is cut to that. One such sample would spoil all that is calculated from it.
void cleanSamples(std::span<float> samples);

/// Turns one stream of one channel into another sample rate, piece by piece. The pieces are one signal: no
/// seam between them, no delay, and no drift however long it lasts. The samples are cleaned on the way. One
/// thread at a time.
class SampleConverter {
public:
    /// Throws AudioError::formatUnsupported for a rate that no sound has.
    SampleConverter(double sourceRate, double targetRate);
    ~SampleConverter();
    SampleConverter(SampleConverter&&) noexcept;
    SampleConverter& operator=(SampleConverter&&) noexcept;

    double sourceRate() const { return sourceRate_; }
    double targetRate() const { return targetRate_; }

    /// Appends what is ready: the last few samples wait for those that follow them.
    void convert(std::span<const float> samples, std::vector<float>& converted);
    /// The stream has ended: appends what waits. The next sample begins another one.
    void finish(std::vector<float>& converted);
    /// How many samples wait, fractions included.
    double waiting() const;

private:
    void run(std::vector<float>& converted);

    int sourceRate_, targetRate_;
    std::unique_ptr<Resampler> resampler_; ///< none between equal rates
    std::vector<float> piece_;             ///< on its way through
    std::int64_t taken_ = 0, given_ = 0;   ///< samples of this stream
};

} // namespace platform
