#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

namespace platform {

class Resampler;

/// Replaces NaN and infinity by silence and clips samples at 50 times full scale, far above any real sound. A
/// single bad sample would spoil everything calculated from it.
void replaceInvalidSamples(std::span<float> samples);

/// Converts mono sound to another sample rate, piece by piece. Pieces with the same rate form one signal,
/// without seams, delay or drift. A different rate starts a new signal. Also replaces invalid samples. Not
/// thread-safe.
class SampleConverter {
public:
    /// Throws AudioError::formatUnsupported if the rate is invalid.
    explicit SampleConverter(double targetRate);
    ~SampleConverter();
    SampleConverter(SampleConverter&&) noexcept;
    SampleConverter& operator=(SampleConverter&&) noexcept;

    double targetRate() const { return targetRate_; }

    /// Converts the samples and appends the result to `converted`. The last few are held back until more
    /// follow. If the rate is invalid, throws AudioError::formatUnsupported and changes nothing.
    void convert(std::span<const float> samples, double sourceRate, std::vector<float>& converted);
    /// Ends the signal and appends the samples held back. The next sample starts a new signal.
    void finish(std::vector<float>& converted);
    /// Discards the samples held back. The next sample starts a new signal.
    void reset();
    /// Returns how many samples of the result are held back. It may be a fraction, as the rates differ.
    double pendingSamples() const;

private:
    void changeSourceRate(int sourceRate, std::vector<float>& converted);
    void convertPiece(std::vector<float>& converted);

    int targetRate_, sourceRate_;
    std::unique_ptr<Resampler> resampler_;          ///< null if the rates are equal
    std::vector<float> piece_;                      ///< samples that convertPiece() converts
    std::int64_t inputCount_ = 0, outputCount_ = 0; ///< input and output samples of this signal
};

} // namespace platform
