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
    std::string name;     ///< for display

    bool operator==(const AudioInputDevice&) const = default;
};

/// Records one microphone. The monitor of an output isn't a microphone, even if it's the sound server's
/// default source. Unplugging the microphone ends the recording; see MicrophoneObserver.
///
/// Not thread-safe. Don't call the methods from the handlers.
class Microphone {
public:
    /// Called for every 0.1 s of sound, in order, on the microphone's own thread. `time` is when the sound
    /// began, in clocks::steadySeconds(), even if the buffer is delivered late.
    using BufferHandler = std::function<void(const AVAudioPCMBuffer&, double time)>;
    /// Called once, on the same thread, when the microphone or the sound server is gone. No buffers follow.
    using EndHandler = std::function<void()>;

    /// Returns all microphones, in the sound server's order. Throws AudioError if no server answers.
    static std::vector<AudioInputDevice> devices();

    /// Records the given device, or the user's default at the time of each start().
    explicit Microphone(std::optional<std::uint32_t> deviceId = std::nullopt);
    ~Microphone(); ///< stops
    Microphone(const Microphone&) = delete;
    Microphone& operator=(const Microphone&) = delete;

    /// The format that start() would record now: 32-bit floats, one channel after the other, with the
    /// device's rate and channel count. Invalid (0 Hz, 0 channels) without a microphone or a sound server.
    AVAudioFormat format() const;

    /// Stops a running recording first. Returns once the sound server is recording. Throws AudioError:
    /// noInputDevice, serverUnavailable, captureDenied or captureFailed.
    void start(BufferHandler onBuffer, EndHandler onEnd = {});
    /// Suspends the recording until resume(). A buffer already on its way still arrives. Both are no-ops when
    /// stopped.
    void pause();
    void resume();
    /// Waits for a running handler to end; none is called afterwards. May be called at any time.
    void stop();

private:
    struct Recording;
    std::optional<std::uint32_t> deviceId_;
    std::unique_ptr<Recording> recording_;
};

/// Tracks the microphone that the user's call uses: the one that another program records, which may differ
/// from the user's default. If none is in use, it's the default.
class MicrophoneObserver {
public:
    /// Calls the handler whenever a recording has to be restarted: the call uses another microphone, the
    /// microphone was unplugged or plugged in, or the sound server restarted. After losing the server, waits
    /// up to 10 s for the microphone to come back before reporting that there is none.
    ///
    /// The handler runs on the observer's own thread and may use any Microphone. If there is no sound server,
    /// the observer waits for one.
    explicit MicrophoneObserver(std::function<void()> onChange);
    /// Waits for a running handler to end. Don't destroy the observer in its own handler.
    ~MicrophoneObserver();
    MicrophoneObserver(const MicrophoneObserver&) = delete;
    MicrophoneObserver& operator=(const MicrophoneObserver&) = delete;

    /// The device to record, as of the last change, or nullopt if there is none. Thread-safe.
    std::optional<std::uint32_t> device() const;

private:
    struct State;
    std::unique_ptr<State> state_;
};

} // namespace platform
