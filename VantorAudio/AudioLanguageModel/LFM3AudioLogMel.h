#pragma once

#include "VantorAudio/Foundation/AudioMelSpectrogram.h"

#include <cstdint>
#include <span>
#include <vector>

namespace vantor {

/// Loudness by pitch and time, one band after another.
struct LFM3AudioMelBuffer {
    static constexpr std::int64_t bands = 128;
    std::vector<float> data;
    std::int64_t frames = 0; ///< of 10 ms

    std::span<const float> band(std::int64_t index) const {
        return std::span(data).subspan(std::size_t(index * frames), std::size_t(frames));
    }
    void append(const LFM3AudioMelBuffer& other);
    /// The frames from `first` up to `end`.
    LFM3AudioMelBuffer columns(std::int64_t first, std::int64_t end) const;
};

/// What the audio encoder hears: a frame of 25 ms each 10 ms, from the sound's first sample on. One thread at
/// a time.
class LFM3AudioLogMel {
public:
    static constexpr std::int64_t window = 400, hop = 160; ///< samples

    /// All of the sound, with silence behind it up to a whole frame.
    LFM3AudioMelBuffer operator()(std::span<const float> samples);
    /// The whole frames that there are.
    LFM3AudioMelBuffer frames(std::span<const float> samples);
    /// With that silence.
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

/// The same frames of sound that comes in pieces. Uses the front end that it was made with.
class LFM3AudioMelStream {
public:
    explicit LFM3AudioMelStream(LFM3AudioLogMel& mel) : mel_(&mel) {}

    /// The frames that these samples complete. Nothing comes after the final ones.
    LFM3AudioMelBuffer push(std::span<const float> samples, bool isFinal);

private:
    LFM3AudioLogMel* mel_;
    std::vector<float> pending_; ///< from the first sample of the next frame on
    std::int64_t totalSamples_ = 0, emittedFrames_ = 0;
    bool isFinished_ = false;
};

} // namespace vantor
