#pragma once

#include "TensylCore/Hub/Downloader.h"
#include "TensylCore/Hub/HubApi.h"
#include "TensylCore/Hub/LocalCopy.h"

#include <cstdint>
#include <optional>
#include <string>

namespace tensyl {

/// The hub's description of one version of a file.
struct FileMetadata {
    std::optional<std::string> commitHash;
    std::optional<std::string> etag; ///< the name of this version; without "W/" and quotes
    std::string location;            ///< the address of the content
    std::optional<std::uint64_t> size;

    static FileMetadata of(const platform::HttpResponse& response);
};

/// Downloads one file of a repository, unless its local copy is current. The caller makes sure that no other
/// task or program downloads the same file meanwhile.
struct HubFileDownloader {
    const HubApi& hub;
    HubApi::Repo repo;
    std::string revision;
    std::string relativeFilename; ///< path in the repository, such as "folder/file"

    /// Returns the address of the file.
    std::string source() const;
    /// Returns the path of the file's local copy. Throws EnvironmentError if `relativeFilename` leads out of
    /// the repository's folder.
    platform::Path destination() const;
    /// Downloads the file to a temporary path. The caller then replaces the local copy with it. If the local
    /// copy is current, returns nothing and doesn't call the handler. Throws like `HubApi::snapshot`.
    std::optional<localCopy::NewFile> fetch(const Downloader::ProgressHandler& progressHandler) const;
};

} // namespace tensyl
