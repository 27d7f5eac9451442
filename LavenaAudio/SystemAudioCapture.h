#pragma once

#include "LavenaAudio/AudioSource.h"
#include "Platform/Audio/OtherProgramsAudio.h"

namespace lavena {

/// Records what all other programs play. During a call, that is what the other people say. If the sound
/// server is gone for more than 10 s, `onError` receives AudioCaptureError::engine and the recording ends.
/// start() throws AudioCaptureError::noDisplay if it can't record. Use it from one thread, and not from its
/// callbacks.
class SystemAudioCapture : public AudioSource {
public:
    ~SystemAudioCapture() override { stop(); }

    Speaker speaker() const override { return Speaker::others; }
    void start() override;
    void stop() override { audio_.stop(); }

private:
    platform::OtherProgramsAudio audio_;
};

} // namespace lavena
