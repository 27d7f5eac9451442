#pragma once

#include "Platform/Audio/AVAudioConverter.h"

#include <optional>
#include <vector>

namespace platform {
class AVAudioPCMBuffer;
}

namespace lavena {

/// Turns one stream of sound, in whatever format, into 16 kHz mono: the plain average of its channels. One
/// stream, one thread. Throws platform::AudioError when a buffer can't be converted.
class PCMConverter {
public:
    /// Continues the buffers before it, unless the format has changed. What a buffer's end needs of the next
    /// one comes with that.
    std::vector<float> convert(const platform::AVAudioPCMBuffer& buffer);
    /// The end of the stream: what is still inside.
    std::vector<float> flush();

private:
    std::optional<platform::AVAudioConverter> converter_; ///< none while the sound comes as it is wanted
};

} // namespace lavena
