#pragma once

#include "TensylCore/Hub/Downloader.h"
#include "TensylCore/Hub/HubApi.h"
#include "TensylCore/Hub/Mirror.h"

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

/// Downloads one file of a repository, unless the mirror's copy is current. The caller makes sure that no
/// other task or program downloads the same file meanwhile.
struct HubFileDownloader {
    const HubApi& hub;
    HubApi::Repo repo;
    std::string revision;
    std::string relativeFilename; ///< path in the repository, such as "folder/file"

    /// Returns the address of the file.
    std::string source() const;
    /// Returns the file's path in the mirror. Throws EnvironmentError if that is outside the repository.
    platform::Path destination() const;
    /// Downloads the file to a temporary path, and the caller then replaces the mirror's old copy. Returns
    /// nothing, and doesn't call the handler, if that copy is current. Throws the same exceptions as
    /// `HubApi::snapshot`.
    std::optional<mirror::NewFile> fetch(const Downloader::ProgressHandler& progressHandler) const;
};

} // namespace tensyl
