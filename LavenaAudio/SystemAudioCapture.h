#pragma once

#include "LavenaAudio/AudioSource.h"
#include "Platform/Audio/OtherProgramsAudio.h"

namespace lavena {

/// What the other programs play: during a call, the other people. start() throws platform::AudioError; when
/// the sound server goes away, `onError` hears AudioError::serverLost and no sound follows. One thread, but
/// for its own callbacks.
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
