#pragma once

#include "Platform/Audio/SampleConverter.h"
#include "VantorAudio/Foundation/AudioMelSpectrogram.h"

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace vantor {

/// Cuts 16 kHz audio into chunks of log-mel frames of 10 ms that overlap by their contexts. The frames don't
/// depend on the pieces in which the audio arrives, and only those of the next chunk are in memory. One
/// thread at a time.
///
///     stream.append(samples, 48000);
///     for (; const auto chunk = stream.next(); stream.advance()) …
class MelChunkStream {
public:
    static constexpr std::int64_t melFeatures = 128, hopLength = 160;
    static constexpr double sampleRate = 16000;

    struct Settings {
        std::int64_t core = 0; ///< mel frames from one chunk to the next
        std::int64_t leftContext = 0, rightContext = 0;
        std::int64_t lookAhead = 256; ///< samples needed after a frame's middle
    };
    /// Throws std::invalid_argument for impossible lengths.
    explicit MelChunkStream(const Settings& settings);

    struct Chunk {
        std::span<const float> features; ///< frame by frame; valid until the stream changes
        std::int64_t length = 0;         ///< mel frames, contexts included
        std::int64_t leftContext = 0, rightContext = 0;

        /// The contexts in encoder frames.
        std::int64_t leftFrames(std::int64_t subsampling) const {
            return (leftContext + subsampling / 2) / subsampling;
        }
        std::int64_t rightFrames(std::int64_t subsampling) const {
            return (rightContext + subsampling - 1) / subsampling;
        }
    };

    /// The pieces form one continuous signal, even if their rate isn't the model's. Throws
    /// platform::AudioError for an impossible rate.
    void append(std::span<const float> samples, double rate = sampleRate);
    /// No more audio will follow: the last frames are padded with silence.
    void end();
    void reset();

    /// Returns the next chunk once it is complete with its right context; `isLast` also returns what is left
    /// at the end. `advance` consumes it.
    std::optional<Chunk> next(bool isLast = false);
    /// Returns the next chunk of a recording, and removes the samples it needed from `recording`.
    std::optional<Chunk> next(std::span<const float>& recording, double rate);
    void advance();

    bool isEnded() const { return isEnded_; }
    std::int64_t sampleCount() const { return audioStart_ + std::ssize(audio_); }
    std::int64_t frameCount() const; ///< available so far

private:
    void computeFrames(std::int64_t end);

    const Settings settings_;
    AudioMelSpectrogram spectrogram_;
    platform::SampleConverter converter_{sampleRate};
    std::vector<float> audio_;
    std::int64_t audioStart_ = 0; ///< position of the first sample in the stream; silence comes before 0
    std::vector<float> frames_;
    std::int64_t framesStart_ = 0, framesEnd_ = 0; ///< the range in `frames_`
    std::int64_t position_ = 0, nextPosition_ = 0; ///< where the cores of this chunk and the next begin
    bool isEnded_ = false;
};

} // namespace vantor
