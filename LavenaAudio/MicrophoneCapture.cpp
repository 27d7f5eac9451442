#include "LavenaAudio/MicrophoneCapture.h"

#include "LavenaAudio/AudioCaptureError.h"
#include "LavenaAudio/DcOffsetFilter.h"
#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/Audio/AudioError.h"
#include "Platform/Audio/SampleConverter.h"

#include <algorithm>
#include <cstddef>
#include <span>
#include <utility>
#include <vector>

namespace lavena {

using platform::AudioError;
using platform::AVAudioPCMBuffer;
using platform::Microphone;
using platform::SampleConverter;

void MicrophoneCapture::start() {
    // Created before the lock is taken: its handler takes the lock, and its destructor waits for the handler.
    auto observer = std::make_unique<platform::MicrophoneObserver>([this] { switchDevice(); });
    std::lock_guard lock(mutex_);
    record(observer->device());
    observer_.swap(observer);
}

void MicrophoneCapture::stop() {
    std::unique_ptr<platform::MicrophoneObserver> observer;
    std::lock_guard lock(mutex_);
    microphone_.reset();
    observer = std::move(observer_);
}

/// A new microphone's sound, and the previous microphone, which stays in use until the new one delivers.
struct MicrophoneCapture::Sound {
    std::unique_ptr<Microphone> before;
    double begin = 0; ///< where the previous microphone's sound ends
    SampleConverter converter{16'000};
    DcOffsetFilter offsetFilter;
    std::vector<float> samples; ///< not yet passed on
    double time = 0;            ///< of the first of these samples
    bool isFirst = true;        ///< nothing has been passed on yet
};

/// Call with the lock held. If the device can't be recorded, the previous microphone stays in use.
void MicrophoneCapture::record(std::optional<std::uint32_t> device) {
    const auto sound = std::make_shared<Sound>();
    sound->before = std::move(microphone_);
    microphone_ = std::make_unique<Microphone>(device);
    try {
        microphone_->start([this, sound](const AVAudioPCMBuffer& buffer, double time) {
            if (sound->samples.empty()) sound->time = time;
            const std::size_t known = sound->samples.size();
            sound->converter.convert(buffer.loudMean(), buffer.format().sampleRate, sound->samples);
            sound->offsetFilter.apply(std::span(sound->samples).subspan(known));
            deliver(*sound);
        });
    } catch (const AudioError& error) {
        microphone_ = std::move(sound->before);
        using Case = AudioCaptureError::Case;
        if (error.kind == AudioError::Case::serverUnavailable) throw;
        if (error.kind == AudioError::Case::noInputDevice) throw AudioCaptureError(Case::noInputDevice);
        if (error.kind == AudioError::Case::captureDenied) throw AudioCaptureError(Case::microphoneDenied);
        throw AudioCaptureError(Case::engine, error.what());
    }
}

void MicrophoneCapture::deliver(Sound& sound) {
    auto& [before, begin, converter, offsetFilter, samples, time, isFirst] = sound;
    if (before) {
        // The previous microphone may still owe its last 0.15 s, so wait until the new one has as much.
        if (samples.size() < 2400) return;
        before.reset();
        begin = heardUntil_;
    }
    const double known = std::clamp((begin - time) * 16'000, 0.0, double(samples.size()));
    samples.erase(samples.begin(), samples.begin() + std::ptrdiff_t(known));
    time = std::max(time, begin);
    heardUntil_ = time + double(samples.size()) / 16'000;
    if (!samples.empty()) onSamples({samples, time, std::exchange(isFirst, false)});
    samples.clear();
}

void MicrophoneCapture::switchDevice() {
    std::exception_ptr failure;
    {
        std::lock_guard lock(mutex_);
        if (!observer_) return; // stopped meanwhile
        try {
            record(observer_->device());
        } catch (const platform::Error& error) {
            failure = std::make_exception_ptr(
                AudioCaptureError(AudioCaptureError::Case::deviceChangeFailed, error.what()));
        }
    }
    if (failure) onError(failure);
}

} // namespace lavena
