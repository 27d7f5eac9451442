#pragma once

#include "Platform/Net/Http.h"
#include "Platform/System/Digest.h"
#include "Platform/System/Path.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"

#include <cstdint>
#include <optional>
#include <string>

/// Downloads single files from the hub. If a retry may help, the functions try several times. They throw
/// DownloadError, platform::HttpError, platform::FileError and platform::CancellationError.
namespace vantor::FileDownloader {

struct Options {
    std::int64_t expectedSize = 0;                     ///< in bytes; 0 or less if unknown
    std::optional<platform::ContentID> contentID = {}; ///< to verify the content
    /// Where to store the received bytes, by default in the temporary folder. Nobody else may write to this
    /// file during the download.
    std::optional<platform::Path> partialFile = {};
    BytesHandler onProgress = {}; ///< called whenever more bytes have arrived
    int maxAttempts = 4;
    double minBackoff = 1;      ///< seconds before the second attempt
    DownloadConfig config = {}; ///< defines when a transfer has stalled
};
/// Downloads a file to `partialFile`, verifies it and returns its path. The caller then moves it to its
/// destination. `path` names the file in messages.
///
/// After a failure, the received part of the file usually stays, with its version in "<partialFile>.etag".
/// The next call with this `partialFile` resumes the transfer if the hub still has the same version.
platform::Path download(const platform::HttpRequest& request, const std::string& path,
                        const Options& options);

/// Downloads a small file into memory, and returns its content. `description` names it in messages.
/// `minBackoff` is the wait before the second attempt. An attempt fails after `idleTimeoutSeconds` without
/// any data.
std::string fetchData(const std::string& url, const std::string& description, int maxAttempts = 4,
                      double minBackoff = 1, double idleTimeoutSeconds = DownloadConfig().timeout);

} // namespace vantor::FileDownloader
