#pragma once

#include "LavenaAudio/AudioSource.h"
#include "Platform/Audio/OtherProgramsAudio.h"

namespace lavena {

/// Records what all other programs play. During a call, that is what the other people say. Use it from one
/// thread, and not from its callbacks.
///
/// If this sound can't be recorded, start() throws AudioCaptureError with the case `noDisplay`, which is
/// named after systems that need a display for this. If the sound server is gone for more than 10 s, the
/// recording ends, and `onError` receives the case `engine`.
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
