#pragma once

#include "LavenaAudio/AudioSource.h"
#include "Platform/Audio/OtherProgramsAudio.h"

namespace lavena {

/// What the other programs play: during a call, the other people. It goes on after a restart of the sound
/// server. When that isn't back within 10 s, `onError` hears AudioCaptureError::engine and no sound follows.
/// start() throws AudioCaptureError::noDisplay. One thread, but for its own callbacks.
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
