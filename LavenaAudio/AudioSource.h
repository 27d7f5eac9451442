#pragma once

#include "LavenaAudio/LockedCallback.h"
#include "LavenaCore/Records/Speaker.h"

#include <exception>
#include <optional>
#include <span>

namespace lavena {

/// A piece of 16 kHz mono sound.
struct TimedSamples {
    std::span<const float> samples;
    /// The time at which the first sample was recorded, on the clock of platform::clocks::steadySeconds(). If
    /// empty, the last sample counts as recorded just now.
    std::optional<double> time = {};
    bool isFirstFromDevice = false; ///< whether this is the first piece from a newly opened device
};

/// Delivers the sound of one side of a meeting, from a microphone, from the other programs or from a file.
class AudioSource {
public:
    virtual ~AudioSource() = default;

    /// Returns whose side of the meeting this is. The answer never changes.
    virtual Speaker speaker() const = 0;
    /// Starts to deliver sound, or throws if that fails. Call it only once.
    virtual void start() = 0;
    /// Stops the source and waits for running callbacks; none is called afterwards. Does nothing if the
    /// source never started. Never throws.
    virtual void stop() = 0;

    /// Called with all of the sound, in order. Microphones and other devices call it on a thread of their
    /// own. They may deliver a piece late; its `time` then tells when it was recorded.
    LockedCallback<TimedSamples> onSamples;
    /// Called with each error that occurs while the source runs.
    LockedCallback<std::exception_ptr> onError;
};

} // namespace lavena
