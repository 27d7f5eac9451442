#pragma once

#include "LavenaAudio/AudioSource.h"

#include <memory>

namespace lavena {

/// The user's microphone. It follows the user to another device while it runs; when that fails, `onError`
/// hears AudioCaptureError::deviceChangeFailed and the next change tries again. start() throws
/// AudioCaptureError. Any thread.
class MicrophoneCapture : public AudioSource {
public:
    MicrophoneCapture();
    ~MicrophoneCapture() override; ///< stops

    Speaker speaker() const override { return Speaker::me; }
    void start() override;
    void stop() override;

private:
    struct State;
    std::unique_ptr<State> state_;
};

} // namespace lavena
