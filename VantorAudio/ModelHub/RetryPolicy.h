#pragma once

#include "Platform/Tasks/Cancellation.h"
#include "VantorAudio/ModelHub/DownloadError.h"

#include <exception>
#include <optional>
#include <string>

namespace vantor {

class AppLogger;

namespace RetryPolicy {

/// Wraps an error with the wait that the server asked for. Only `withRetry` sees it.
struct RetryAfterHint : std::exception {
    RetryAfterHint(DownloadError error, double seconds) : underlying(std::move(error)), retryAfter(seconds) {}
    const char* what() const noexcept override { return underlying.what(); }

    DownloadError underlying;
    double retryAfter;
};

/// Whether the same request may succeed later: the network's failures, and what the hub asks to repeat.
bool isRetryable(const std::exception& error);
/// Also when the cancellation is nested in another error.
bool isCancellation(const std::exception& error);

/// Seconds to wait after the failed `attempt`, counted from 1, and a line in the log; nothing when there is
/// to be no other attempt. Doubles from `minBackoff` on; a server's wish counts up to 30 seconds.
std::optional<double> delayAfter(const std::exception& error, double retryAfter, const std::string& label,
                                 int attempt, int maxAttempts, double minBackoff, const AppLogger& logger);

/// Calls `operation` with the number of the attempt, from 1, until it returns; waits in between. Throws the
/// last failure.
template<class Operation>
auto withRetry(const std::string& label, int maxAttempts, double minBackoff, const AppLogger& logger,
               const Operation& operation) {
    for (int attempt = 1;; ++attempt) {
        std::optional<double> delay;
        try {
            return operation(attempt);
        } catch (const RetryAfterHint& hint) {
            delay =
                delayAfter(hint.underlying, hint.retryAfter, label, attempt, maxAttempts, minBackoff, logger);
            if (!delay) throw hint.underlying;
        } catch (const std::exception& error) {
            delay = delayAfter(error, 0, label, attempt, maxAttempts, minBackoff, logger);
            if (!delay) throw;
        }
        platform::sleepSeconds(*delay);
    }
}

} // namespace RetryPolicy
} // namespace vantor
