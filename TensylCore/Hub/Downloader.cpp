#include "TensylCore/Hub/Downloader.h"

#include "Platform/Net/Download.h"
#include "Platform/System/Date.h"
#include "Platform/System/Files.h"
#include "Platform/Tasks/Cancellation.h"
#include "TensylCore/Hub/HubErrors.h"

#include <algorithm>
#include <utility>

namespace tensyl {

namespace files = platform::files;
using platform::DownloadFailure;
using platform::clocks::steadySeconds;

namespace {

constexpr std::uint64_t chunkBytes = 10 * 1024 * 1024;
constexpr int renewedRetries = 5; ///< the remaining retries are set to this when another chunk has arrived

} // namespace

void Downloader::download(const ProgressHandler& progressHandler) const {
    platform::Download transfer{.request = {.url = source, .idleTimeoutSeconds = timeoutSeconds},
                                .partialFile = incompleteDestination,
                                .isVersionInFileName = true, // each version has a partial file of its own
                                .expectedSize = expectedSize};
    if (!authToken.empty()) transfer.request.headers.set("Authorization", "Bearer " + authToken);
    if (sha256) transfer.content = {platform::ContentID::Kind::sha256, *sha256};

    const auto report = [&](std::uint64_t bytes, std::optional<double> speed) {
        const double expected = double(expectedSize.value_or(0));
        progressHandler(expected > 0 ? double(bytes) / expected : 0, speed);
    };
    // Begins with the bytes from an earlier attempt. If there are too many, the file is downloaded again.
    std::uint64_t reportedBytes = 0;
    const auto partialInfo = files::info(incompleteDestination);
    if (partialInfo && (!expectedSize || partialInfo->size <= *expectedSize))
        reportedBytes = partialInfo->size;
    double reportedAt = steadySeconds();
    int retries = numRetries;
    bool hasReceivedData = false;
    // Seconds until the next attempt. The wait doubles each time, because a lost network may need half a
    // minute to come back.
    double wait = 1;
    transfer.onProgress = [&](std::uint64_t written) {
        hasReceivedData = true;
        wait = 1;
        // The server may have started again from the beginning.
        reportedBytes = std::min(reportedBytes, written);
        while (written - reportedBytes >= chunkBytes) {
            reportedBytes += chunkBytes;
            retries = renewedRetries;
            const double now = steadySeconds(), elapsed = now - std::exchange(reportedAt, now);
            if (expectedSize)
                report(reportedBytes, elapsed > 0 ? std::optional(chunkBytes / elapsed) : std::nullopt);
        }
    };

    files::createFolder(incompleteDestination.parent_path());
    report(reportedBytes, std::nullopt);
    for (bool isComplete = false; !isComplete;) {
        try {
            transfer.run();
            isComplete = true;
        } catch (const platform::HttpError&) {
            // Tries again only if the transfer had already begun.
            if (!hasReceivedData || retries-- <= 0) throw;
        } catch (const DownloadFailure& failure) {
            if (failure.kind == DownloadFailure::Case::content)
                throw EnvironmentError(EnvironmentError::Case::fileIntegrityError,
                                       "Hash mismatch for " + destination.filename().string());
            if (platform::isBlockedByNetwork(failure.answer)) // some proxies refuse only large files
                throw HubClientError(platform::HttpError(platform::HttpError::Case::proxy));
            if (!failure.answer.isTemporaryFailure() || retries-- <= 0) {
                HubClientError unexpected(HubClientError::Case::unexpectedError);
                unexpected.network = platform::HttpError::Case::badAnswer;
                throw unexpected;
            }
        }
        if (!isComplete) platform::sleepSeconds(std::exchange(wait, 2 * wait));
    }
    files::createFolder(destination.parent_path());
    files::replace(incompleteDestination, destination);
}

} // namespace tensyl
