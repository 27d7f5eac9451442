#pragma once

#include <cstdint>
#include <memory>

extern "C" {
#include <libavutil/samplefmt.h>
}

struct SwrContext;

namespace platform {

/// Converts sound to another sample rate, sample type or number of channels. Wraps the conversion library.
/// Internal to this folder. Not thread-safe.
class Resampler {
public:
    struct Format { // unlike AVAudioFormat, also tells the type of the samples
        AVSampleFormat type = AV_SAMPLE_FMT_NONE;
        int rate = 0;
        int channels = 0;

        bool operator==(const Format&) const = default;
    };

    /// Throws AudioError::formatUnsupported.
    Resampler(const Format& source, const Format& target);
    ~Resampler();
    Resampler(Resampler&&) noexcept;
    Resampler& operator=(Resampler&&) noexcept;

    /// Returns the maximum number of frames that `count` more input frames can produce.
    int maxOutputFrames(int count) const;
    /// Consumes all input and buffers what doesn't fit into the output. Returns the number of frames written.
    int convert(std::uint8_t* const* output, int capacity, const std::uint8_t* const* input, int count);

    /// Discards all buffered audio, ready for another stream.
    void restart();

private:
    std::unique_ptr<SwrContext, void (*)(SwrContext*)> context_;
};

} // namespace platform
