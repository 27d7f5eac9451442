#pragma once

#include "Platform/System/Date.h"
#include "Platform/System/Path.h"

#include <map>
#include <optional>
#include <string>
#include <string_view>

/// What the mirror of a repository keeps beside its files: a record for each file that says which version it
/// is. Other programs read and write the same records.
namespace tensyl::mirror {

/// REPOSITORY/.cache/huggingface/download
platform::Path metadataFolder(const platform::Path& repository);
/// The record of the file with that path in the repository.
platform::Path recordFile(const platform::Path& repository, std::string_view file);

struct LocalDownloadFileMetadata {
    std::string commitHash;
    std::string etag; ///< a SHA-256 of the content, or any other text of the server
    platform::Date timestamp;
};
/// Nothing when there is no record. One that makes no sense is logged, removed and counts as none; throws
/// EnvironmentError when it can't be removed.
std::optional<LocalDownloadFileMetadata> readDownloadMetadata(const platform::Path& record);
/// Stamped with the present time. Throws EnvironmentError.
void writeDownloadMetadata(std::string_view commitHash, std::string_view etag, const platform::Path& record);

/// Where a new file lies until it takes its place, by its path in the repository, and what its record will
/// say. Without a path it hasn't come yet.
struct Arrival {
    std::string part = {}, commitHash = {}, etag = {};

    bool operator==(const Arrival&) const = default;
};
using Arrivals = std::map<std::string, Arrival>; ///< by the places' paths in the repository

/// Gives new files their places. It may be done again when it was cut off.
void takePlaces(const platform::Path& repository, const Arrivals& arrivals);

/// For what a folder at the top of the repository waits. Such a folder has the mark ".incomplete" in it,
/// which outlasts the program: only one without it is whole.
Arrivals awaitedFiles(const platform::Path& repository, const std::string& folder);
void setAwaitedFiles(const platform::Path& repository, const std::string& folder, const Arrivals& files);
/// Gives what has come for the folder its places, and forgets it. One task or program at a time.
void takeInArrivals(const platform::Path& repository, const std::string& folder);
/// Does so where a program was killed meanwhile; else nothing. Where nothing can be written the folder stays
/// as it is.
void recover(const platform::Path& repository, const std::string& folder);

/// Held by who changes a file or folder at the top of the repository.
platform::Path lockFile(const platform::Path& repository, const std::string& top);

/// 64 lower-case hexadecimal digits.
bool isSha256(std::string_view text);
/// 40 lower-case hexadecimal digits.
bool isCommitHash(std::string_view text);
/// The SHA-256 of a file of any size. Throws HubClientError when it can't be opened, FileError when it can't
/// be read to its end.
std::string computeFileHash(const platform::Path& file);

} // namespace tensyl::mirror
