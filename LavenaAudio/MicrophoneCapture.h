#pragma once

#include "LavenaAudio/AudioSource.h"
#include "Platform/Audio/Microphone.h"

#include <memory>
#include <mutex>

namespace lavena {

/// The user's microphone. It follows the user to another device while it runs; when that fails, `onError`
/// hears AudioCaptureError::deviceChangeFailed and the next change tries again. start() throws
/// AudioCaptureError. Any thread, but for its own callbacks.
class MicrophoneCapture : public AudioSource {
public:
    ~MicrophoneCapture() override { stop(); }

    Speaker speaker() const override { return Speaker::me; }
    void start() override;
    void stop() override;

private:
    void record();
    void recordAnew();

    std::mutex mutex_; ///< starting, changing the device and stopping take turns
    platform::Microphone microphone_{platform::Microphone::ofCall};
    std::unique_ptr<platform::MicrophoneObserver> observer_; ///< while running
};

} // namespace lavena
