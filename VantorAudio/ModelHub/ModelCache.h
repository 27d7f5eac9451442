#pragma once

#include "Platform/System/Path.h"
#include "VantorAudio/ModelHub/HFTreeLister.h"

#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

/// The files in the local folder of a repository, and whether they can be trusted. Names are relative to that
/// folder. Files of a pinned revision are marked with its name; those of "main" never are. Callers that
/// change a folder must hold its lock, see ModelHub. Throws platform::FileError.
namespace vantor::ModelCache {

/// Returns whether the folder's files belong to the revision.
bool hasRevision(const platform::Path& folder, const std::string& revision);

/// Returns the release of all files in a folder of "main": a commit of the hub's repository or, if the hub
/// doesn't report commits, a digest of its file list. Returns nothing if it isn't recorded.
std::optional<std::string> release(const platform::Path& folder);
/// The same, but only if it is a commit.
std::optional<std::string> commit(const platform::Path& folder);
void recordRelease(const platform::Path& folder, const std::string& release);

/// Records that `names` have been loaded. Returns all names on record, or none if the newest is younger than
/// `seconds` or one has changed since: a damaged one must be loaded again first.
std::set<std::string> recordLoaded(const platform::Path& folder, double seconds, std::set<std::string> names);

/// The contents of a folder without hidden files and partial transfers: compiled models ("" for the folder
/// itself) and other files.
struct Contents {
    std::set<std::string> bundles, files;
    bool isEmpty() const { return bundles.empty() && files.empty(); }
    bool operator==(const Contents&) const = default;
};
Contents contents(const platform::Path& folder);
/// The same for a folder from before revisions were marked. Returns nothing for any other folder.
std::optional<Contents> legacyCacheContents(const platform::Path& folder, const std::string& revision);

/// Returns whether the contents are the same. False if the hub doesn't report a digest.
bool hasMatchingContent(const RemoteFile& remote, const platform::Path& local);
/// Returns whether the folder has only `files`, with the hub's contents except for those in `mayDiffer`.
bool containsOnly(const platform::Path& folder, const std::vector<RemoteFile>& files,
                  const std::optional<std::string>& subPath, const std::vector<RemoteFile>& mayDiffer = {});
/// Marks a folder from before revisions were marked. First removes models and files that differ from the
/// hub's.
void adoptLegacyCache(const platform::Path& folder, const std::string& revision,
                      const std::vector<RemoteFile>& files, const std::optional<std::string>& subPath);
/// Creates the folder. Empties it first if it has files of another revision.
void prepareForDownload(const platform::Path& folder, const std::string& revision);
/// Removes a file or folder. Other programs see that as a single step.
void discard(const platform::Path& path);

/// Replaces the files in `folder` by those of `other`. Uses hard links, which take no extra space, if the
/// disk supports them. Removes the old files only when all new ones are there.
void replaceContents(const platform::Path& folder, const platform::Path& other);

/// Removes partial replacements for models that are in use.
void removeReplacements(const platform::Path& folder);

/// Returns a text that changes whenever one of the files or models does.
std::string fingerprint(const platform::Path& folder, const std::set<std::string>& names);

/// Files that can't be used although they are identical to the hub's. A note next to the folder records them
/// and the error, because downloading them again wouldn't help.
struct UnusableFiles {
    std::string fingerprint; ///< of the local files
    std::string published;   ///< of the hub's files
    std::string error;
};
std::optional<UnusableFiles> unusableFiles(const platform::Path& folder);
/// Writes the note, or removes it if there are no such files.
void recordUnusableFiles(const platform::Path& folder, const std::optional<UnusableFiles>& files);

std::vector<std::string> missingModels(const platform::Path& folder, const std::set<std::string>& models);
/// Throws DownloadError `modelNotFound` for the first missing one.
void verifyModelsPresent(const platform::Path& folder, const std::set<std::string>& models);
/// Returns the missing and the partly downloaded files, sorted. `needModelData`: compiled models also need
/// their "coremldata.bin".
std::vector<std::string> incompleteFiles(const platform::Path& folder,
                                         const std::set<std::string>& requiredFiles,
                                         bool needModelData = true);
/// Throws platform::MLModelError if the folder can't be a compiled model.
void validateCompiledModelLayout(const platform::Path& model, const std::string& name);
/// Returns "encoder.bin (100/200 bytes)" for each file that is smaller than on the hub.
std::vector<std::string> undersizedFiles(const std::vector<RemoteFile>& remote, const platform::Path& folder,
                                         const std::optional<std::string>& subPath);

/// Returns the local path of a file. Throws DownloadError `invalidResponse` if that is outside the folder.
platform::Path localPath(const RemoteFile& file, const platform::Path& folder,
                         const std::optional<std::string>& subPath);
/// Creates a folder, and removes a file that is in its way.
void createDirectoryRobustly(const platform::Path& folder);

/// Marks models that consist of many files as incomplete until their last missing file has arrived, and then
/// removes other partial transfers from them. The mark is in the model's folder and outlives the program.
/// Models that are already complete aren't marked, so they stay usable. Thread-safe.
class PendingModels {
public:
    /// `destinations` are all files of the download. `names` are folders that count as one model, whatever
    /// their extension. `needModelData` is as for `incompleteFiles`.
    PendingModels(const platform::Path& folder, const std::vector<platform::Path>& destinations,
                  const std::set<std::string>& names = {}, bool needModelData = true);
    /// Returns the path for the partial file: outside the folder if the model is in use.
    platform::Path partialFile(const platform::Path& destination) const;
    void markComplete(const platform::Path& destination);

private:
    std::vector<platform::Path> modelsOf(const platform::Path& destination) const;

    const platform::Path folder_;
    const std::set<std::string> names_;
    mutable std::mutex mutex_;
    std::map<platform::Path, std::set<platform::Path>> missing_;
};

} // namespace vantor::ModelCache
