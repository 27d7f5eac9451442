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
    /// When the first sample was heard, in platform::clocks::steadySeconds(). Without a time, the last sample
    /// counts as heard just now.
    std::optional<double> time = {};
    bool isFirstFromDevice = false; ///< the first piece from a newly opened device
};

/// Where the sound of one side of a meeting comes from: a device, the other programs, a file.
class AudioSource {
public:
    virtual ~AudioSource() = default;

    /// The side of the meeting that it records; never changes.
    virtual Speaker speaker() const = 0;
    /// Returns once the sound has started, or throws if it can't. Call it once.
    virtual void start() = 0;
    /// Waits for running callbacks; none is called afterwards. Also allowed if the source never started.
    /// Never throws.
    virtual void stop() = 0;

    /// Receives all sound in order, on the source's own thread. Sound that has a time may arrive late.
    LockedCallback<TimedSamples> onSamples;
    /// Receives the errors that occur while the source runs.
    LockedCallback<std::exception_ptr> onError;
};

} // namespace lavena
