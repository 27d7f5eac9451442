#pragma once

#include <exception>
#include <functional>
#include <memory>

namespace platform {

class AVAudioPCMBuffer;

/// Records what the other programs play, on whatever output, mixed to 16 kHz mono 32-bit float. This
/// process's own sound is not in it.
///
/// The methods are for one thread at a time and not to be called from the handlers.
class OtherProgramsAudio {
public:
    /// Called for every 0.1 s (1600 frames), steadily, with zeros while nothing plays, on a thread of the
    /// capture's own.
    using BufferHandler = std::function<void(const AVAudioPCMBuffer&)>;
    /// Called once, on the same thread, when the sound server goes away (AudioError::serverLost); no buffers
    /// follow.
    using ErrorHandler = std::function<void(std::exception_ptr)>;

    OtherProgramsAudio();
    ~OtherProgramsAudio(); ///< stops
    OtherProgramsAudio(const OtherProgramsAudio&) = delete;
    OtherProgramsAudio& operator=(const OtherProgramsAudio&) = delete;

    /// Throws AudioError::serverUnavailable. A running capture is stopped first.
    void start(BufferHandler onBuffer, ErrorHandler onError);
    /// Returns after a running handler has ended; none is called afterwards. May be called at any time.
    void stop();

private:
    struct Capture;
    std::unique_ptr<Capture> capture_;
};

} // namespace platform
