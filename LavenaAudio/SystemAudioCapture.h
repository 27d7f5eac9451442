#pragma once

#include "LavenaAudio/AudioSource.h"

#include <memory>

namespace lavena {

/// What the other programs play: during a call, the other people. start() throws platform::AudioError; when
/// the sound server goes away, `onError` hears AudioError::serverLost and no sound follows. Any thread.
class SystemAudioCapture : public AudioSource {
public:
    SystemAudioCapture();
    ~SystemAudioCapture() override; ///< stops

    Speaker speaker() const override { return Speaker::others; }
    void start() override;
    void stop() override;

private:
    struct State;
    std::unique_ptr<State> state_;
};

} // namespace lavena
