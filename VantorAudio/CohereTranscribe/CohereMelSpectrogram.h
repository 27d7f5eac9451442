#pragma once

#include "Platform/Compute/Matrix.h"
#include "VantorAudio/Foundation/AudioMelSpectrogram.h"

#include <algorithm>
#include <cstdint>
#include <span>

namespace vantor {

/// The preprocessing of Cohere Transcribe: a log-mel spectrogram. It describes sound as frames, with the
/// loudness in each band of pitches. The values of a band are normalised to mean 0 and deviation 1 over the
/// whole sound. Immutable, so thread-safe.
class CohereMelSpectrogram {
public:
    /// Lengths are in samples, frequencies in Hz.
    struct Config {
        int sampleRate;
        int winLength; ///< at least 2
        int hopLength;
        int nMels;
        float fMin, fMax;
        float preemph;      ///< how much of the previous sample is subtracted from each; 0 for none
        float magPower;     ///< exponent of the magnitudes that are added up
        float logZeroGuard; ///< avoids the logarithm of 0
        float cmvnEpsilon;  ///< added to the deviation before dividing by it, so that it isn't 0
    };
    /// Throws std::invalid_argument for sizes that don't fit together.
    explicit CohereMelSpectrogram(const Config& config);

    struct Output {
        platform::Matrix<float> mel;  ///< rows are bands, columns are frames
        std::int64_t validFrames = 0; ///< the frames after these are padding
    };
    /// Returns the frames of the sound, and one frame of padding. Padding is zero.
    Output compute(std::span<const float> audio) const;
    /// Returns how many whole frames the samples fill.
    std::int64_t validFrameCount(std::int64_t samples) const {
        return std::max<std::int64_t>(0, samples) / settings_.hopLength;
    }

    /// Cuts off frames or adds silent ones, to match the number that the encoder expects.
    static Output padOrTruncate(Output output, std::int64_t fixedFrames);

private:
    AudioMelSpectrogram::Settings settings_;
    float epsilon_;
};

} // namespace vantor
