#pragma once

#include "VantorAudio/Foundation/AudioMelSpectrogram.h"

#include <cstdint>
#include <span>
#include <vector>

namespace vantor {

/// A log-mel spectrogram: for each frame of sound, the logarithms of its energy in 128 frequency bands.
/// `data` contains all frames of the first band, then those of the second, and so on.
struct LFM3AudioMelBuffer {
    static constexpr std::int64_t bands = 128;
    std::vector<float> data;
    std::int64_t frames = 0; ///< number of frames, one every 10 ms

    /// Returns all frames of a band.
    std::span<const float> band(std::int64_t index) const {
        return std::span(data).subspan(std::size_t(index * frames), std::size_t(frames));
    }
    /// Adds the frames of another spectrogram after those of this one.
    void append(const LFM3AudioMelBuffer& other);
    /// Returns the frames from `first` up to, but not including, `end`.
    LFM3AudioMelBuffer columns(std::int64_t first, std::int64_t end) const;
};

/// Computes the encoder's input. Frames are 25 ms long and overlap: one begins every 10 ms, the first one
/// with the first sample. One thread at a time.
class LFM3AudioLogMel {
public:
    static constexpr std::int64_t window = 400, hop = 160; ///< samples

    /// Returns all frames; the last one is padded with silence.
    LFM3AudioMelBuffer operator()(std::span<const float> samples);
    /// Returns only the complete frames.
    LFM3AudioMelBuffer frames(std::span<const float> samples);
    /// Returns the length of the samples after their last frame has been padded. For example, 401 samples
    /// become 560: two frames, the second of which begins at sample 160 and has 400 samples.
    static std::int64_t paddedLength(std::int64_t samples);

private:
    AudioMelSpectrogram spectrogram_{
        AudioMelSpectrogram::Settings{.nMels = LFM3AudioMelBuffer::bands,
                                      .nFFT = window,
                                      .hopLength = hop,
                                      .winLength = window,
                                      .logFloor = 1e-12f,
                                      .logFloorMode = AudioMelSpectrogram::LogFloorMode::clamped,
                                      .windowPeriodic = true}};
};

/// Like LFM3AudioLogMel, but for audio that arrives in pieces. `mel` must outlive this object.
class LFM3AudioMelStream {
public:
    explicit LFM3AudioMelStream(LFM3AudioLogMel& mel) : mel_(&mel) {}

    /// Adds samples, and returns the frames that they complete. With `isFinal`, also returns the last frame,
    /// padded with silence. Returns none after that.
    LFM3AudioMelBuffer push(std::span<const float> samples, bool isFinal);

private:
    LFM3AudioLogMel* mel_;
    std::vector<float> pending_; ///< all samples so far that later frames need
    std::int64_t totalSamples_ = 0, emittedFrames_ = 0;
    bool isFinished_ = false;
};

} // namespace vantor
