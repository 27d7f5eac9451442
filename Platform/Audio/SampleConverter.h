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

/// Turns one stream of one channel into another sample rate, piece by piece. Pieces of one rate are one
/// signal: no seam between them, no delay, and no drift however long it lasts. Where the rate changes, the
/// next signal follows. The samples are cleaned on the way. One thread at a time.
class SampleConverter {
public:
    /// Throws AudioError::formatUnsupported for a rate that no sound has.
    explicit SampleConverter(double targetRate);
    ~SampleConverter();
    SampleConverter(SampleConverter&&) noexcept;
    SampleConverter& operator=(SampleConverter&&) noexcept;

    double targetRate() const { return targetRate_; }

    /// Appends what is ready: the last few samples wait for those that follow them. Throws
    /// AudioError::formatUnsupported, and changes nothing, for a rate that no sound has.
    void convert(std::span<const float> samples, double sourceRate, std::vector<float>& converted);
    /// The signal has ended: appends what waits. The next sample begins another one.
    void finish(std::vector<float>& converted);
    /// Forgets what waits: the next sample begins another signal.
    void reset();
    /// How many samples wait, fractions included.
    double waiting() const;

private:
    void changeOver(int sourceRate, std::vector<float>& converted);
    void run(std::vector<float>& converted);

    int targetRate_, sourceRate_;
    std::unique_ptr<Resampler> resampler_; ///< none between equal rates
    std::vector<float> piece_;             ///< on its way through
    std::int64_t taken_ = 0, given_ = 0;   ///< samples of this signal
};

} // namespace platform
