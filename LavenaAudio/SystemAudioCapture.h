#pragma once

#include "LavenaAudio/AudioSource.h"
#include "Platform/Audio/OtherProgramsAudio.h"

namespace lavena {

/// Records what the other programs play: during a call, the other people. Survives a restart of the sound
/// server. If that isn't back within 10 s, `onError` receives AudioCaptureError::engine and no more sound
/// follows. start() throws AudioCaptureError::noDisplay. For one thread, except its own callbacks.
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
