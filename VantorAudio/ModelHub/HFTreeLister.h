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
    std::string path;       ///< from the repository's root, "/" between folders; safe to join to a folder
    std::int64_t size = -1; ///< bytes; -1: the hub doesn't tell
    std::optional<platform::ContentID> contentID;

    /// The path as seen from a folder of the repository; unchanged for a file outside it.
    std::string pathBelow(const std::optional<std::string>& folder) const;

    bool operator==(const RemoteFile&) const = default;
};

namespace HFTreeLister {

using IncludeRule = std::function<bool(const std::string& path, bool isFolder)>;
using Fetch = std::function<platform::HttpResponse(const std::string& url)>;

/// Whether the text is a digest or a commit of so many digits.
bool isHex(std::string_view text, std::size_t digits);

/// A request to the hub, asked again while that is busy or away. Throws DownloadError `networkDisabled` in
/// offline mode.
platform::HttpResponse fetch(const std::string& url);

/// The files below a folder of the repository ("" for its root) that the rule admits, in the hub's order;
/// folders that it refuses are not entered. Throws platform::HttpError and DownloadError, also when a path
/// would lead out of the repository or the list has no end.
std::vector<RemoteFile> listTree(const std::string& repoRemotePath, const std::string& revision,
                                 const std::string& startingAt, const IncludeRule& include,
                                 const Fetch& fetch = HFTreeLister::fetch);

/// The commit at which a branch or another revision of the repository stands now. Nothing when the hub has no
/// such revision, or names no commits.
std::optional<std::string> commitOf(const std::string& repoRemotePath, const std::string& revision,
                                    const Fetch& fetch = HFTreeLister::fetch);

/// What the server at an address of a file calls the version that it has now; "" when it has no name for it.
std::string tagOf(const std::string& url);

} // namespace HFTreeLister
} // namespace vantor
