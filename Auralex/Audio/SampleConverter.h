#pragma once

#include "Platform/Audio/AVAudioConverter.h"

#include <vector>

namespace auralex {

/// Turns one stream of sound, buffer by buffer, into 16 kHz mono samples. No seams between the buffers. One
/// thread at a time.
class SampleConverter {
public:
    /// Throws AudioError for a format that is none.
    explicit SampleConverter(const platform::AVAudioFormat& source);

    /// Appends what is ready: the last few samples come with the next buffer, or with finish().
    void convert(const platform::AVAudioPCMBuffer& buffer, std::vector<float>& samples);
    void finish(std::vector<float>& samples);

private:
    void run(const platform::AVAudioPCMBuffer* buffer, std::vector<float>& samples);

    platform::AVAudioConverter converter_;
};

} // namespace auralex
