#pragma once

#include "TensylCore/Hub/Downloader.h"
#include "TensylCore/Hub/HubApi.h"
#include "TensylCore/Hub/Mirror.h"

#include <cstdint>
#include <optional>
#include <string>

namespace tensyl {

/// The hub's description of a file at a revision.
struct FileMetadata {
    std::optional<std::string> commitHash;
    std::optional<std::string> etag; ///< without "W/" and quotation marks
    std::string location;            ///< the address of the content
    std::optional<std::uint64_t> size;

    static FileMetadata of(const platform::HttpResponse& response);
};

/// Downloads one file of a repository next to the mirror's copy, unless that is current. Only one task or
/// program at a time may do so.
struct HubFileDownloader {
    const HubApi& hub;
    HubApi::Repo repo;
    std::string revision;
    std::string relativeFilename; ///< with "/" between folders

    /// Returns the address of the file.
    std::string source() const;
    /// Returns the file's path in the mirror. Throws EnvironmentError for a name that leads outside.
    platform::Path destination() const;
    /// Downloads the whole file, without replacing the old one yet. Returns nothing, and doesn't call the
    /// handler, if the mirror's copy is current. Throws like `HubApi::snapshot`.
    std::optional<mirror::NewFile> fetch(const Downloader::ProgressHandler& progressHandler) const;
};

} // namespace tensyl
