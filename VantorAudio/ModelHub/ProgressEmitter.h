#pragma once

#include "Platform/Tasks/Stream.h"

#include <exception>
#include <mutex>
#include <optional>

namespace vantor {

/// Offers the progress of a long transcription as a stream of fractions, from 0 to 1. Any thread.
class ProgressEmitter {
public:
    using ProgressStream = platform::Stream<double>;

    /// The running session's stream, or a new one that begins with 0.
    ProgressStream startSession();
    /// Ignored without a session; values outside 0 to 1 count as the nearest.
    void report(double progress);
    /// Ends the stream with 1.
    void finishSession();
    void failSession(std::exception_ptr error);

private:
    std::mutex mutex_;
    std::optional<ProgressStream> stream_;
};

} // namespace vantor
