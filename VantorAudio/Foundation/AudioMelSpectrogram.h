#pragma once

#include "Platform/Compute/FourierTransform.h"
#include "Platform/Compute/Matrix.h"

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace vantor {

/// Computes log-mel spectrograms, the input of diarizers and recognisers. Such a spectrogram describes each
/// short frame of sound by the logarithms of its energy in several frequency bands. The bands are spaced by
/// the mel scale, as people hear pitch.
///
/// The models depend on exactly these calculations. Samples that aren't finite count as silence. Not
/// thread-safe, because it reuses buffers.
class AudioMelSpectrogram {
public:
    enum class LogFloorMode {
        additive, ///< log(x + floor)
        clamped,  ///< log(max(x, floor))
    };
    enum class PaddingMode {
        center,    ///< adds `nFFT` / 2 samples of silence on each side
        prePadded, ///< adds nothing, because the caller has done so
    };
    static constexpr float defaultPreemph = 0.97f; ///< see `Settings::preemph`

    struct Settings {
        int sampleRate = 16000;
        int nMels = 128;                ///< mel filters: values per frame
        int nFFT = 512;                 ///< samples per Fourier transform
        int hopLength = 160;            ///< samples from one frame to the next
        int winLength = 400;            ///< samples per frame, at most `nFFT`
        float preemph = defaultPreemph; ///< how much of the previous sample is subtracted from each
        int padTo = 1;                  ///< `Flat` is padded to a multiple of this number of frames
        float magPower = 2;             ///< 2 to add up energies, 1 to add up magnitudes
        float logFloor = 0x1p-24f;      ///< avoids the logarithm of 0, see LogFloorMode
        LogFloorMode logFloorMode = LogFloorMode::additive;
        bool windowPeriodic = false;        ///< leaves out the 0 with which a Hann window ends
        std::vector<float> window = {};     ///< `winLength` values; if empty, a Hann window is used
        std::vector<float> filterbank = {}; ///< `nMels` rows of `nFFT` / 2 + 1 weights; if empty, mel filters
    };
    AudioMelSpectrogram() : AudioMelSpectrogram(Settings{}) {}
    /// Throws std::invalid_argument if the sizes don't fit together.
    explicit AudioMelSpectrogram(Settings settings);

    const Settings& settings() const { return settings_; }
    const platform::Matrix<float>& getFilterbank() const { return filterbank_; }
    /// Returns the window in use. Despite the name, this is `Settings::window` if the caller has set that.
    const std::vector<float>& getHannWindow() const { return settings_.window; }

    /// Returns one row per mel filter and one column per frame. Doesn't pad the sound, and ignores `preemph`.
    /// If `nFFT` is longer than the window, the rest of each frame is silent.
    platform::Matrix<float> compute(std::span<const float> audio);

    /// A spectrogram as a plain list of values. Without any sound, it consists of a single frame of padding.
    struct Flat {
        std::vector<float> mel;
        std::int64_t melLength = 0; ///< number of frames in `mel` without padding
        std::int64_t numFrames = 1; ///< number of all frames in `mel`, including the padding, which is zero
    };
    /// Returns the values of the first mel filter for all frames, then those of the second filter, and so on.
    /// `lastAudioSample` is the sample before `audio` in the stream, which `preemph` needs.
    Flat computeFlat(std::span<const float> audio, float lastAudioSample = 0);
    /// Returns all values of the first frame, then those of the second, and so on. `expectedFrameCount`
    /// overrides the calculated number of frames.
    Flat computeFlatTransposed(std::span<const float> audio, float lastAudioSample = 0,
                               PaddingMode paddingMode = PaddingMode::center,
                               std::optional<std::int64_t> expectedFrameCount = {});

    /// Returns a Hann window: factors that rise from 0 to 1 and fall again, to fade a frame in and out.
    static std::vector<float> createHannWindow(int length, bool periodic);
    /// Returns one row per mel filter: its weight for each frequency of the Fourier transform. The filters
    /// cover `fMin` to `fMax`, in hertz.
    static platform::Matrix<float> createMelFilterbank(int nFFT, int nMels, int sampleRate, float fMin,
                                                       float fMax);

private:
    /// The part of a filter that isn't zero.
    struct Band {
        std::size_t first = 0, count = 0;
    };

    /// Implements `computeFlat` and, with `isTransposed`, `computeFlatTransposed`.
    Flat computeFrames(std::span<const float> audio, float sampleBefore, PaddingMode paddingMode,
                       std::optional<std::int64_t> expectedFrameCount, bool isTransposed);
    /// Applies the mel filters to `frame_`. Writes the results to `mel`, `step` elements apart.
    void analyseFrame(float* mel, std::size_t step);

    Settings settings_;
    platform::Matrix<float> filterbank_;
    std::vector<Band> bands_; ///< one per mel filter
    /// Unset if `nFFT` is odd, because only even lengths are supported. `power_` then stays 0, as in silence.
    std::optional<platform::RealFourierTransform> transform_;
    std::vector<float> frame_; ///< samples of the current frame
    std::vector<float> power_; ///< the current frame's energy at each frequency
};

} // namespace vantor
