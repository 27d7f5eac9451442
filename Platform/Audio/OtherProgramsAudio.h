#pragma once

#include <functional>
#include <memory>

namespace platform {

class AVAudioPCMBuffer;
class AudioError;

/// Records what the other programs play, on whatever output, mixed to 16 kHz mono 32-bit float, as loud as
/// they make it: how far the user has turned a program down doesn't count, but what is muted is silent. This
/// process's own sound is not in it.
///
/// The methods are for one thread at a time and not to be called from the handlers.
class OtherProgramsAudio {
public:
    /// Called for every 0.1 s (1600 frames), without gaps, with zeros while nothing plays, on a thread of the
    /// capture's own, with the time when it began, in clocks::steadySeconds(). After a hiccup of this process
    /// or of the sound server, what was held up comes late and all at once, with its time.
    using BufferHandler = std::function<void(const AVAudioPCMBuffer&, double time)>;
    /// Called once, on the same thread, when the sound server has gone away and isn't back within 10 s
    /// (AudioError::serverLost); no buffers follow.
    using ErrorHandler = std::function<void(const AudioError&)>;

    OtherProgramsAudio();
    ~OtherProgramsAudio(); ///< stops
    OtherProgramsAudio(const OtherProgramsAudio&) = delete;
    OtherProgramsAudio& operator=(const OtherProgramsAudio&) = delete;

    /// Throws AudioError: serverUnavailable or captureDenied. A running capture is stopped first.
    void start(BufferHandler onBuffer, ErrorHandler onError);
    /// Returns after a running handler has ended; none is called afterwards. May be called at any time.
    void stop();

private:
    struct Capture;
    std::unique_ptr<Capture> capture_;
};

} // namespace platform
