#include "Platform/Audio/AVAudioFormat.h"

#include <fmt/format.h>

namespace platform {

std::string AVAudioFormat::description() const {
    return fmt::format("{} ch, {} Hz", channelCount, sampleRate);
}

} // namespace platform
