#pragma once

#include "TensylCore/Hub/Downloader.h"
#include "TensylCore/Hub/HubApi.h"
#include "TensylCore/Hub/Mirror.h"

#include <cstdint>
#include <optional>
#include <string>

namespace tensyl {

/// What the hub says about a file at a revision.
struct FileMetadata {
    std::optional<std::string> commitHash;
    std::optional<std::string> etag; ///< without "W/" and quotation marks
    std::string location;            ///< where the content is served from
    std::optional<std::uint64_t> size;

    static FileMetadata of(const platform::HttpResponse& response);
};

/// Brings one file of a repository beside the mirror, unless the copy there is current. One task or program
/// at a time may do that.
struct HubFileDownloader {
    const HubApi& hub;
    HubApi::Repo repo;
    std::string revision;
    std::string relativeFilename; ///< with "/" between folders

    /// The address that serves the file.
    std::string source() const;
    /// Its place in the mirror. Throws EnvironmentError for a name that leads out of it.
    platform::Path destination() const;
    /// The whole file; the old one stays until it takes its place. Nothing when the copy in the mirror is
    /// current; the handler is not called then. Throws like `HubApi::snapshot`.
    std::optional<mirror::Arrival> fetch(const Downloader::ProgressHandler& progressHandler) const;
};

} // namespace tensyl
