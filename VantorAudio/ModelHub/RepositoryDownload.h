#pragma once

#include "VantorAudio/ModelHub/HFTreeLister.h"
#include "VantorAudio/ModelHub/ModelHub.h"

#include <optional>
#include <string>
#include <vector>

/// Functions for loading and downloading a repository. Callers that change its folders must hold its lock.
///
/// Each folder has the files of one release. The first release goes into the repository's usual folder. Later
/// ones get a models root of their own inside the usual one, ".releases/0001-COMMIT", and share identical
/// files. A folder that has been used stays until all its models have been loaded from a newer one and a day
/// has passed. Then ModelHub removes it after a load, or gives it the newer files if it is the usual folder.
/// Revisions other than "main" only use the usual folder.
namespace vantor::RepositoryDownload {

/// Returns the revision that the repository's files should have.
std::string expectedRevision(Repo repo);

/// Throws DownloadError `networkDisabled` in offline mode.
void requireNetwork(const ModelHub::Request& request);

/// Returns the repository's usual folder, which may not exist yet.
platform::Path usualFolder(const ModelHub::Request& request);
/// Returns all folders of the repository, newest release first. Among those of the same release, the usual
/// folder comes first.
std::vector<platform::Path> foldersOf(const ModelHub::Request& request);

/// Returns the names that a folder lacks or has only in part.
std::vector<std::string> missingFiles(Repo repo, const platform::Path& folder, const ModelHub::Names& names);

/// Removes one of the repository's folders. Returns false if it didn't exist.
bool discard(const ModelHub::Request& request, const platform::Path& folder);
/// Removes the remains of a release whose removal was interrupted.
void removeLeftovers(const ModelHub::Request& request);

/// Downloads the missing ones of the request's files and of `names`. A folder is completed with files of its
/// own release as long as the hub has that.
void download(const ModelHub::Request& request, const ModelHub::Names& names, const ModelHub::Lock& lock);

/// The hub's files for a request, in one release.
struct RemoteRelease {
    std::string version; ///< as in addresses: a commit, or the revision if the hub doesn't report commits
    std::vector<RemoteFile> files = {};
    /// The ETags of files without a digest in the list: another release may have files of the same length.
    std::string tags = {};

    std::string id() const; ///< for ModelCache::recordRelease
    /// Returns a digest that changes when the hub's files do.
    std::string fingerprint() const;
};
/// Returns the newest release.
RemoteRelease fetchNewestRelease(const ModelHub::Request& request, const ModelHub::Names& names);
/// Makes a folder of that release the newest one, downloads what it lacks, and returns it.
platform::Path update(const ModelHub::Request& request, const ModelHub::Names& names,
                      const RemoteRelease& newest, const ModelHub::Lock& lock);
/// For unusable files in `folder`: replaces those that differ from their release. If there are none,
/// downloads the newest release. Returns false if there are no other files to try.
bool repair(const ModelHub::Request& request, const ModelHub::Names& names, const platform::Path& folder,
            const RemoteRelease& newest, const ModelHub::Lock& lock);

/// Returns the rule for which entries of a repository belong to a download. `patterns` are the requested
/// names, with the sub-path before and a "/" after them. `sweepsRootMetadata` also includes the small text
/// files of a repository without a sub-path.
HFTreeLister::IncludeRule repoIncludeRule(const std::optional<std::string>& subPath,
                                          const std::vector<std::string>& patterns, bool sweepsRootMetadata);

} // namespace vantor::RepositoryDownload
