#pragma once

#include "Platform/Net/Http.h"
#include "Platform/System/Digest.h"
#include "Platform/System/Path.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"

#include <cstdint>
#include <optional>
#include <string>

/// Downloads single files from the hub. All functions try several times before they throw DownloadError,
/// platform::HttpError or platform::FileError.
namespace vantor::FileDownloader {

struct Options {
    std::int64_t expectedSize = 0; ///< below 1: unknown
    std::optional<platform::ContentID> contentID = {};
    /// For the received bytes; by default in the temporary folder. Nobody else may write to it meanwhile.
    std::optional<platform::Path> partialFile = {};
    BytesHandler onProgress = {}; ///< called for each received piece
    int maxAttempts = 4;
    double minBackoff = 1;      ///< seconds before the second attempt
    DownloadConfig config = {}; ///< defines stalled transfers
};
/// Downloads a file, and resumes an earlier transfer if the hub still has the same file. Returns the partial
/// file, now complete and verified, for the caller to move. After a failure, it stays for the next call, with
/// "<partial>.etag" next to it.
/// `path` names the file in messages.
platform::Path download(const platform::HttpRequest& request, const std::string& path,
                        const Options& options);

/// Downloads a small file into memory. `description` names it in messages.
std::string fetchData(const std::string& url, const std::string& description, int maxAttempts = 4,
                      double minBackoff = 1, double idleTimeoutSeconds = 1800);

} // namespace vantor::FileDownloader
