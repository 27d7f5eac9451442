#include "LavenaAudio/SystemAudioCapture.h"

#include "LavenaAudio/AudioCaptureError.h"
#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/Audio/AudioError.h"

namespace lavena {

namespace {

AudioCaptureError captureError(const platform::AudioError& error) {
    return AudioCaptureError(AudioCaptureError::Case::engine, error.what());
}

} // namespace

void SystemAudioCapture::start() {
    try {
        audio_.start(
            [this](const platform::AVAudioPCMBuffer& buffer, double time) {
                onSamples({{buffer.floatChannelData(0), buffer.frameLength()}, time});
            },
            [this](const platform::AudioError& error) {
                onError(std::make_exception_ptr(captureError(error)));
            });
    } catch (const platform::AudioError& error) {
        throw captureError(error);
    }
}

} // namespace lavena
