#pragma once

#include "Platform/System/Date.h"
#include "Platform/System/Path.h"

#include <optional>
#include <set>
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

/// The files for which a folder at the top of the repository still waits, by their paths in the repository.
/// While its new files take their places such a folder has the mark ".incomplete" in it, which outlasts the
/// program: only one without it is whole.
std::set<std::string> awaitedFiles(const platform::Path& repository, const std::string& folder);
void setAwaitedFiles(const platform::Path& repository, const std::string& folder,
                     const std::set<std::string>& files);

/// 64 lower-case hexadecimal digits.
bool isSha256(std::string_view text);
/// 40 lower-case hexadecimal digits.
bool isCommitHash(std::string_view text);
/// The SHA-256 of a file of any size. Throws HubClientError when it can't be opened, FileError when it can't
/// be read to its end.
std::string computeFileHash(const platform::Path& file);

} // namespace tensyl::mirror
