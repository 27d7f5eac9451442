#pragma once

#include <cstdint>
#include <memory>

extern "C" {
#include <libavutil/samplefmt.h>
}

struct SwrContext;

namespace platform {

/// The conversion library with this system's settings, for the sources of this folder. One thread at a time.
class Resampler {
public:
    struct Layout {
        AVSampleFormat type = AV_SAMPLE_FMT_NONE;
        int rate = 0;
        int channels = 0;

        bool operator==(const Layout&) const = default;
    };

    /// Throws AudioError::formatUnsupported.
    Resampler(const Layout& source, const Layout& target);
    ~Resampler();
    Resampler(Resampler&&) noexcept;
    Resampler& operator=(Resampler&&) noexcept;

    /// The frames that so many more can bring about, at most.
    int room(int count) const;
    /// Takes all input, keeps what has no room in the output yet, and returns the number of frames put out.
    int convert(std::uint8_t* const* output, int room, const std::uint8_t* const* input, int count);

    /// Forgets the stream and is ready for another.
    void restart();

private:
    std::unique_ptr<SwrContext, void (*)(SwrContext*)> context_;
};

} // namespace platform
