#pragma once

#include "Platform/Audio/AVAudioFormat.h"

#include <functional>
#include <memory>

namespace platform {

class AVAudioPCMBuffer;

/// Turns one stream of sound into another format: rate, channels, sample type, layout, always in the best
/// quality. Consecutive buffers are one signal: no seams, no delay at the start, and the tail comes out once
/// the input has ended. To one channel it averages all of them; one channel goes to each of several;
/// otherwise channels keep their place. One stream, one thread at a time.
class AVAudioConverter {
public:
    enum class InputStatus { haveData, noDataNow, endOfStream };
    struct Input {
        InputStatus status = InputStatus::endOfStream;
        /// With haveData: the next frames, in the source format. Used until the callback's next call or the
        /// end of convert(), and never again.
        const AVAudioPCMBuffer* buffer = nullptr;
    };
    using InputCallback = std::function<Input()>;

    enum class OutputStatus {
        haveData,    ///< the output is full; there may be more
        inputRanDry, ///< the callback had nothing now; what is still inside comes with a later call
        endOfStream, ///< the input has ended and the tail is out
    };

    /// Throws AudioError when there is no way from one format to the other.
    AVAudioConverter(const AVAudioFormat& source, const AVAudioFormat& target);
    ~AVAudioConverter();
    AVAudioConverter(AVAudioConverter&&) noexcept;
    AVAudioConverter& operator=(AVAudioConverter&&) noexcept;

    const AVAudioFormat& sourceFormat() const;
    const AVAudioFormat& targetFormat() const;

    /// Replaces the output's frames with as many new ones as fit, and sets its frame length. Asks for input
    /// only while it needs some, on the caller's thread; what a callback throws passes through. After
    /// endOfStream the converter is ready for a new stream. Throws AudioError when a buffer has another
    /// format than announced.
    OutputStatus convert(AVAudioPCMBuffer& output, const InputCallback& nextInput);

private:
    struct State;
    std::unique_ptr<State> state_;
};

} // namespace platform
