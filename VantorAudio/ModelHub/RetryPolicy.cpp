#include "VantorAudio/ModelHub/RetryPolicy.h"

#include "Platform/Net/Http.h"
#include "VantorAudio/Foundation/AppLogger.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

namespace vantor::RetryPolicy {

using platform::HttpError;

namespace {

constexpr double maxServerDelay = 30; ///< seconds

/// Returns whether the network error may soon be over.
bool isTransient(HttpError::Case kind) {
    switch (kind) {
    case HttpError::Case::timedOut:
    case HttpError::Case::hostNotFound:
    case HttpError::Case::refused:
    case HttpError::Case::connectionLost:
    case HttpError::Case::offline:
    case HttpError::Case::tls: // a broken handshake; a wrong certificate is another case
    case HttpError::Case::proxyMissing:
        return true;
    default:
        return false;
    }
}

} // namespace

bool isRetryable(const std::exception& error) {
    if (const auto* http = dynamic_cast<const HttpError*>(&error)) return isTransient(http->kind);
    const auto* download = dynamic_cast<const DownloadError*>(&error);
    if (!download) return false;
    switch (download->kind) {
    case DownloadError::Case::rateLimited:
    case DownloadError::Case::stalled:
    case DownloadError::Case::invalidArtifact:
        return true;
    case DownloadError::Case::downloadFailed:
        return download->statusCode >= 500 && download->statusCode <= 599;
    default:
        return false;
    }
}

bool isCancellation(const std::exception& error) {
    if (dynamic_cast<const platform::CancellationError*>(&error)) return true;
    try {
        std::rethrow_if_nested(error);
    } catch (const std::exception& underlying) {
        return isCancellation(underlying);
    } catch (...) {
        return false;
    }
    return false;
}

std::optional<double> delayAfter(const std::exception& error, double retryAfter, const std::string& label,
                                 int attempt, int maxAttempts, double minBackoff, const AppLogger& logger) {
    if (attempt >= maxAttempts || !isRetryable(error)) return std::nullopt;
    // Doubles `minBackoff` after each attempt but the first.
    const double backoff = std::ldexp(minBackoff, attempt - 1);
    const double hint = std::min(retryAfter, maxServerDelay);
    const double delay = std::max(backoff, hint);
    logger.warning(fmt::format("Download attempt {} for {} failed: {}. Retrying in {:.1f}s{}.", attempt,
                               label, error.what(), delay, hint > backoff ? " (server Retry-After)" : ""));
    return delay;
}

} // namespace vantor::RetryPolicy
