#include "LavenaAudio/SystemAudioCapture.h"

#include "LavenaAudio/AudioCaptureError.h"
#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/Audio/AudioError.h"

namespace lavena {

void SystemAudioCapture::start() {
    try {
        audio_.start(
            [this](const platform::AVAudioPCMBuffer& buffer, double time) {
                onSamples({{buffer.floatChannelData(0), buffer.frameLength()}, time});
            },
            [this](const platform::AudioError& error) {
                onError(std::make_exception_ptr(
                    AudioCaptureError(AudioCaptureError::Case::engine, error.what())));
            });
    } catch (const platform::AudioError&) {
        // Despite its name, this case means that the sound of other programs can't be recorded.
        throw AudioCaptureError(AudioCaptureError::Case::noDisplay);
    }
}

} // namespace lavena
