#pragma once

#include "Platform/Compute/FourierTransform.h"
#include "Platform/Compute/Matrix.h"

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace vantor {

/// The loudness of sound by pitch and time, as logarithms on the mel scale: what diarizers and recognisers
/// listen to. Their models depend on these exact numbers. What is no sound in the samples counts as silence.
/// Holds scratch memory: one thread at a time.
class AudioMelSpectrogram {
public:
    enum class LogFloorMode {
        additive, ///< log(x + floor)
        clamped,  ///< log(max(x, floor))
    };
    enum class PaddingMode {
        center,    ///< half a transform of silence on each side
        prePadded, ///< none: the caller has seen to it
    };
    static constexpr float defaultPreemph = 0.97f;

    struct Settings {
        int sampleRate = 16000;
        int nMels = 128;
        int nFFT = 512;
        int hopLength = 160;
        int winLength = 400; ///< at most `nFFT`
        float preemph = defaultPreemph;
        int padTo = 1;      ///< the flat forms round their number of frames up to a multiple
        float magPower = 2; ///< of the magnitudes that the filters add up
        float logFloor = 0x1p-24f;
        LogFloorMode logFloorMode = LogFloorMode::additive;
        bool windowPeriodic = false;
        std::vector<float> window = {};     ///< in place of the Hann window: `winLength` values
        std::vector<float> filterbank = {}; ///< in place of the mel filters: `nMels` rows of `nFFT` / 2 + 1
    };
    AudioMelSpectrogram() : AudioMelSpectrogram(Settings{}) {}
    /// Throws std::invalid_argument for sizes that don't fit together.
    explicit AudioMelSpectrogram(Settings settings);

    const Settings& settings() const { return settings_; }
    const platform::Matrix<float>& getFilterbank() const { return filterbank_; }
    const std::vector<float>& getHannWindow() const { return settings_.window; }

    /// One row a mel filter, one column a frame. No padding, no pre-emphasis, and the window at the frame's
    /// start.
    platform::Matrix<float> compute(std::span<const float> audio);

    struct Flat {
        std::vector<float> mel;
        std::int64_t melLength = 0; ///< frames computed
        std::int64_t numFrames = 1; ///< frames in `mel`: behind the computed ones they are zero
    };
    /// One filter after another. `lastAudioSample` is what came before `audio` in the stream.
    Flat computeFlat(std::span<const float> audio, float lastAudioSample = 0);
    /// One frame after another. `expectedFrameCount` takes the place of the number that the audio gives.
    Flat computeFlatTransposed(std::span<const float> audio, float lastAudioSample = 0,
                               PaddingMode paddingMode = PaddingMode::center,
                               std::optional<std::int64_t> expectedFrameCount = {});

    static std::vector<float> createHannWindow(int length, bool periodic);
    static platform::Matrix<float> createMelFilterbank(int nFFT, int nMels, int sampleRate, float fMin,
                                                       float fMax);

private:
    /// The part of a filter that isn't zero.
    struct Band {
        std::size_t first = 0, count = 0;
    };

    Flat computeFrames(std::span<const float> audio, float lastAudioSample, PaddingMode paddingMode,
                       std::optional<std::int64_t> expectedFrameCount, bool frameByFrame);
    /// The frame's energies go to `mel`, `step` values apart.
    void analyseFrame(float* mel, std::size_t step);

    Settings settings_;
    platform::Matrix<float> filterbank_;
    std::vector<Band> bands_;
    std::optional<platform::RealFourierTransform> transform_; ///< none for an odd length: no sound then
    std::vector<float> frame_;
    std::vector<float> power_;
};

} // namespace vantor
