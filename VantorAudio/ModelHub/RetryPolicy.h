#pragma once

#include "Platform/Tasks/Cancellation.h"
#include "VantorAudio/ModelHub/DownloadError.h"

#include <exception>
#include <optional>
#include <string>

namespace vantor {

class AppLogger;

namespace RetryPolicy {

/// An error after which the server asks to wait. `withRetry` catches it, so callers only get `underlying`.
struct RetryAfterHint : std::exception {
    RetryAfterHint(DownloadError error, double seconds) : underlying(std::move(error)), retryAfter(seconds) {}
    const char* what() const noexcept override { return underlying.what(); }

    DownloadError underlying;
    double retryAfter; ///< seconds
};

/// Returns whether a retry may help: if the hub is busy, and after broken transfers and most network errors.
bool isRetryable(const std::exception& error);
/// Returns whether the error is a CancellationError, or has one nested in it.
bool isCancellation(const std::exception& error);

/// Returns how many seconds to wait after a failed attempt, or nothing if there should be no other. `attempt`
/// counts from 1. The wait is `minBackoff` at first, and doubles each time. If the server asks for a longer
/// wait (`retryAfter`), it is respected, up to 30 seconds.
std::optional<double> delayAfter(const std::exception& error, double retryAfter, const std::string& label,
                                 int attempt, int maxAttempts, double minBackoff, const AppLogger& logger);

/// Calls `operation` with the number of the attempt, from 1, until it succeeds or `delayAfter` returns
/// nothing. Waits in between. If no attempt succeeds, throws the last error.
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
            delay = delayAfter(error, /*retryAfter=*/0, label, attempt, maxAttempts, minBackoff, logger);
            if (!delay) throw;
        }
        platform::sleepSeconds(*delay);
    }
}

} // namespace RetryPolicy
} // namespace vantor
