#include "LavenaAudio/SystemAudioCapture.h"

#include "Platform/Audio/AVAudioPCMBuffer.h"

namespace lavena {

void SystemAudioCapture::start() {
    audio_.start(
        [this](const platform::AVAudioPCMBuffer& buffer) {
            onSamples({{buffer.floatChannelData(0), buffer.frameLength()}});
        },
        [this](const std::exception_ptr& error) { onError(error); });
}

} // namespace lavena
