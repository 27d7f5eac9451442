#include "LavenaAudio/MicrophoneCapture.h"

#include "LavenaAudio/AudioCaptureError.h"
#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/Audio/AudioError.h"
#include "Platform/Audio/SampleConverter.h"

#include <utility>
#include <vector>

namespace lavena {

using platform::AudioError;
using platform::AVAudioPCMBuffer;
using platform::SampleConverter;

void MicrophoneCapture::start() {
    // Outside the lock, which its handler takes and its destructor waits for.
    auto observer = std::make_unique<platform::MicrophoneObserver>([this] { recordAnew(); });
    std::lock_guard lock(mutex_);
    record();
    observer_.swap(observer);
}

void MicrophoneCapture::stop() {
    std::unique_ptr<platform::MicrophoneObserver> observer;
    std::lock_guard lock(mutex_);
    microphone_.stop();
    observer = std::move(observer_);
}

/// Under the lock.
void MicrophoneCapture::record() {
    try {
        microphone_.start([this, converter = std::make_shared<SampleConverter>(16'000)](
                              const AVAudioPCMBuffer& buffer, double time) {
            std::vector<float> samples;
            converter->convert(buffer.loudMean(), buffer.format().sampleRate, samples);
            if (!samples.empty()) onSamples({samples, time});
        });
    } catch (const AudioError& error) {
        using Case = AudioCaptureError::Case;
        if (error.kind == AudioError::Case::serverUnavailable) throw;
        if (error.kind == AudioError::Case::noInputDevice) throw AudioCaptureError(Case::noInputDevice);
        if (error.kind == AudioError::Case::captureDenied) throw AudioCaptureError(Case::microphoneDenied);
        throw AudioCaptureError(Case::engine, error.what());
    }
}

void MicrophoneCapture::recordAnew() {
    std::exception_ptr failure;
    {
        std::lock_guard lock(mutex_);
        if (!observer_) return; // stopped meanwhile
        try {
            record();
        } catch (const platform::Error& error) {
            failure = std::make_exception_ptr(
                AudioCaptureError(AudioCaptureError::Case::deviceChangeFailed, error.what()));
        }
    }
    if (failure) onError(failure);
}

} // namespace lavena
