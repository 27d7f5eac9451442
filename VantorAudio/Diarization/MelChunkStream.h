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
/// The audio may arrive in pieces of any size. It is dropped when no later chunk needs it. Not thread-safe.
///
///     stream.append(samples, /*rate=*/48000);
///     for (; const auto chunk = stream.next(); stream.advance()) …
class MelChunkStream {
public:
    static constexpr std::int64_t melFeatures = 128; ///< values per frame
    static constexpr std::int64_t hopLength = 160;   ///< samples from one frame to the next
    static constexpr double sampleRate = 16000;

    struct Settings {
        std::int64_t core = 0;                          ///< mel frames in a chunk without its contexts
        std::int64_t leftContext = 0, rightContext = 0; ///< mel frames in each context
        /// How much sound must follow the middle of a mel frame before the frame is computed. By default,
        /// this is half of the 512 samples that a frame covers.
        std::int64_t samplesAfterFrameMiddle = 256;
    };
    /// Throws std::invalid_argument if the core is empty or a context is negative.
    explicit MelChunkStream(const Settings& settings);

    struct Chunk {
        std::span<const float> features;                ///< frame by frame; valid until the stream changes
        std::int64_t length = 0;                        ///< mel frames in the chunk, contexts included
        std::int64_t leftContext = 0, rightContext = 0; ///< shorter at the ends of the stream

        /// Return the lengths of the contexts in encoder frames, each of which covers `subsampling` mel
        /// frames. The left context is rounded to the nearest number. The right one is rounded up, because
        /// the last encoder frame of a recording may be incomplete.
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

    /// Returns the next chunk, or nothing until all sound for its core and its right context has arrived.
    /// `allowIncomplete` returns it even if a part is missing. Returns the same chunk until `advance`.
    std::optional<Chunk> next(bool allowIncomplete = false);
    /// Returns the next chunk of a complete recording, or nothing after the last one. Moves the samples that
    /// it needs from the beginning of `recording` to the stream, so pass the same variable each time. Ends
    /// the stream after the last sample.
    std::optional<Chunk> next(std::span<const float>& recording, double rate = sampleRate);
    void advance(); ///< moves on to the following chunk

    bool isEnded() const { return isEnded_; }
    std::int64_t sampleCount() const { return audioStart_ + std::ssize(audio_); } ///< so far, at 16 kHz
    std::int64_t frameCount() const; ///< mel frames available so far

private:
    void computeFrames(std::int64_t end); ///< computes the missing frames before `end`

    const Settings settings_;
    AudioMelSpectrogram spectrogram_;
    platform::SampleConverter converter_{sampleRate};
    std::vector<float> audio_;
    /// Where `audio_` begins in the stream. The silence that precedes the stream has negative positions.
    std::int64_t audioStart_ = 0;
    std::vector<float> frames_;
    std::int64_t framesStart_ = 0, framesEnd_ = 0;   ///< first frame in `frames_`, and the one after the last
    std::int64_t coreStart_ = 0, nextCoreStart_ = 0; ///< first frames of this core and of the next one
    bool isEnded_ = false;
};

} // namespace vantor
