#pragma once

#include "Platform/Tasks/Stream.h"

#include <exception>
#include <mutex>
#include <optional>

namespace vantor {

/// Publishes the progress of a long transcription as a stream of fractions from 0 to 1. Thread-safe.
class ProgressEmitter {
public:
    using ProgressStream = platform::Stream<double>;

    /// Returns the current session's stream, or a new one that starts with 0.
    ProgressStream startSession();
    /// Publishes a fraction. Values outside 0 to 1 are limited to that range. Does nothing without a session.
    void report(double progress);
    /// Ends the stream with 1.
    void finishSession();
    /// Ends the stream with an error.
    void failSession(std::exception_ptr error);

private:
    std::mutex mutex_;
    std::optional<ProgressStream> stream_;
};

} // namespace vantor
