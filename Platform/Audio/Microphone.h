#pragma once

#include "Platform/Audio/AVAudioFormat.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace platform {

class AVAudioPCMBuffer;

struct AudioInputDevice {
    std::uint32_t id = 0; ///< valid until the device or the sound server goes away
    std::string name;     ///< for people

    bool operator==(const AudioInputDevice&) const = default;
};

/// Records one microphone. What a machine plays is no microphone, even where the sound server offers it as
/// the recording default. A microphone that is unplugged falls silent; see MicrophoneObserver.
///
/// The methods are for one thread at a time and not to be called from the handlers.
class Microphone {
public:
    /// Called for every 0.1 s of sound, in order, on a thread of the microphone's own, with the time when it
    /// began, in clocks::steadySeconds(). Sound that was held up comes late, but with its time.
    using BufferHandler = std::function<void(const AVAudioPCMBuffer&, double time)>;
    /// Called once, on the same thread, when the microphone or the sound server has gone: nothing follows.
    using EndHandler = std::function<void()>;

    /// All microphones, in the sound server's order. Throws AudioError when no server answers.
    static std::vector<AudioInputDevice> devices();

    /// The chosen device, or the user's default at the time of each start().
    explicit Microphone(std::optional<std::uint32_t> deviceId = std::nullopt);
    ~Microphone(); ///< stops
    Microphone(const Microphone&) = delete;
    Microphone& operator=(const Microphone&) = delete;

    /// What start() would record now: 32-bit float, one run a channel, at the device's rate and channel
    /// count; not valid (0 Hz, 0 channels) without a microphone or without a sound server.
    AVAudioFormat format() const;

    /// Returns once the sound server records. Throws AudioError: noInputDevice, serverUnavailable,
    /// captureDenied or captureFailed. A running recording is stopped first.
    void start(BufferHandler onBuffer, EndHandler onEnd = {});
    /// Hears nothing until resume() goes on with the same recording; a buffer on its way still comes. Both do
    /// nothing when stopped.
    void pause();
    void resume();
    /// Returns after a running handler has ended; none is called afterwards. May be called at any time.
    void stop();

private:
    struct Recording;
    std::optional<std::uint32_t> deviceId_;
    std::unique_ptr<Recording> recording_;
};

/// Knows the microphone that a call hears the user through: the one that other programs use, which need not
/// be the user's default. That is it when none is in use.
class MicrophoneObserver {
public:
    /// Calls the handler whenever a recording has to start anew: the call uses another microphone, it was
    /// unplugged or plugged in, the sound server restarted. After a loss of the server it waits up to 10 s
    /// for the microphone to come back before it tells that there is none.
    ///
    /// The handler runs on a thread of the observer's own and may use any Microphone. Where there is no sound
    /// server, the observer waits for one.
    explicit MicrophoneObserver(std::function<void()> onChange);
    /// Returns after a running handler has ended. Not to be destroyed by its own handler.
    ~MicrophoneObserver();
    MicrophoneObserver(const MicrophoneObserver&) = delete;
    MicrophoneObserver& operator=(const MicrophoneObserver&) = delete;

    /// The device to record, as of the last change; nothing while there is none. Any thread.
    std::optional<std::uint32_t> device() const;

private:
    struct State;
    std::unique_ptr<State> state_;
};

} // namespace platform
