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

/// Whether a body that begins so is a page for people: a sign-in, an error, a list of folders.
bool looksLikeMarkup(std::string_view start);
/// Whether a filter before the server refused, or a network that wants a sign-in, with such a page. Servers
/// of files and data have none, but a private one may refuse a wrong token so, too.
bool isRefusedOnTheWay(const HttpResponse& answer);

/// An answer, but not the file; `what()` is the reason in a few words.
class DownloadFailure : public Error {
public:
    enum class Case {
        status,  ///< of `answer`
        invalid, ///< no file, or one of another size
        content, ///< twice as long as expected, and twice something else
        stalled,
    };
    DownloadFailure(Case why, const std::string& reason, HttpResponse response = {})
        : Error(reason), kind(why), answer(std::move(response)) {}

    Case kind;
    HttpResponse answer; ///< without its body
};

/// Brings one remote file to the disk, and goes on where an earlier attempt stopped, also one of another
/// program run.
struct Download {
    HttpRequest request;
    /// Gathers the bytes, and stays when an attempt fails, unless the disk is full; nobody else may write it.
    /// When it is complete, the caller moves it to its place.
    Path partialFile;
    /// Whether its name says of which file it is a part. Else "<partialFile>.etag" keeps what the server
    /// calls that version; a part without it is worth nothing, unless `content` proves the whole.
    bool isNamedByVersion = false;

    std::optional<std::uint64_t> expectedSize = {}; ///< the partial file never grows beyond it
    /// Proves the file. Something else of the right size is fetched once more.
    std::optional<ContentID> content = {};
    bool refusesMarkup = false; ///< and empty files

    /// Each `stallWindow` seconds must bring so many bytes; 0 in either: no such rule.
    std::uint64_t minStallBytes = 0;
    double stallWindow = 0;

    /// Gets what the partial file holds, when the answer has begun and after each piece; must be quick.
    std::function<void(std::uint64_t written)> onProgress = {};

    /// Throws DownloadFailure, HttpError, FileError and CancellationError. An answer that can't be the file
    /// leaves the part that is there alone.
    void run() const;
};

} // namespace platform
