#pragma once

#include "Platform/Net/Http.h"
#include "Platform/System/Digest.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vantor {

/// A file of a repository on the hub.
struct RemoteFile {
    std::string path;       ///< from the repository's root, with "/"; safe to append to a local folder
    std::int64_t size = -1; ///< in bytes; -1 if the hub doesn't report it
    std::optional<platform::ContentID> contentID;

    /// Returns the path relative to a folder of the repository: "160ms/vocab.json" below "160ms" is
    /// "vocab.json". For a file outside the folder, returns the whole path.
    std::string pathBelow(const std::optional<std::string>& folder) const;

    bool operator==(const RemoteFile&) const = default;
};

/// Lists the files of repositories on the hub.
namespace HFTreeLister {

/// Decides which files are listed and which folders are searched.
using IncludeRule = std::function<bool(const std::string& path, bool isFolder)>;
/// Sends a GET request. Tests can pass their own function.
using Fetch = std::function<platform::HttpResponse(const std::string& url)>;

/// Returns whether the text has exactly `digits` hexadecimal digits, like a digest or a commit.
bool isHex(std::string_view text, std::size_t digits);

/// Sends a GET request to the hub, and retries a few times if that is busy or unavailable. Throws
/// DownloadError `networkDisabled` in offline mode.
platform::HttpResponse fetch(const std::string& url);

/// Returns the files below a folder of the repository ("" for its root) that `include` accepts, in the hub's
/// order. Throws platform::HttpError and DownloadError, also if a path leads outside the repository or the
/// list is far too long.
std::vector<RemoteFile> listTree(const std::string& repoRemotePath, const std::string& revision,
                                 const std::string& startingAt, const IncludeRule& include,
                                 const Fetch& fetch = HFTreeLister::fetch);

/// Returns the current commit of a branch or other revision. Returns nothing if the hub has no such revision
/// or doesn't report commits.
std::optional<std::string> fetchCommit(const std::string& repoRemotePath, const std::string& revision,
                                       const Fetch& fetch = HFTreeLister::fetch);

/// Returns a text that changes with the file at an address: its ETag or, if the hub doesn't send one, its
/// modification date. Returns "" if the hub sends neither.
std::string fetchVersionTag(const std::string& url);

} // namespace HFTreeLister
} // namespace vantor
