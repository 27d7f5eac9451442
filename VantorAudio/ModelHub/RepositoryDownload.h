#pragma once

#include "VantorAudio/ModelHub/HFTreeLister.h"
#include "VantorAudio/ModelHub/ModelHub.h"

#include <optional>
#include <string>
#include <vector>

/// What the loading and the download of a repository share. Those who change a repository's folders hold its
/// lock.
///
/// A folder holds files of one release. The first one comes into the repository's usual folder, a later one
/// into a models root of its own inside the usual one, ".releases/0001-COMMIT", where it shares the files
/// that are the same. What has served before stays, until all its models have been loaded from a newer folder
/// and a day has passed: then an older folder goes, and the usual one gets the newer one's files. ModelHub
/// sees to that after a load. Revisions other than "main" know only the usual folder.
namespace vantor::RepositoryDownload {

/// The revision that the repository's files should have.
std::string expectedRevision(Repo repo);

/// Throws DownloadError `networkDisabled` in offline mode.
void requireNetwork(const ModelHub::Request& request);

/// May not exist yet.
platform::Path usualFolder(const ModelHub::Request& request);
/// The repository's folders with the usual one, the newest release first. Of those that hold the same one the
/// usual folder is the first.
std::vector<platform::Path> foldersOf(const ModelHub::Request& request);

/// Those of the names that a folder lacks, or has in part only.
std::vector<std::string> missingFiles(Repo repo, const platform::Path& folder, const ModelHub::Names& names);

/// Removes one of them. False when it wasn't there.
bool discard(const ModelHub::Request& request, const platform::Path& folder);
/// Removes what is left of a release whose removal was cut off.
void removeRests(const ModelHub::Request& request);

/// Fetches what is missing of the request's files and of `names`. A folder that has begun with one release is
/// completed from that, as long as the hub has it.
void download(const ModelHub::Request& request, const ModelHub::Names& names, const ModelHub::Lock& lock);

/// What the hub has of a release for a request.
struct Published {
    std::string version; ///< as it stands in addresses: a commit, or the revision where the hub names none
    std::vector<RemoteFile> files = {};
    /// Of files whose content the hub's list doesn't tell. Another release may have files of the same length.
    std::string tags = {};

    std::string id() const; ///< for ModelCache::noteRelease
    /// Tells whether the hub has other files than another time.
    std::string stamp() const;
};
/// The newest release.
Published published(const ModelHub::Request& request, const ModelHub::Names& names);
/// Makes a folder of that release the newest one, and fetches what it lacks.
platform::Path update(const ModelHub::Request& request, const ModelHub::Names& names, const Published& newest,
                      const ModelHub::Lock& lock);
/// For files in `folder` that can't be used: replaces those that are not their release's, else fetches the
/// newest release. False when there are no other files to be had.
bool repair(const ModelHub::Request& request, const ModelHub::Names& names, const platform::Path& folder,
            const Published& newest, const ModelHub::Lock& lock);

/// Which entries of a repository belong to a download. `patterns` are the wanted names with the sub-path in
/// front and a "/" behind. `sweepsRootMetadata` also takes the small text files of a repository without a
/// sub-path.
HFTreeLister::IncludeRule repoIncludeRule(const std::optional<std::string>& subPath,
                                          const std::vector<std::string>& patterns, bool sweepsRootMetadata);

} // namespace vantor::RepositoryDownload
