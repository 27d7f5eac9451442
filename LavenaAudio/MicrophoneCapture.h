#pragma once

#include "LavenaAudio/AudioSource.h"
#include "Platform/Audio/Microphone.h"

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>

namespace lavena {

/// The user, through the microphone that his call uses. It follows him to another device while it runs,
/// without a gap where both are there; when that fails, `onError` hears AudioCaptureError::deviceChangeFailed
/// and the next change tries again. start() throws AudioCaptureError. Any thread, but for its own callbacks.
class MicrophoneCapture : public AudioSource {
public:
    ~MicrophoneCapture() override { stop(); }

    Speaker speaker() const override { return Speaker::me; }
    void start() override;
    void stop() override;

private:
    struct Sound;
    void record(std::optional<std::uint32_t> device);
    void handOver(Sound& sound);
    void recordAnew();

    std::mutex mutex_; ///< starting, changing the device and stopping take turns
    std::unique_ptr<platform::Microphone> microphone_; ///< the latest
    double heardUntil_ = 0;                            ///< for the thread of the one microphone that is heard
    std::unique_ptr<platform::MicrophoneObserver> observer_; ///< while running
};

} // namespace lavena
