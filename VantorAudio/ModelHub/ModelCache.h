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

/// What the local folder of a repository holds, and whether it can be trusted. Names are relative to that
/// folder. Files of a pinned revision are marked with it; those of "main" never are. Whoever changes a folder
/// holds its lock, see ModelHub. Throws platform::FileError.
namespace vantor::ModelCache {

/// Whether the folder's files belong to that revision.
bool isCurrent(const platform::Path& folder, const std::string& revision);

/// The release from which all files of a folder of "main" come: a commit of the hub's repository, or a digest
/// of its list where the hub names none. Nothing when nobody has noted it.
std::optional<std::string> release(const platform::Path& folder);
/// The same if it is a commit.
std::optional<std::string> commit(const platform::Path& folder);
void noteRelease(const platform::Path& folder, const std::string& release);

/// Notes that `names` have been loaded from a folder. Returns all that have, if the last new one is so long
/// ago and none has changed since: a damaged one has to be loaded again first.
std::set<std::string> loadedFor(const platform::Path& folder, double seconds, std::set<std::string> names);

/// What a folder holds beside hidden files and the rests of transfers: compiled models ("" for the folder
/// itself) and other files.
struct Contents {
    std::set<std::string> bundles, files;
    bool isEmpty() const { return bundles.empty() && files.empty(); }
    bool operator==(const Contents&) const = default;
};
Contents contents(const platform::Path& folder);
/// The same for a folder from before the marks; nothing when there is nothing to adopt.
std::optional<Contents> legacyCacheContents(const platform::Path& folder, const std::string& revision);

/// False, too, when the hub tells nothing of the content.
bool hasMatchingContent(const RemoteFile& remote, const platform::Path& local);
/// Whether all that the folder holds is the same on the hub, but for some. `files` are all that it may hold.
bool holdsOnly(const platform::Path& folder, const std::vector<RemoteFile>& files,
               const std::optional<std::string>& subPath, const std::vector<RemoteFile>& unless = {});
/// Marks a folder from before the marks, after removing the models and files in it that differ from the
/// hub's.
void adoptLegacyCache(const platform::Path& folder, const std::string& revision,
                      const std::vector<RemoteFile>& files, const std::optional<std::string>& subPath);
/// Empties a folder of another revision; makes the folder.
void prepareForDownload(const platform::Path& folder, const std::string& revision);
/// Removes a file or a folder; for everybody else that happens in one step.
void discard(const platform::Path& path);

/// Gives `folder` the files of another one. They take no more room for that, unless the disk can't give files
/// a second name. What `folder` has goes when all of them are there.
void shareInto(const platform::Path& folder, const platform::Path& other);

/// Removes what is left of transfers into models that are in use.
void removeReplacements(const platform::Path& folder);

/// Changes whenever one of the files does, or those in a model.
std::string stamp(const platform::Path& folder, const std::set<std::string>& names);

/// Files that can't be used although they are the hub's own. Beside the folder stands which ones they are,
/// and why: there is no use in fetching them again.
struct UselessFiles {
    std::string stamp;     ///< the local files'
    std::string published; ///< the hub's
    std::string error;
};
std::optional<UselessFiles> uselessFiles(const platform::Path& folder);
/// Nothing removes the note.
void noteUselessFiles(const platform::Path& folder, const std::optional<UselessFiles>& files);

std::vector<std::string> missingModels(const platform::Path& folder, const std::set<std::string>& models);
/// Throws DownloadError `modelNotFound` for the first missing one.
void verifyModelsPresent(const platform::Path& folder, const std::set<std::string>& models);
/// Also those that arrived in part only. Sorted. `needModelData`: compiled models also need their
/// "coremldata.bin".
std::vector<std::string> incompleteFiles(const platform::Path& folder,
                                         const std::set<std::string>& requiredFiles,
                                         bool needModelData = true);
/// Throws platform::MLModelError when the folder can't be a compiled model.
void validateCompiledModelLayout(const platform::Path& model, const std::string& name);
/// "encoder.bin (100/200 bytes)" for each file that is shorter than on the hub.
std::vector<std::string> undersizedFiles(const std::vector<RemoteFile>& remote, const platform::Path& folder,
                                         const std::optional<std::string>& subPath);

/// Where a file of the hub belongs. Throws DownloadError `invalidResponse` for a place outside the folder.
platform::Path placeOf(const RemoteFile& file, const platform::Path& folder,
                       const std::optional<std::string>& subPath);
/// Makes a folder, also where a plain file stands in its way.
void createDirectoryRobustly(const platform::Path& folder);

/// Keeps models that consist of many files incomplete, from before the first missing file arrives until the
/// last one has, and clears them then of the rests of other transfers. A mark in the model's folder outlasts
/// the program. Those that count as whole stay so: whoever uses one goes on meanwhile. Any thread.
class PendingModels {
public:
    /// `places` are all files of the download; `names` are folders that count as one model whatever their
    /// extension. `needModelData` as for `incompleteFiles`.
    PendingModels(const platform::Path& folder, const std::vector<platform::Path>& places,
                  const std::set<std::string>& names = {}, bool needModelData = true);
    /// Where a file grows that is to take that place; beside the folder if its model is in use.
    platform::Path partialFile(const platform::Path& place) const;
    void arrived(const platform::Path& place);

private:
    std::vector<platform::Path> modelsOf(const platform::Path& place) const;

    const platform::Path folder_;
    const std::set<std::string> names_;
    mutable std::mutex mutex_;
    std::map<platform::Path, std::set<platform::Path>> missing_;
};

} // namespace vantor::ModelCache
