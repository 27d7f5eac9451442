#pragma once

#include "VantorAudio/ModelHub/HFTreeLister.h"
#include "VantorAudio/ModelHub/ModelHub.h"

#include <optional>
#include <string>
#include <vector>

/// Downloads repositories, and manages their local folders. Callers that change a repository's folders must
/// hold its lock.
///
/// Each folder has the files of one release. The first release is in the repository's usual folder. Each
/// later one has a models root of its own inside the usual one, such as ".releases/0001-COMMIT". Identical
/// files are shared. Revisions other than "main" have only the usual folder.
///
/// An old folder stays until all its models have been loaded from a newer one and a day has passed, because
/// other programs may still use it. Then ModelHub removes it. The usual folder gets the newer files instead.
namespace vantor::RepositoryDownload {

/// Returns the revision that the repository's files should have, usually "main".
std::string expectedRevision(Repo repo);

/// Throws DownloadError `networkDisabled` in offline mode.
void requireNetwork(const ModelHub::Request& request);

/// Returns the repository's usual folder, which may not exist yet.
platform::Path usualFolder(const ModelHub::Request& request);
/// Returns all folders of the repository, newest release first. If several have the same release, the usual
/// folder comes first. It is included even if it doesn't exist.
std::vector<platform::Path> foldersOf(const ModelHub::Request& request);

/// Returns which of these files are missing from the folder or incomplete.
std::vector<std::string> missingFiles(Repo repo, const platform::Path& folder, const ModelHub::Names& names);

/// Removes one of the repository's folders. Returns false if it didn't exist.
bool discard(const ModelHub::Request& request, const platform::Path& folder);
/// Removes the remains of a release whose removal was interrupted.
void removeLeftovers(const ModelHub::Request& request);

/// Downloads missing files of the request and of `names`. If a folder has only some of them, it gets the
/// others from the same release, as long as the hub still has that. Otherwise, downloads the newest release.
void download(const ModelHub::Request& request, const ModelHub::Names& names, const ModelHub::Lock& lock);

/// One release of the files that a request needs, as listed by the hub.
struct RemoteRelease {
    std::string version; ///< usually a commit, otherwise the revision
    std::vector<RemoteFile> files = {};
    /// An ETag is a server's mark for a version of a file. These are the ETags of files for which the hub
    /// reports no digest. They reveal changes that don't affect a file's length.
    std::string tags = {};

    std::string id() const; ///< identifies the release, see ModelCache::release
    /// Returns a digest that changes when the hub's files do.
    std::string fingerprint() const;
};
/// Returns the newest release.
RemoteRelease fetchNewestRelease(const ModelHub::Request& request, const ModelHub::Names& names);
/// Returns a folder with the release `newest`. Creates it, and downloads missing files, if necessary.
platform::Path update(const ModelHub::Request& request, const ModelHub::Names& names,
                      const RemoteRelease& newest, const ModelHub::Lock& lock);
/// Replaces files in `folder` that couldn't be loaded. If some of them differ from their release, they are
/// damaged, and are downloaded again. Otherwise, downloads the newest release instead. Returns false if there
/// are no other files to try.
bool repair(const ModelHub::Request& request, const ModelHub::Names& names, const platform::Path& folder,
            const RemoteRelease& newest, const ModelHub::Lock& lock);

/// Returns a function that decides which files and folders of a repository to download. `patterns` are the
/// requested names, each with the sub-path before and a "/" after it, such as "160ms/vocab.json/".
/// `sweepsRootMetadata` also includes the small text files of a repository without a sub-path.
HFTreeLister::IncludeRule repoIncludeRule(const std::optional<std::string>& subPath,
                                          const std::vector<std::string>& patterns, bool sweepsRootMetadata);

} // namespace vantor::RepositoryDownload
