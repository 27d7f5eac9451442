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

/// Returns whether a body that starts like this is HTML or XML, such as a sign-in form or an error page.
bool looksLikeWebPage(std::string_view start);
/// Returns whether the network seems to have refused the request: the answer is a web page with a status such
/// as 403. File servers rarely answer like this. A private one may, if it rejects a token.
bool isBlockedByNetwork(const HttpResponse& answer);

/// Thrown if the server sends something other than the file, or sends it too slowly. `what()` is a brief
/// reason.
class DownloadFailure : public Error {
public:
    enum class Case {
        status,  ///< the server answered with an error status; see `answer`
        invalid, ///< a web page instead of the file, for example, or the wrong size
        content, ///< the right size but the wrong content, twice in a row
        stalled, ///< too little data arrived; see `Download::stallWindow`
    };
    DownloadFailure(Case failureKind, const std::string& reason, HttpResponse response = {})
        : Error(reason), kind(failureKind), answer(std::move(response)) {}

    Case kind;
    HttpResponse answer; ///< for `status`: the server's answer, without its body
};

/// Describes a file to download; run() downloads it. If an earlier attempt was interrupted, even in a
/// previous run of the program, run() continues where it stopped, if possible.
struct Download {
    HttpRequest request;
    /// Receives the data. When it's complete, the caller moves it to its destination. After an interruption,
    /// it's kept for the next attempt, unless the disk is full. Nobody else may write to it.
    Path partialFile;
    /// Whether the name of `partialFile` is different for each version of the remote file. If so, a partial
    /// file can always be continued.
    ///
    /// If not, the server's tag for the version is kept in "<partialFile>.etag", and the download only
    /// continues while the tag is the same. A partial file without a tag is discarded, unless the checksum in
    /// `content` can verify the complete file.
    bool isVersionInFileName = false;

    std::optional<std::uint64_t> expectedSize = {}; ///< in bytes; the partial file never grows beyond it
    /// The published checksum, if known. A file that doesn't match it is downloaded once more.
    std::optional<ContentID> content = {};
    /// Whether to refuse web pages and empty files. Even if this is false, a web page of unknown length is
    /// refused. If the length is known, it is compared with `expectedSize`.
    bool refusesWebPages = false;

    /// A download counts as stalled, and fails, if fewer than `minStallBytes` arrive in `stallWindow`
    /// seconds. No limit if either is 0.
    std::uint64_t minStallBytes = 0;
    double stallWindow = 0;

    /// Called with the size of the partial file when the answer begins and after each piece. Must be quick.
    std::function<void(std::uint64_t written)> onProgress = {};

    /// Returns when the file is complete. Throws DownloadFailure, HttpError, FileError or CancellationError.
    /// If the server answers with an error status, an existing partial file is kept, except after the status
    /// 416, which means that it doesn't fit the remote file. The partial file is also kept if a public Wi-Fi
    /// answers with its sign-in page, provided that this page has another type or size than the file.
    void run() const;
};

} // namespace platform
