#include "VantorAudio/ModelHub/FileDownloader.h"

#include "Platform/Net/Download.h"
#include "Platform/System/Folders.h"
#include "Platform/System/Random.h"
#include "Platform/Text/Forms.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/ModelHub/HFClient.h"
#include "VantorAudio/ModelHub/RetryPolicy.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

namespace vantor::FileDownloader {

using platform::DownloadFailure;
using platform::HttpResponse;
using platform::Path;

namespace {

const AppLogger& logger() {
    static const AppLogger instance("DownloadUtils");
    return instance;
}

void requireNetwork(const char* operation, const std::string& name) {
    if (HFClient::offlineMode()) throw DownloadError::networkDisabled(fmt::format("{}({})", operation, name));
}

/// Throws the error for a response with an unexpected status. 429 and 503 mean that the hub is busy.
[[noreturn]] void throwStatusError(const HttpResponse& response, const char* activity,
                                   const std::string& name) {
    if (platform::isBlockedByNetwork(response)) throw platform::HttpError(platform::HttpError::Case::proxy);
    if (response.status != 429 && response.status != 503)
        throw DownloadError::downloadFailed(name, response.status);
    const auto limited = DownloadError::rateLimited(response.status, fmt::format("{} {}", activity, name));
    if (const auto seconds = HFClient::retryAfter(response))
        throw RetryPolicy::RetryAfterHint(limited, *seconds);
    throw limited;
}

[[noreturn]] void throwDownloadError(const DownloadFailure& failure, const std::string& path,
                                     const DownloadConfig& config) {
    switch (failure.kind) {
    case DownloadFailure::Case::status:
        throwStatusError(failure.answer, "downloading", path);
    case DownloadFailure::Case::stalled:
        logger().warning(fmt::format("Download of {} stalled (<{} bytes in {}s); cancelling for retry.", path,
                                     config.minStallBytes, int(config.stallWindow)));
        throw DownloadError::stalled(path, config.stallWindow);
    case DownloadFailure::Case::content:
        throw DownloadError::wrongContent(path, failure.what());
    case DownloadFailure::Case::invalid: // the wrong size, for example
        break;
    }
    throw DownloadError::invalidArtifact(path, failure.what());
}

} // namespace

Path download(const platform::HttpRequest& request, const std::string& path, const Options& options) {
    platform::Download transfer{
        .request = request,
        .partialFile = options.partialFile ? *options.partialFile
                                           : platform::folders::temporary() / (platform::uuid() + ".partial"),
        .content = options.contentID,
        .refusesWebPages = true, // no model file is a web page, but an error message may be one
        .minStallBytes = std::uint64_t(std::max<std::int64_t>(options.config.minStallBytes, 0)),
        .stallWindow = options.config.stallWindow};
    if (options.expectedSize >= 1) transfer.expectedSize = std::uint64_t(options.expectedSize);
    return RetryPolicy::withRetry(path, options.maxAttempts, options.minBackoff, logger(), [&](int attempt) {
        requireNetwork("download", path);
        transfer.onProgress = [&, isFirstCall = true](std::uint64_t written) mutable {
            // At first, `written` is the number of bytes that were received by earlier attempts.
            if (isFirstCall && written > 0)
                logger().info(fmt::format("Resuming {} from byte {} (attempt {})", path, written, attempt));
            isFirstCall = false;
            if (options.onProgress) options.onProgress(std::int64_t(written));
        };
        try {
            transfer.run();
        } catch (const DownloadFailure& failure) {
            throwDownloadError(failure, path, options.config);
        }
        return transfer.partialFile;
    });
}

std::string fetchData(const std::string& url, const std::string& description, int maxAttempts,
                      double minBackoff, double idleTimeoutSeconds) {
    return RetryPolicy::withRetry(description, maxAttempts, minBackoff, logger(), [&](int) {
        requireNetwork("fetchFile", description); // the error names the caller, ModelHub::fetchFile
        HttpResponse response =
            platform::HttpClient::shared().send(HFClient::request(url, idleTimeoutSeconds));
        if (response.status < 200 || response.status > 299)
            throwStatusError(response, "fetching", description);
        const std::string type =
            platform::text::lowercased(response.headers.get("Content-Type").value_or(""));
        if (type.find("text/html") != type.npos)
            throw DownloadError::invalidArtifact(description, "server returned Content-Type: " + type);
        if (response.body.empty()) throw DownloadError::invalidArtifact(description, "empty file");
        if (platform::looksLikeWebPage(response.body))
            throw DownloadError::invalidArtifact(description, "response body begins with HTML markup");
        return std::move(response.body);
    });
}

} // namespace vantor::FileDownloader
