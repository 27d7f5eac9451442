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
    // The observer's destructor waits for its handler, which takes the lock. If record() throws, the lock
    // must be released before the observer is destroyed, so the observer is created first.
    auto observer = std::make_unique<platform::MicrophoneObserver>([this] { switchDevice(); });
    std::lock_guard lock(mutex_);
    record(observer->device());
    observer_.swap(observer);
}

void MicrophoneCapture::stop() {
    // Destroyed after the lock is released, because its destructor waits for a handler that takes the lock.
    std::unique_ptr<platform::MicrophoneObserver> observer;
    std::lock_guard lock(mutex_);
    microphone_.reset();
    observer = std::move(observer_);
}

/// The sound that a newly opened microphone has recorded but not yet passed on. Also holds the previous
/// microphone, which stays in use until the new one delivers sound.
struct MicrophoneCapture::Sound {
    std::unique_ptr<Microphone> previous; ///< the previous microphone, until the new one replaces it
    double previousEnd = 0;               ///< when the previous microphone's sound ends
    SampleConverter converter{16'000};
    DcOffsetFilter offsetFilter;
    std::vector<float> samples; ///< not yet passed on
    double time = 0;            ///< when the first of these samples was recorded
    bool isFirst = true;        ///< whether nothing has been passed on yet
};

/// Starts to record a device. If that fails, the previous microphone stays in use. Call this with the lock
/// held.
void MicrophoneCapture::record(std::optional<std::uint32_t> device) {
    const auto sound = std::make_shared<Sound>();
    sound->previous = std::move(microphone_);
    microphone_ = std::make_unique<Microphone>(device);
    try {
        microphone_->start([this, sound](const AVAudioPCMBuffer& buffer, double time) {
            if (sound->samples.empty()) sound->time = time;
            // Only the new samples are filtered. The earlier ones already were.
            const std::size_t filtered = sound->samples.size();
            sound->converter.convert(buffer.meanKeepingLoudness(), buffer.format().sampleRate,
                                     sound->samples);
            sound->offsetFilter.apply(std::span(sound->samples).subspan(filtered));
            deliver(*sound);
        });
    } catch (const AudioError& error) {
        microphone_ = std::move(sound->previous);
        using Case = AudioCaptureError::Case;
        if (error.kind == AudioError::Case::serverUnavailable) throw;
        if (error.kind == AudioError::Case::noInputDevice) throw AudioCaptureError(Case::noInputDevice);
        if (error.kind == AudioError::Case::captureDenied) throw AudioCaptureError(Case::microphoneDenied);
        throw AudioCaptureError(Case::engine, error.what());
    }
}

void MicrophoneCapture::deliver(Sound& sound) {
    auto& [previous, previousEnd, converter, offsetFilter, samples, time, isFirst] = sound;
    if (previous) {
        // The last 0.15 s of the previous microphone's sound may still arrive. So it stays open until the new
        // one has recorded as much, which is 2400 samples at 16 kHz.
        if (samples.size() < 2400) return;
        previous.reset();
        previousEnd = deliveredUntil_;
    }
    // Drop the samples for the time that the previous microphone has already covered.
    const double covered = std::clamp((previousEnd - time) * 16'000, 0.0, double(samples.size()));
    samples.erase(samples.begin(), samples.begin() + std::ptrdiff_t(covered));
    time = std::max(time, previousEnd);
    deliveredUntil_ = time + double(samples.size()) / 16'000;
    if (samples.empty()) return;
    onSamples({.samples = samples, .time = time, .isFirstFromDevice = std::exchange(isFirst, false)});
    samples.clear();
}

void MicrophoneCapture::switchDevice() {
    std::exception_ptr failure;
    {
        std::lock_guard lock(mutex_);
        if (!observer_) return; // stop() was called meanwhile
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
