#pragma once

#include "Platform/Compute/FourierTransform.h"
#include "Platform/Compute/Matrix.h"

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace vantor {

/// Computes log-mel spectrograms, the input of diarizers and recognisers. Their models depend on these exact
/// values. Samples that aren't finite count as silence. Not thread-safe, because it reuses buffers.
class AudioMelSpectrogram {
public:
    enum class LogFloorMode {
        additive, ///< log(x + floor)
        clamped,  ///< log(max(x, floor))
    };
    enum class PaddingMode {
        center,    ///< half a transform of silence on each side
        prePadded, ///< none: the caller has added it
    };
    static constexpr float defaultPreemph = 0.97f;

    struct Settings {
        int sampleRate = 16000;
        int nMels = 128;
        int nFFT = 512;
        int hopLength = 160;
        int winLength = 400; ///< at most `nFFT`
        float preemph = defaultPreemph;
        int padTo = 1;      ///< `computeFlat` and its variant round the number of frames up to a multiple
        float magPower = 2; ///< exponent of the magnitudes that the filters add up
        float logFloor = 0x1p-24f;
        LogFloorMode logFloorMode = LogFloorMode::additive;
        bool windowPeriodic = false;
        std::vector<float> window = {};     ///< instead of the Hann window: `winLength` values
        std::vector<float> filterbank = {}; ///< instead of the mel filters: `nMels` rows of `nFFT` / 2 + 1
    };
    AudioMelSpectrogram() : AudioMelSpectrogram(Settings{}) {}
    /// Throws std::invalid_argument if the sizes don't fit together.
    explicit AudioMelSpectrogram(Settings settings);

    const Settings& settings() const { return settings_; }
    const platform::Matrix<float>& getFilterbank() const { return filterbank_; }
    const std::vector<float>& getHannWindow() const { return settings_.window; }

    /// Returns one row per mel filter and one column per frame, without padding and pre-emphasis. The window
    /// is at the start of the frame.
    platform::Matrix<float> compute(std::span<const float> audio);

    struct Flat {
        std::vector<float> mel;
        std::int64_t melLength = 0; ///< frames computed
        std::int64_t numFrames = 1; ///< frames in `mel`; those after the computed ones are zero
    };
    /// Returns the values filter by filter. `lastAudioSample` is the sample before `audio` in the stream.
    Flat computeFlat(std::span<const float> audio, float lastAudioSample = 0);
    /// Returns the values frame by frame. `expectedFrameCount` overrides the calculated number of frames.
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
    /// Writes the frame's energies to `mel`, `step` values apart.
    void analyseFrame(float* mel, std::size_t step);

    Settings settings_;
    platform::Matrix<float> filterbank_;
    std::vector<Band> bands_;
    std::optional<platform::RealFourierTransform> transform_; ///< none for an odd `nFFT`: silence then
    std::vector<float> frame_;
    std::vector<float> power_;
};

} // namespace vantor
