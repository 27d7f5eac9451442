#pragma once

#include "Platform/System/Date.h"
#include "Platform/System/Path.h"

#include <map>
#include <optional>
#include <string>
#include <string_view>

/// The records that the mirror of a repository keeps next to its files: one per file, with the file's
/// version. Other programs read and write the same records.
namespace tensyl::mirror {

/// REPOSITORY/.cache/huggingface/download
platform::Path metadataFolder(const platform::Path& repository);
/// Returns the record of the file with this path in the repository.
platform::Path recordFile(const platform::Path& repository, std::string_view file);

struct LocalDownloadFileMetadata {
    std::string commitHash;
    std::string etag; ///< the SHA-256 of the content, or any other text from the server
    platform::Date timestamp;
};
/// Returns nothing if there is no record. An invalid one is logged, removed and treated as missing. Throws
/// EnvironmentError if it can't be removed.
std::optional<LocalDownloadFileMetadata> readDownloadMetadata(const platform::Path& record);
/// Writes a record with the current time. Throws EnvironmentError.
void writeDownloadMetadata(std::string_view commitHash, std::string_view etag, const platform::Path& record);

/// A new file that hasn't been moved to its place yet: its temporary path in the repository, and the content
/// of its future record. Without a path, it hasn't arrived yet.
struct NewFile {
    std::string temporaryPath = {}, commitHash = {}, etag = {};

    bool operator==(const NewFile&) const = default;
};
using NewFiles = std::map<std::string, NewFile>; ///< by the files' final paths in the repository

/// Moves new files to their places. Can be repeated if it was interrupted.
void moveIntoPlace(const platform::Path& repository, const NewFiles& newFiles);

/// Returns the files that a top-level folder of the repository is waiting for. They are listed in its file
/// ".incomplete", which outlives the program: a folder is complete only without it.
NewFiles pendingFiles(const platform::Path& repository, const std::string& folder);
void setPendingFiles(const platform::Path& repository, const std::string& folder, const NewFiles& files);
/// Moves the folder's new files to their places and takes them off the list. One task or program at a time.
void installPendingFiles(const platform::Path& repository, const std::string& folder);
/// Does the same if a program was killed before it could, otherwise nothing. Leaves the folder unchanged if
/// it isn't writable.
void recover(const platform::Path& repository, const std::string& folder);

/// The lock to hold while changing a file or folder at the top level of the repository.
platform::Path lockFile(const platform::Path& repository, const std::string& top);

/// Checks for 64 lower-case hexadecimal digits.
bool isSha256(std::string_view text);
/// Checks for 40 lower-case hexadecimal digits.
bool isCommitHash(std::string_view text);
/// Returns the SHA-256 of a file of any size. Throws HubClientError if it can't be opened, FileError if it
/// can't be read to the end.
std::string computeFileHash(const platform::Path& file);

} // namespace tensyl::mirror
