#pragma once

#include <complex>
#include <memory>
#include <span>

namespace platform {

/// A fast Fourier transform: splits a fixed number of sound samples into frequencies. Not thread-safe.
class RealFourierTransform {
public:
    /// Throws std::invalid_argument unless the length is positive and even.
    explicit RealFourierTransform(int length);
    ~RealFourierTransform();
    RealFourierTransform(RealFourierTransform&&) noexcept;
    RealFourierTransform& operator=(RealFourierTransform&&) noexcept;

    int length() const { return length_; }
    /// The number of frequencies, from zero up to and including half the sample rate.
    int bins() const { return length_ / 2 + 1; }

    /// Transforms length() samples into bins() unscaled values. Throws std::invalid_argument for other sizes.
    void transform(std::span<const float> samples, std::span<std::complex<float>> spectrum);

    /// Like transform(), but calculates the squared magnitude of each frequency.
    void powerSpectrum(std::span<const float> samples, std::span<float> power);

private:
    struct State;
    int length_;
    std::unique_ptr<State> state_;
};

} // namespace platform
