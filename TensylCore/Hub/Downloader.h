#pragma once

#include "Platform/System/Path.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

namespace tensyl {

/// Downloads one file and resumes where an earlier attempt stopped. The data goes into a separate file, which
/// is kept if the transfer fails and moved to the destination when it is complete.
struct Downloader {
    std::string source;
    platform::Path destination;
    /// Created if missing; nobody else may write to it meanwhile. Its name must identify the file's version.
    platform::Path incompleteDestination;
    std::string authToken = {}; ///< empty: none
    std::optional<std::uint64_t> expectedSize = {};
    std::optional<std::string> sha256 = {}; ///< verifies the content
    double timeoutSeconds = 10;             ///< without any data
    /// Retries in a row, if the transfer breaks or the server is busy or away; reset to 5 after each chunk.
    int numRetries = 5;

    /// Receives the fraction done, and the speed since the last chunk in bytes per second. Called at the
    /// start and, if the size is known, after each chunk of 10 MiB.
    using ProgressHandler = std::function<void(double fraction, std::optional<double> speed)>;
    /// Throws HttpError, FileError, CancellationError, HubClientError for an unexpected response or length
    /// (`unexpectedError`) or a refusal by a proxy (`networkError`), and EnvironmentError
    /// `fileIntegrityError` for the wrong content.
    void download(const ProgressHandler& progressHandler) const;
};

} // namespace tensyl
