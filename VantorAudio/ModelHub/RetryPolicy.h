#pragma once

#include "Platform/Tasks/Cancellation.h"
#include "VantorAudio/ModelHub/DownloadError.h"

#include <exception>
#include <optional>
#include <string>

namespace vantor {

class AppLogger;

namespace RetryPolicy {

/// An error with the wait that the server asked for. Only `withRetry` sees it.
struct RetryAfterHint : std::exception {
    RetryAfterHint(DownloadError error, double seconds) : underlying(std::move(error)), retryAfter(seconds) {}
    const char* what() const noexcept override { return underlying.what(); }

    DownloadError underlying;
    double retryAfter;
};

/// Returns whether the same request may succeed later: after a network error, or if the hub is overloaded.
bool isRetryable(const std::exception& error);
/// Also true if the cancellation is nested in another error.
bool isCancellation(const std::exception& error);

/// Returns the seconds to wait after the failed `attempt`, counted from 1, and logs them. Returns nothing if
/// there should be no other attempt. Doubles from `minBackoff` on; the server may ask for up to 30 seconds.
std::optional<double> delayAfter(const std::exception& error, double retryAfter, const std::string& label,
                                 int attempt, int maxAttempts, double minBackoff, const AppLogger& logger);

/// Calls `operation` with the number of the attempt, from 1, until it succeeds. Waits in between. Throws the
/// last error.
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
