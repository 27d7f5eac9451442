#include "VantorAudio/Foundation/AudioMelSpectrogram.h"

#include "Platform/Audio/SampleConverter.h"
#include "Platform/Compute/VectorMath.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

namespace vantor {
namespace {

/// The mel scale, in the version by Slaney. Up to 1000 Hz, a mel is 66.7 Hz. Above, the scale is logarithmic:
/// 27 mels multiply the frequency by 6.4, and `logStep` is ln(6.4) / 27.
constexpr float hertzPerMel = 200.0f / 3, breakHertz = 1000, breakMel = breakHertz / hertzPerMel,
                logStep = 0.068751775f;

float melOf(float hertz) {
    return hertz < breakHertz ? hertz / hertzPerMel : breakMel + std::log(hertz / breakHertz) / logStep;
}

float hertzOf(float mel) {
    return mel < breakMel ? mel * hertzPerMel : breakHertz * std::exp((mel - breakMel) * logStep);
}

} // namespace

AudioMelSpectrogram::AudioMelSpectrogram(Settings settings) : settings_(std::move(settings)) {
    Settings& config = settings_;
    if (config.nFFT < 1 || config.nMels < 1 || config.hopLength < 1 || config.winLength < 0 ||
        config.winLength > config.nFFT)
        throw std::invalid_argument("AudioMelSpectrogram: invalid lengths");
    config.padTo = std::max(config.padTo, 1);
    if (config.window.empty()) config.window = createHannWindow(config.winLength, config.windowPeriodic);
    if (config.window.size() != std::size_t(config.winLength))
        throw std::invalid_argument("AudioMelSpectrogram: wrong window length");
    const auto rows = std::size_t(config.nMels), bins = std::size_t(config.nFFT / 2 + 1);
    filterbank_ = config.filterbank.empty()
                      ? createMelFilterbank(config.nFFT, config.nMels, config.sampleRate, 0,
                                            float(config.sampleRate) / 2)
                      : platform::Matrix<float>(rows, bins, std::move(config.filterbank));
    config.filterbank.clear();

    // Most weights of a filter are 0. `bands_` says where the others are, so that only they are multiplied.
    for (std::size_t row = 0; row < rows; ++row) {
        const auto filter = filterbank_.row(row);
        const auto isWeight = [](float weight) { return weight != 0; };
        const auto first = std::find_if(filter.begin(), filter.end(), isWeight);
        const auto end = std::find_if(filter.rbegin(), filter.rend(), isWeight).base();
        bands_.push_back(first < end ? Band{std::size_t(first - filter.begin()), std::size_t(end - first)}
                                     : Band{});
    }
    if (config.nFFT % 2 == 0) transform_.emplace(config.nFFT); // odd lengths aren't supported
    frame_.resize(std::size_t(config.nFFT));
    power_.resize(bins);
}

std::vector<float> AudioMelSpectrogram::createHannWindow(int length, bool periodic) {
    std::vector<float> window(std::size_t(std::max(length, 0)), 1);
    constexpr float twoPi = 6.283185f;
    const int steps = periodic ? length : length - 1;
    for (int k = 0; steps > 0 && k < length; ++k)
        window[std::size_t(k)] = 0.5f * (1 - std::cos(twoPi * float(k) / float(steps)));
    return window;
}

platform::Matrix<float> AudioMelSpectrogram::createMelFilterbank(int nFFT, int nMels, int sampleRate,
                                                                 float fMin, float fMax) {
    // Filter i is a triangle: it begins at edges[i], has its peak at edges[i + 1] and ends at edges[i + 2].
    // The edges are equally spaced on the mel scale. Wide filters have a lower peak, so that all have the
    // same area.
    std::vector<float> edges;
    const float lowest = melOf(fMin), span = melOf(fMax) - lowest;
    for (int i = 0; i < nMels + 2; ++i) edges.push_back(hertzOf(lowest + span * float(i) / float(nMels + 1)));

    platform::Matrix<float> filters(std::size_t(nMels), std::size_t(nFFT / 2 + 1));
    for (std::size_t i = 0; i < filters.rows(); ++i) {
        const float lower = edges[i], centre = edges[i + 1], upper = edges[i + 2], peak = 2 / (upper - lower);
        for (std::size_t bin = 0; bin < filters.columns(); ++bin) {
            const float hertz = float(sampleRate) * float(bin) / float(nFFT);
            if (lower <= hertz && hertz < centre)
                filters(i, bin) = peak * (hertz - lower) / (centre - lower);
            else if (centre <= hertz && hertz <= upper)
                filters(i, bin) = peak * (upper - hertz) / (upper - centre);
        }
    }
    return filters;
}

void AudioMelSpectrogram::analyseFrame(float* mel, std::size_t step) {
    if (transform_) transform_->powerSpectrum(frame_, power_); // an odd `nFFT` always gives silence
    if (settings_.magPower != 2)
        for (float& power : power_) power = std::pow(power, settings_.magPower / 2);
    const float floor = settings_.logFloor;
    const bool addsFloor = settings_.logFloorMode == LogFloorMode::additive;
    for (std::size_t i = 0; i < bands_.size(); ++i) {
        const Band band = bands_[i];
        const float energy = platform::dotProduct(filterbank_.row(i).subspan(band.first, band.count),
                                                  std::span<const float>(power_).subspan(band.first));
        mel[i * step] = std::log(addsFloor ? energy + floor : std::max(energy, floor));
    }
}

platform::Matrix<float> AudioMelSpectrogram::compute(std::span<const float> audio) {
    const std::int64_t samples = std::int64_t(audio.size()), hop = settings_.hopLength,
                       window = settings_.winLength;
    // The division rounds towards 0, so sound that is a little shorter than the window also has a frame.
    const std::int64_t frames = std::max<std::int64_t>((samples - window) / hop + 1, 0);
    platform::Matrix<float> mel(std::size_t(settings_.nMels), std::size_t(frames));
    for (std::int64_t t = 0; t < frames; ++t) {
        std::fill(frame_.begin(), frame_.end(), 0.0f);
        const auto windowSamples =
            audio.subspan(std::size_t(t * hop), std::size_t(std::min(window, samples - t * hop)));
        std::ranges::copy(windowSamples, frame_.begin());
        platform::replaceInvalidSamples(std::span(frame_).first(windowSamples.size()));
        for (std::size_t k = 0; k < windowSamples.size(); ++k) frame_[k] *= settings_.window[k];
        analyseFrame(mel.values().data() + t, std::size_t(frames));
    }
    return mel;
}

AudioMelSpectrogram::Flat AudioMelSpectrogram::computeFlat(std::span<const float> audio, float sampleBefore) {
    return computeFrames(audio, sampleBefore, PaddingMode::center, {}, /*isTransposed=*/false);
}

AudioMelSpectrogram::Flat
AudioMelSpectrogram::computeFlatTransposed(std::span<const float> audio, float sampleBefore,
                                           PaddingMode paddingMode,
                                           std::optional<std::int64_t> expectedFrameCount) {
    return computeFrames(audio, sampleBefore, paddingMode, expectedFrameCount, /*isTransposed=*/true);
}

AudioMelSpectrogram::Flat AudioMelSpectrogram::computeFrames(std::span<const float> audio, float sampleBefore,
                                                             PaddingMode paddingMode,
                                                             std::optional<std::int64_t> expectedFrameCount,
                                                             bool isTransposed) {
    const Settings& config = settings_;
    const std::int64_t samples = std::int64_t(audio.size()), hop = config.hopLength,
                       window = config.winLength;
    const std::int64_t padding = paddingMode == PaddingMode::center ? config.nFFT / 2 : 0;
    // With `center`, each frame needs enough samples for a window. With `prePadded`, it needs enough for a
    // transform, which may be longer.
    const std::int64_t calculatedFrames = paddingMode == PaddingMode::center
                                              ? (samples + 2 * padding - window) / hop + 1
                                              : std::max<std::int64_t>((samples - config.nFFT) / hop + 1, 0);
    const std::int64_t frames = expectedFrameCount.value_or(calculatedFrames);
    const auto filters = std::size_t(config.nMels);
    if (frames <= 0 || audio.empty()) return {std::vector<float>(filters)}; // a single frame of zeros

    std::vector<float> emphasised(audio.begin(), audio.end());
    platform::replaceInvalidSamples(emphasised);
    platform::replaceInvalidSamples({&sampleBefore, 1});
    if (config.preemph != 0) {
        for (std::size_t i = emphasised.size() - 1; i > 0; --i)
            emphasised[i] -= config.preemph * emphasised[i - 1];
        emphasised[0] -= config.preemph * sampleBefore;
    }

    const std::int64_t paddedFrames = (frames + config.padTo - 1) / config.padTo * config.padTo;
    Flat result{.mel = std::vector<float>(filters * std::size_t(paddedFrames)),
                .melLength = frames,
                .numFrames = paddedFrames};
    // The window is in the middle of the frame.
    const std::int64_t offset = (config.nFFT - window) / 2;
    for (std::int64_t t = 0; t < frames; ++t) {
        // The window may begin before the sound or end after it. Only its part over the sound is copied.
        const std::int64_t start = t * hop + offset - padding;
        const std::int64_t first = std::clamp<std::int64_t>(-start, 0, window),
                           end = std::clamp<std::int64_t>(samples - start, first, window);
        std::fill(frame_.begin(), frame_.end(), 0.0f);
        for (std::int64_t k = first; k < end; ++k)
            frame_[std::size_t(offset + k)] =
                emphasised[std::size_t(start + k)] * config.window[std::size_t(k)];
        if (isTransposed) // the values of a frame are next to each other
            analyseFrame(result.mel.data() + std::size_t(t) * filters, /*step=*/1);
        else
            analyseFrame(result.mel.data() + t, std::size_t(paddedFrames));
    }
    return result;
}

} // namespace vantor
