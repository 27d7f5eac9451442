#include "Platform/Compute/FourierTransform.h"

#include <kiss_fftr.h>

#include <new>
#include <stdexcept>
#include <vector>

namespace platform {

struct RealFourierTransform::State {
    explicit State(int length)
        : plan(kiss_fftr_alloc(length, /*isInverse=*/0, nullptr, nullptr)), spectrum(length / 2 + 1) {
        if (!plan) throw std::bad_alloc();
    }
    ~State() { kiss_fftr_free(plan); }
    State(const State&) = delete;
    State& operator=(const State&) = delete;

    kiss_fftr_cfg plan;
    std::vector<std::complex<float>> spectrum;
};

RealFourierTransform::RealFourierTransform(int length) : length_(length) {
    if (length <= 0 || length % 2 != 0)
        throw std::invalid_argument("the length of a Fourier transform must be positive and even");
    state_ = std::make_unique<State>(length);
}

RealFourierTransform::~RealFourierTransform() = default;
RealFourierTransform::RealFourierTransform(RealFourierTransform&&) noexcept = default;
RealFourierTransform& RealFourierTransform::operator=(RealFourierTransform&&) noexcept = default;

void RealFourierTransform::transform(std::span<const float> samples,
                                     std::span<std::complex<float>> spectrum) {
    if (samples.size() != std::size_t(length_) || spectrum.size() != std::size_t(bins()))
        throw std::invalid_argument("the Fourier transform got arrays of the wrong size");
    static_assert(sizeof(kiss_fft_cpx) == sizeof(std::complex<float>));
    kiss_fftr(state_->plan, samples.data(), reinterpret_cast<kiss_fft_cpx*>(spectrum.data()));
}

void RealFourierTransform::powerSpectrum(std::span<const float> samples, std::span<float> power) {
    if (power.size() != std::size_t(bins()))
        throw std::invalid_argument("the Fourier transform got arrays of the wrong size");
    transform(samples, state_->spectrum);
    for (std::size_t bin = 0; bin < power.size(); ++bin) power[bin] = std::norm(state_->spectrum[bin]);
}

} // namespace platform
