#pragma once

#include "Platform/System/Path.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

namespace tensyl {

/// Brings one remote file to its place, and goes on where an earlier attempt stopped. What has arrived lies
/// in a file of its own, which stays when the transfer fails and moves to the destination when it is
/// complete.
struct Downloader {
    std::string source;
    platform::Path destination;
    /// Made if missing; nobody else may write it meanwhile. Its name has to tell which version it is a part
    /// of.
    platform::Path incompleteDestination;
    std::string authToken = {}; ///< empty: none
    std::optional<std::uint64_t> expectedSize = {};
    std::optional<std::string> sha256 = {}; ///< proves the content
    double timeoutSeconds = 10;             ///< of silence
    /// In a row, of a broken transfer or with a server that is busy or away; 5 again after each chunk.
    int numRetries = 5;

    /// Gets the fraction done, at the start and after each chunk of 10 MiB (only the start when the size is
    /// unknown), and the bytes a second since the last chunk.
    using ProgressHandler = std::function<void(double fraction, std::optional<double> speed)>;
    /// Throws HttpError, FileError, CancellationError, HubClientError `unexpectedError` for an answer or a
    /// length other than expected, and EnvironmentError `fileIntegrityError` for another content.
    void download(const ProgressHandler& progressHandler) const;
};

} // namespace tensyl
