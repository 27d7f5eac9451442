#pragma once

#include "Platform/System/Path.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

namespace tensyl {

/// Downloads one file. The data goes into a separate file, which is moved to the destination when it is
/// complete. If the transfer fails, that file is kept, and the next attempt continues from there.
struct Downloader {
    std::string source;
    platform::Path destination;
    /// The separate file for the data. Its name must differ for each version of the downloaded file. Nobody
    /// else may write to it during the transfer.
    platform::Path incompleteDestination;
    std::string authToken = {}; ///< empty for no token
    std::optional<std::uint64_t> expectedSize = {};
    std::optional<std::string> sha256 = {}; ///< SHA-256 that the content must have
    double timeoutSeconds = 10;             ///< how long the server may stay silent
    /// How often to try again if the transfer breaks or the server is busy. Every 10 MiB of progress allow
    /// five more attempts, whatever this number is.
    int numRetries = 5;

    /// Receives the completed fraction, from 0 to 1, and the speed since the last call in bytes per second.
    /// Called at the start, without a speed. If the size is known, also called after each chunk of 10 MiB.
    using ProgressHandler = std::function<void(double fraction, std::optional<double> speed)>;
    /// Throws HttpError, FileError and CancellationError. Throws HubClientError `unexpectedError` for an
    /// unexpected response or length, and `networkError` if a proxy refuses the download. Throws
    /// EnvironmentError `fileIntegrityError` for the wrong content.
    void download(const ProgressHandler& progressHandler) const;
};

} // namespace tensyl
