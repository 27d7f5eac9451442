#pragma once

#include <complex>
#include <memory>
#include <span>

namespace platform {

/// The forward Fourier transform of real sound, of one length. Holds scratch memory: one thread at a time.
class RealFourierTransform {
public:
    /// Throws std::invalid_argument unless the length is positive and even.
    explicit RealFourierTransform(int length);
    ~RealFourierTransform();
    RealFourierTransform(RealFourierTransform&&) noexcept;
    RealFourierTransform& operator=(RealFourierTransform&&) noexcept;

    int length() const { return length_; }
    /// Frequencies from zero to half the sample rate, both included.
    int bins() const { return length_ / 2 + 1; }

    /// `samples` holds length() values, `spectrum` takes bins(); unscaled. Throws std::invalid_argument for
    /// other sizes.
    void transform(std::span<const float> samples, std::span<std::complex<float>> spectrum);

    /// The squared magnitude of each frequency.
    void powerSpectrum(std::span<const float> samples, std::span<float> power);

private:
    struct State;
    int length_;
    std::unique_ptr<State> state_;
};

} // namespace platform
