#pragma once

#include "VantorAudio/Foundation/AudioMelSpectrogram.h"

#include <cstdint>
#include <span>
#include <vector>

namespace vantor {

/// A log-mel spectrogram, stored band by band.
struct LFM3AudioMelBuffer {
    static constexpr std::int64_t bands = 128;
    std::vector<float> data;
    std::int64_t frames = 0; ///< of 10 ms

    std::span<const float> band(std::int64_t index) const {
        return std::span(data).subspan(std::size_t(index * frames), std::size_t(frames));
    }
    void append(const LFM3AudioMelBuffer& other);
    /// Returns the frames in [`first`, `end`).
    LFM3AudioMelBuffer columns(std::int64_t first, std::int64_t end) const;
};

/// Computes the encoder's input: 25 ms frames every 10 ms, from the first sample on. One thread at a time.
class LFM3AudioLogMel {
public:
    static constexpr std::int64_t window = 400, hop = 160; ///< samples

    /// Returns all frames; the last one is padded with silence.
    LFM3AudioMelBuffer operator()(std::span<const float> samples);
    /// Returns only the complete frames.
    LFM3AudioMelBuffer frames(std::span<const float> samples);
    /// Returns the number of samples including that padding.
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

/// Computes the same frames for audio that arrives in pieces. `mel` must outlive it.
class LFM3AudioMelStream {
public:
    explicit LFM3AudioMelStream(LFM3AudioLogMel& mel) : mel_(&mel) {}

    /// Returns the frames that these samples complete; none after the final push.
    LFM3AudioMelBuffer push(std::span<const float> samples, bool isFinal);

private:
    LFM3AudioLogMel* mel_;
    std::vector<float> pending_; ///< from the start of the next frame
    std::int64_t totalSamples_ = 0, emittedFrames_ = 0;
    bool isFinished_ = false;
};

} // namespace vantor
