#include "VantorAudio/CohereTranscribe/CohereMelSpectrogram.h"

#include "VantorAudio/Foundation/VDSPOperations.h"

#include <algorithm>
#include <utility>

namespace vantor {

namespace {

/// Returns the smallest power of two that is at least the window's length.
int transformLength(int windowLength) {
    constexpr int greatest = 1 << 20; // prevents an overflow; windows longer than this are refused later
    int length = 2;
    while (length < windowLength && length < greatest) length *= 2;
    return length;
}

} // namespace

CohereMelSpectrogram::CohereMelSpectrogram(const Config& config) : epsilon_(config.cmvnEpsilon) {
    settings_.sampleRate = config.sampleRate;
    settings_.nMels = config.nMels;
    settings_.nFFT = transformLength(config.winLength);
    settings_.hopLength = config.hopLength;
    settings_.winLength = config.winLength;
    settings_.preemph = config.preemph;
    settings_.magPower = config.magPower;
    settings_.logFloor = config.logZeroGuard;
    settings_ = AudioMelSpectrogram(settings_).settings(); // validated, and with the default window
    const auto filters = AudioMelSpectrogram::createMelFilterbank(
        settings_.nFFT, config.nMels, config.sampleRate, config.fMin, config.fMax);
    settings_.filterbank.assign(filters.values().begin(), filters.values().end());
}

CohereMelSpectrogram::Output CohereMelSpectrogram::compute(std::span<const float> audio) const {
    const auto valid = std::size_t(validFrameCount(std::ssize(audio)));
    constexpr std::size_t paddingFrames = 1; // for the last frame, which the sound doesn't fill
    Output output{platform::Matrix<float>(std::size_t(settings_.nMels), valid + paddingFrames),
                  std::int64_t(valid)};
    if (valid == 0) return output;
    const auto flat = AudioMelSpectrogram(settings_).computeFlat(audio);
    for (std::size_t band = 0; band < output.mel.rows(); ++band) {
        const auto values = output.mel.row(band).first(valid);
        std::copy_n(flat.mel.begin() + std::ptrdiff_t(band) * flat.numFrames, valid, values.begin());
        if (valid >= 2) VDSPOperations::standardize(values, double(epsilon_));
    }
    return output;
}

CohereMelSpectrogram::Output CohereMelSpectrogram::padOrTruncate(Output output, std::int64_t fixedFrames) {
    const auto columns = std::size_t(fixedFrames);
    output.validFrames = output.mel.empty() ? 0 : std::min(fixedFrames, output.validFrames);
    if (output.mel.empty() || output.mel.columns() == columns) return output;
    platform::Matrix<float> fixed(output.mel.rows(), columns);
    for (std::size_t row = 0; row < fixed.rows(); ++row)
        std::ranges::copy(output.mel.row(row).first(std::min(columns, output.mel.columns())),
                          fixed.row(row).begin());
    output.mel = std::move(fixed);
    return output;
}

} // namespace vantor
