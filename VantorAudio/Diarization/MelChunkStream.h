#pragma once

#include "Platform/Audio/SampleConverter.h"
#include "VantorAudio/Foundation/AudioMelSpectrogram.h"

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace vantor {

/// Turns a stream of audio into chunks of log-mel frames. Such a frame holds the loudness of 128 frequency
/// bands, and there is one every 10 ms. A chunk consists of its core, which follows directly after the
/// previous core, and of a context on each side, which repeats frames of the neighbouring chunks.
///
/// The audio may arrive in pieces of any size. Audio that later chunks don't need is dropped. Not
/// thread-safe.
///
///     stream.append(samples, 48000);
///     for (; const auto chunk = stream.next(); stream.advance()) …
class MelChunkStream {
public:
    static constexpr std::int64_t melFeatures = 128, hopLength = 160;
    static constexpr double sampleRate = 16000;

    struct Settings {
        std::int64_t core = 0; ///< mel frames in a chunk without its contexts
        std::int64_t leftContext = 0, rightContext = 0;
        std::int64_t lookAhead = 256; ///< samples needed after a frame's middle to compute it
    };
    /// Throws std::invalid_argument if the core is empty or a context is negative.
    explicit MelChunkStream(const Settings& settings);

    struct Chunk {
        std::span<const float> features; ///< frame by frame; valid until the stream changes
        std::int64_t length = 0;         ///< mel frames in the chunk, contexts included
        std::int64_t leftContext = 0, rightContext = 0;

        /// Return the lengths of the contexts in encoder frames, each of which covers `subsampling` mel
        /// frames.
        std::int64_t leftFrames(std::int64_t subsampling) const {
            return (leftContext + subsampling / 2) / subsampling;
        }
        std::int64_t rightFrames(std::int64_t subsampling) const {
            return (rightContext + subsampling - 1) / subsampling;
        }
    };

    /// Adds audio, and resamples it to 16 kHz if its rate is different. The pieces form one continuous
    /// signal. Throws platform::AudioError for an invalid rate.
    void append(std::span<const float> samples, double rate = sampleRate);
    /// Ends the stream. Its last frames are padded with silence.
    void end();
    void reset();

    /// Returns the next chunk, or nothing if its core or right context is incomplete. With `isLast`, returns
    /// an incomplete chunk, too. Calling it again returns the same chunk, until `advance` moves on to the
    /// following one.
    std::optional<Chunk> next(bool isLast = false);
    /// Returns the next chunk of a whole recording, or nothing after the last one. Samples that have been
    /// read are removed from the beginning of `recording`, so pass the same variable each time.
    std::optional<Chunk> next(std::span<const float>& recording, double rate);
    void advance();

    bool isEnded() const { return isEnded_; }
    std::int64_t sampleCount() const { return audioStart_ + std::ssize(audio_); }
    std::int64_t frameCount() const; ///< mel frames available so far

private:
    void computeFrames(std::int64_t end);

    const Settings settings_;
    AudioMelSpectrogram spectrogram_;
    platform::SampleConverter converter_{sampleRate};
    std::vector<float> audio_;
    std::int64_t audioStart_ = 0; ///< position of the first sample in the stream; silence comes before 0
    std::vector<float> frames_;
    std::int64_t framesStart_ = 0, framesEnd_ = 0; ///< first frame in `frames_`, and the one after the last
    std::int64_t position_ = 0, nextPosition_ = 0; ///< where the cores of this chunk and the next begin
    bool isEnded_ = false;
};

} // namespace vantor
