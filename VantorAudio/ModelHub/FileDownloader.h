#pragma once

#include "Platform/Net/Http.h"
#include "Platform/System/Digest.h"
#include "Platform/System/Path.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"

#include <cstdint>
#include <optional>
#include <string>

/// Single files from the hub. Everything here tries several times before it throws DownloadError,
/// platform::HttpError or platform::FileError.
namespace vantor::FileDownloader {

struct Options {
    std::int64_t expectedSize = 0; ///< below 1: unknown
    std::optional<platform::ContentID> contentID = {};
    /// Where the bytes gather; one in the temporary folder by default. Nobody else may write it meanwhile.
    std::optional<platform::Path> partialFile = {};
    BytesHandler onProgress = {}; ///< for each piece that arrives
    int maxAttempts = 4;
    double minBackoff = 1;      ///< seconds before the second attempt
    DownloadConfig config = {}; ///< the rule for stalled transfers
};
/// Receives a file, going on where an earlier transfer stopped if the hub still has the same file. Returns
/// the partial file, now complete and proven, for the caller to move. After a failure it stays for the next
/// call, with "<partial>.etag" beside it.
/// `path` names the file in messages.
platform::Path download(const platform::HttpRequest& request, const std::string& path,
                        const Options& options);

/// A small file in memory. `description` names it in messages.
std::string fetchData(const std::string& url, const std::string& description, int maxAttempts = 4,
                      double minBackoff = 1, double silenceSeconds = 1800);

} // namespace vantor::FileDownloader
