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

/// A microphone that the user can choose.
struct AudioInputDevice {
    std::uint32_t id = 0; ///< valid until the device or the sound server goes away
    std::string name;     ///< for display

    bool operator==(const AudioInputDevice&) const = default;
};

/// Records the sound of one microphone. If it's unplugged, the recording ends; MicrophoneObserver tells when
/// to start again. A monitor, which records what an output plays, doesn't count as a microphone, even if it's
/// the sound server's default source.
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
    ~Microphone(); ///< stops the recording
    Microphone(const Microphone&) = delete;
    Microphone& operator=(const Microphone&) = delete;

    /// Returns the format that start() would record now, with the device's rate and channel count. Without a
    /// microphone or a sound server, it's invalid (0 Hz, 0 channels).
    AVAudioFormat format() const;

    /// Starts to record, after stopping a running recording. Returns once the sound server is recording.
    /// Throws AudioError: noInputDevice, serverUnavailable, captureDenied or captureFailed.
    void start(BufferHandler onBuffer, EndHandler onEnd = {});
    /// Suspends the recording until resume(). A buffer already on its way still arrives. No-op when stopped.
    void pause();
    void resume(); ///< no-op when stopped
    /// Stops the recording, if any. Waits for a running handler to end, and calls none afterwards.
    void stop();

private:
    struct Recording;
    std::optional<std::uint32_t> deviceId_;
    std::unique_ptr<Recording> recording_;
};

/// Finds the microphone to record, and notices when it changes. If another program is recording, as in a
/// call, it's that program's microphone. Otherwise, it's the user's default.
class MicrophoneObserver {
public:
    /// Calls the handler whenever a recording has to be restarted: a different microphone is to be recorded,
    /// the microphone was unplugged or plugged in, or the sound server restarted. After losing the server,
    /// waits up to 10 s for the microphone to come back before reporting that there is none.
    ///
    /// The handler runs on the observer's own thread and may use any Microphone. If there is no sound server,
    /// the observer waits for one.
    explicit MicrophoneObserver(std::function<void()> onChange);
    /// Waits for a running handler to end. Don't destroy the observer in its own handler.
    ~MicrophoneObserver();
    MicrophoneObserver(const MicrophoneObserver&) = delete;
    MicrophoneObserver& operator=(const MicrophoneObserver&) = delete;

    /// Returns the device to record, as of the last change, or nullopt if there is none. Thread-safe.
    std::optional<std::uint32_t> device() const;

private:
    struct State;
    std::unique_ptr<State> state_;
};

} // namespace platform
