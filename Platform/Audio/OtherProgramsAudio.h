#pragma once

#include <functional>
#include <memory>

namespace platform {

class AVAudioPCMBuffer;
class AudioError;

/// Records what other programs play on any output, mixed to 16 kHz mono 32-bit float. This process's own
/// sound isn't included. Undoes the volume that the user has set for a program, by amplifying its sound up to
/// 100-fold. Muted programs are silent.
///
/// Not thread-safe. Don't call the methods from the handlers.
class OtherProgramsAudio {
public:
    /// Called for every 0.1 s (1600 frames) on the capture's own thread. There are no gaps: while nothing
    /// plays, the samples are 0. `time` is when the buffer began, in clocks::steadySeconds(). If this process
    /// or the sound server was held up, the delayed buffers arrive all at once, with their original times.
    using BufferHandler = std::function<void(const AVAudioPCMBuffer&, double time)>;
    /// Called once, on the same thread, if the sound server goes away and isn't back within 10 s
    /// (AudioError::serverLost). No buffers follow.
    using ErrorHandler = std::function<void(const AudioError&)>;

    OtherProgramsAudio();
    ~OtherProgramsAudio(); ///< stops the recording
    OtherProgramsAudio(const OtherProgramsAudio&) = delete;
    OtherProgramsAudio& operator=(const OtherProgramsAudio&) = delete;

    /// Starts the capture, after stopping a running one. Throws AudioError: serverUnavailable or
    /// captureDenied.
    void start(BufferHandler onBuffer, ErrorHandler onError);
    /// Stops the capture, if any. Waits for a running handler to end, and calls none afterwards.
    void stop();

private:
    struct Capture;
    std::unique_ptr<Capture> capture_;
};

} // namespace platform
