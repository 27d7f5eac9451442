#pragma once

#include "Platform/Audio/SampleConverter.h"
#include "VantorAudio/Foundation/AudioMelSpectrogram.h"

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace vantor {

/// Cuts 16 kHz sound into chunks of log-mel frames of 10 ms that overlap by their contexts. However the sound
/// comes, the frames are those of the whole recording; only those of the next chunk are in memory. One thread
/// at a time.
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
        std::int64_t lookAhead = 256; ///< samples that must follow a frame's middle
    };
    /// Throws std::invalid_argument for lengths that no chunk can have.
    explicit MelChunkStream(const Settings& settings);

    struct Chunk {
        std::span<const float> features; ///< frame after frame; valid until the stream changes
        std::int64_t length = 0;         ///< mel frames, contexts included
        std::int64_t leftContext = 0, rightContext = 0;

        /// The contexts in frames of the encoder.
        std::int64_t leftFrames(std::int64_t subsampling) const {
            return (leftContext + subsampling / 2) / subsampling;
        }
        std::int64_t rightFrames(std::int64_t subsampling) const {
            return (rightContext + subsampling - 1) / subsampling;
        }
    };

    /// All pieces are one signal, also when their rate isn't the model's. Throws platform::AudioError for a
    /// rate that no sound has.
    void append(std::span<const float> samples, double rate = sampleRate);
    /// No sound will follow: the last frames reach into silence.
    void end();
    void reset();

    /// The next chunk, again and again until `advance`. It is whole and has its right context; `isLast` also
    /// gives what is left at the end.
    std::optional<Chunk> next(bool isLast = false);
    /// The next chunk of a recording, of which it takes as much as it needs.
    std::optional<Chunk> next(std::span<const float>& recording, double rate);
    void advance();

    bool isEnded() const { return isEnded_; }
    std::int64_t sampleCount() const { return audioStart_ + std::ssize(audio_); }
    std::int64_t frameCount() const; ///< that the sound so far gives

private:
    void computeFrames(std::int64_t end);

    const Settings settings_;
    AudioMelSpectrogram spectrogram_;
    platform::SampleConverter converter_{sampleRate};
    std::vector<float> audio_;
    std::int64_t audioStart_ = 0; ///< the first sample's place in the stream; silence lies before 0
    std::vector<float> frames_;
    std::int64_t framesStart_ = 0, framesEnd_ = 0; ///< those in `frames_`
    std::int64_t position_ = 0, nextPosition_ = 0; ///< where this chunk's core begins, and the next one's
    bool isEnded_ = false;
};

} // namespace vantor
