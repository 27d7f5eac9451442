#pragma once

#include "LavenaAudio/AudioSource.h"
#include "Platform/Audio/Microphone.h"

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>

namespace lavena {

/// Records the user's voice from the microphone that their call uses, or else from the default one. If the
/// call changes to another microphone, the recording follows, without a gap as long as both are connected. If
/// that fails, `onError` receives AudioCaptureError::deviceChangeFailed, and the next change tries again.
///
/// start() throws AudioCaptureError, or platform::AudioError if there is no sound server. Thread-safe, but
/// don't call it from its own callbacks.
class MicrophoneCapture : public AudioSource {
public:
    ~MicrophoneCapture() override { stop(); }

    Speaker speaker() const override { return Speaker::me; }
    void start() override;
    void stop() override;

private:
    struct Sound;
    void record(std::optional<std::uint32_t> device);
    void deliver(Sound& sound);
    void switchDevice();

    std::mutex mutex_; ///< held while starting, stopping or changing the microphone
    std::unique_ptr<platform::Microphone> microphone_; ///< the microphone opened last
    double deliveredUntil_ = 0; ///< end time of the sound passed on; used only on the microphone's thread
    std::unique_ptr<platform::MicrophoneObserver> observer_; ///< null unless recording
};

} // namespace lavena
