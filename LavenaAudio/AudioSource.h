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
    /// When the first of them was heard, in platform::clocks::steadySeconds(). Without a time, the last one
    /// counts as heard just now.
    std::optional<double> time = {};
    bool isFromNextDevice = false; ///< and what follows
};

/// Where the sound of one side of a meeting comes from: a device, the other programs, a file.
class AudioSource {
public:
    virtual ~AudioSource() = default;

    /// Whose voice it carries; always the same.
    virtual Speaker speaker() const = 0;
    /// Returns once sound is on its way, or throws the reason why it isn't. Called once.
    virtual void start() = 0;
    /// Returns after running callbacks have ended; none is called afterwards. Also for a source that never
    /// started. Never throws.
    virtual void stop() = 0;

    /// Hears all sound in order, on a thread of the source's own. It may come late, if it has its time.
    LockedCallback<TimedSamples> onSamples;
    /// Hears what goes wrong while running.
    LockedCallback<std::exception_ptr> onError;
};

} // namespace lavena
