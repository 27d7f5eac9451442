#pragma once

#include "Platform/System/Date.h"
#include "Platform/System/Path.h"

#include <map>
#include <optional>
#include <string>
#include <string_view>

/// Manages the local copy of a repository: the files that have been downloaded from the hub. Each file has a
/// record, which names its version. Other programs read and write the same records.
namespace tensyl::localCopy {

/// Returns the folder that contains the records: REPOSITORY/.cache/huggingface/download.
platform::Path metadataFolder(const platform::Path& repository);
/// Returns the path of a file's record. `file` is the file's path in the repository.
platform::Path recordFile(const platform::Path& repository, std::string_view file);

/// The record of a file: its version, and when that was downloaded or confirmed.
struct LocalDownloadFileMetadata {
    std::string commitHash;
    std::string etag; ///< the SHA-256 of the content, or any other text from the server
    platform::Date timestamp;
};
/// Reads a record. Returns nothing if it doesn't exist. An invalid record is logged, removed and treated as
/// missing. Throws EnvironmentError if it can't be removed.
std::optional<LocalDownloadFileMetadata> readDownloadMetadata(const platform::Path& record);
/// Writes a record with the current time. Throws EnvironmentError.
void writeDownloadMetadata(std::string_view commitHash, std::string_view etag, const platform::Path& record);

/// A new file that hasn't been moved to its place yet. `temporaryPath` is where it is now in the repository.
/// It is empty for a file that hasn't been downloaded yet. Only older versions of this program put such files
/// on the list of `pendingFiles`. The other members are for the file's record.
struct NewFile {
    std::string temporaryPath = {}, commitHash = {}, etag = {};

    bool operator==(const NewFile&) const = default;
};
using NewFiles = std::map<std::string, NewFile>; ///< by the files' final paths in the repository

/// Moves the files to their places, and writes their download records. Can be repeated after an interruption.
void moveIntoPlace(const platform::Path& repository, const NewFiles& newFiles);

/// Returns the new files that a top-level folder of the repository still lacks. They are listed in the
/// folder's file ".incomplete", so that the next program knows them if this one is killed. A folder with this
/// file isn't complete.
NewFiles pendingFiles(const platform::Path& repository, const std::string& folder);
void setPendingFiles(const platform::Path& repository, const std::string& folder, const NewFiles& files);
/// Calls `moveIntoPlace` for those of the folder's pending files that have been downloaded, and removes them
/// from the list. Only one task or program at a time may do this.
void installPendingFiles(const platform::Path& repository, const std::string& folder);
/// Calls `installPendingFiles` for a program that was killed before it could do so. Holds the folder's lock
/// during that. Leaves the folder incomplete if it isn't writable.
void finishInterruptedInstall(const platform::Path& repository, const std::string& folder);

/// Returns the lock file to hold while changing a file or folder at the top level of the repository.
platform::Path lockFile(const platform::Path& repository, const std::string& topLevelName);

/// Checks for 64 lower-case hexadecimal digits.
bool isSha256(std::string_view text);
/// Checks for 40 lower-case hexadecimal digits.
bool isCommitHash(std::string_view text);
/// Returns the SHA-256 of a file of any size. Throws HubClientError if it can't be opened, FileError if it
/// can't be read to the end, and CancellationError.
std::string computeFileHash(const platform::Path& file);

} // namespace tensyl::localCopy
