#pragma once

#include "Platform/Net/Http.h"
#include "Platform/System/Digest.h"
#include "Platform/System/Path.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

namespace platform {

/// Returns whether a body with this beginning is a web page: a sign-in form, an error or a folder listing.
bool looksLikeMarkup(std::string_view start);
/// Returns whether a filter, or a network that requires a sign-in, refused the request with such a page.
/// Servers of files and data don't use them, although a private one may reject a wrong token like this, too.
bool isBlockedByNetwork(const HttpResponse& answer);

/// The server answered, but not with the file. `what()` is a brief reason.
class DownloadFailure : public Error {
public:
    enum class Case {
        status,  ///< an error status; see `answer`
        invalid, ///< not a file, or one of the wrong size
        content, ///< the right size but the wrong content, twice in a row
        stalled,
    };
    DownloadFailure(Case why, const std::string& reason, HttpResponse response = {})
        : Error(reason), kind(why), answer(std::move(response)) {}

    Case kind;
    HttpResponse answer; ///< without its body
};

/// Downloads a file. Resumes an earlier attempt, even one of a previous program run.
struct Download {
    HttpRequest request;
    /// Receives the data. Stays after a failed attempt, unless the disk is full. Nobody else may write to it.
    /// When it's complete, the caller moves it to its destination.
    Path partialFile;
    /// Whether the file's name identifies the remote version. Otherwise "<partialFile>.etag" holds the
    /// server's version tag. Without one, a partial file is discarded, unless `content` can verify the whole.
    bool isNamedByVersion = false;

    std::optional<std::uint64_t> expectedSize = {}; ///< the partial file never grows beyond it
    /// Verifies the file. If only the size is right, it's downloaded once more.
    std::optional<ContentID> content = {};
    bool refusesMarkup = false; ///< throws for web pages and empty files

    /// The minimum number of bytes per `stallWindow` seconds. No limit if either is 0.
    std::uint64_t minStallBytes = 0;
    double stallWindow = 0;

    /// Called with the size of the partial file when the answer begins and after each piece. Must be quick.
    std::function<void(std::uint64_t written)> onProgress = {};

    /// Throws DownloadFailure, HttpError, FileError and CancellationError. Leaves an existing partial file
    /// alone if the answer can't be the file.
    void run() const;
};

} // namespace platform
