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

/// Manages the files in a repository's local folder, and checks whether they are complete. Names are relative
/// to that folder. The local folder matches `hubFolder` in the hub's repository or, if that is unset, the
/// repository's root. Callers that change a local folder must hold its lock, see ModelHub. Functions throw
/// platform::FileError and platform::CancellationError.
///
/// A revision is a branch or commit of the hub's repository, usually the branch "main". A hidden file in the
/// folder records the revision to which its files belong. Without this file, the revision is "main".
///
/// The state of "main" at some time is called a release. Another hidden file records the folder's release.
namespace vantor::ModelCache {

/// Returns whether the folder's files belong to the revision.
bool hasRevision(const platform::Path& folder, const std::string& revision);

/// Returns the recorded release of a folder with the revision "main", or nothing. A release is identified by
/// its commit or, if the hub doesn't report commits, by a digest of its file list.
std::optional<std::string> release(const platform::Path& folder);
/// Returns the release if it is a commit, otherwise nothing.
std::optional<std::string> commit(const platform::Path& folder);
void recordRelease(const platform::Path& folder, const std::string& release);

/// Records that these files and models have been loaded from the folder.
void recordLoaded(const platform::Path& folder, const std::set<std::string>& names);
/// Returns the names of all files and models that have ever been loaded from the folder. Returns an empty set
/// if this record has changed less than `minUnchangedSeconds` ago, because more names may follow soon. Also
/// returns an empty set if a file has changed since it was loaded.
std::set<std::string> loadedNames(const platform::Path& folder, double minUnchangedSeconds);

/// The names of the compiled models (`bundles`) and of the other files in a folder. Hidden files and partial
/// transfers don't count. If the folder is itself a compiled model, `bundles` has the name "" for it.
struct Contents {
    std::set<std::string> bundles, files;
    bool isEmpty() const { return bundles.empty() && files.empty(); }
    bool operator==(const Contents&) const = default;
};
Contents contents(const platform::Path& folder);
/// Old versions of this program didn't record a folder's revision. Returns the folder's contents if this
/// record is missing although `revision` isn't "main", otherwise nothing.
std::optional<Contents> legacyCacheContents(const platform::Path& folder, const std::string& revision);

/// Returns whether a local file has the same content as the hub's. Returns false if the hub doesn't report a
/// digest of the content.
bool hasMatchingContent(const RemoteFile& remote, const platform::Path& local);
/// Returns whether every file in the folder is one of `files` and identical to the hub's. Some may be
/// missing. Files in `mayDiffer` can have any content. For `hubFolder`, see the beginning of this file.
bool containsOnly(const platform::Path& folder, const std::vector<RemoteFile>& files,
                  const std::optional<std::string>& hubFolder, const std::vector<RemoteFile>& mayDiffer = {});
/// Records the revision of a folder that old versions of this program have created without such a record.
/// First removes models and files that differ from the hub's.
void adoptLegacyCache(const platform::Path& folder, const std::string& revision,
                      const std::vector<RemoteFile>& files, const std::optional<std::string>& hubFolder);
/// Creates the folder. Empties it first if it has files of another revision.
void prepareForDownload(const platform::Path& folder, const std::string& revision);
/// Removes a file or folder. Other programs never see a folder that is only partly removed.
void discard(const platform::Path& path);

/// Replaces the files in `folder` with those in `source`. The old files are removed only when all new ones
/// are there. If the disk supports hard links, the new ones take up no extra space.
void replaceContents(const platform::Path& folder, const platform::Path& source);

/// Removes the hidden folder with unfinished downloads of files that were to replace existing ones, see
/// `PendingModels::partialFile`.
void removeUnfinishedReplacements(const platform::Path& folder);

/// Returns a text that changes whenever one of the files or models does.
std::string fingerprint(const platform::Path& folder, const std::set<std::string>& names);

/// Files that can't be loaded although they are identical to the hub's. They are recorded next to the folder,
/// because downloading them again won't help as long as neither the local nor the hub's files have changed.
struct UnusableFiles {
    std::string localFingerprint; ///< see `fingerprint`
    std::string hubFingerprint;   ///< see RepositoryDownload::RemoteRelease
    std::string error;            ///< why they couldn't be loaded
};
std::optional<UnusableFiles> unusableFiles(const platform::Path& folder);
/// Records these files, or removes the record if there are none.
void setUnusableFiles(const platform::Path& folder, const std::optional<UnusableFiles>& files);

/// Returns the names of the files and models that don't exist.
std::vector<std::string> missingModels(const platform::Path& folder, const std::set<std::string>& models);
/// Throws DownloadError `modelNotFound` if a model is missing.
void verifyModelsPresent(const platform::Path& folder, const std::set<std::string>& models);
/// Returns the names of missing and partly downloaded files, sorted. With `needsCoremldataBin`, compiled
/// models without their "coremldata.bin" are incomplete, too.
std::vector<std::string> incompleteFiles(const platform::Path& folder,
                                         const std::set<std::string>& requiredFiles,
                                         bool needsCoremldataBin = true);
/// Throws platform::MLModelError if the folder can't be a compiled model.
void validateCompiledModelLayout(const platform::Path& model, const std::string& name);
/// Returns "encoder.bin (100/200 bytes)" for each file that is smaller than on the hub.
std::vector<std::string> undersizedFiles(const std::vector<RemoteFile>& remote, const platform::Path& folder,
                                         const std::optional<std::string>& hubFolder);

/// Returns the local path of a file. Throws DownloadError `invalidResponse` if that is outside the folder.
platform::Path localPath(const RemoteFile& file, const platform::Path& folder,
                         const std::optional<std::string>& hubFolder);
/// Creates a folder, and removes a file that is in its way.
void createDirectoryRobustly(const platform::Path& folder);

/// Marks models as incomplete until all their files have been downloaded. A compiled model is a folder with
/// many files. During its download, the folder also contains a marker file, which remains if the program is
/// interrupted.
///
/// Models that are already complete aren't marked, so programs can use them during the download. Thread-safe.
class PendingModels {
public:
    /// `destinations` are all files of the download. Each of the `modelFolders` counts as one model, whatever
    /// its extension. For `needsCoremldataBin`, see `incompleteFiles`.
    PendingModels(const platform::Path& folder, const std::vector<platform::Path>& destinations,
                  const std::set<std::string>& modelFolders = {}, bool needsCoremldataBin = true);
    /// Returns where to store a file during its download. Usually, that is next to its destination. But if
    /// the destination exists or its model is complete, it is in a hidden folder, because `incompleteFiles`
    /// takes any model that contains a partial file for incomplete.
    platform::Path partialFile(const platform::Path& destination) const;
    /// Removes the mark of a model if this was its last missing file.
    void markComplete(const platform::Path& destination);

private:
    /// Returns the folders of the models that a file belongs to. There may be several, because one of the
    /// `modelFolders_` can contain compiled models.
    std::vector<platform::Path> modelsOf(const platform::Path& destination) const;

    const platform::Path folder_;
    const std::set<std::string> modelFolders_;
    mutable std::mutex mutex_;
    std::map<platform::Path, std::set<platform::Path>> missing_; ///< missing files of each model
};

} // namespace vantor::ModelCache
