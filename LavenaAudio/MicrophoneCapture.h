#pragma once

#include "LavenaAudio/AudioSource.h"
#include "Platform/Audio/Microphone.h"

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>

namespace lavena {

/// Records the user through the microphone that their call uses. If the call moves to another device, the
/// recording follows, without a gap while both are present. If that fails, `onError` receives
/// AudioCaptureError::deviceChangeFailed, and the next change tries again. start() throws AudioCaptureError,
/// or platform::AudioError without a sound server. Thread-safe, except from its own callbacks.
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

    std::mutex mutex_; ///< starting, changing the device and stopping take turns
    std::unique_ptr<platform::Microphone> microphone_; ///< the one opened last
    double heardUntil_ = 0;                            ///< used only by the thread of the microphone in use
    std::unique_ptr<platform::MicrophoneObserver> observer_; ///< while running
};

} // namespace lavena
