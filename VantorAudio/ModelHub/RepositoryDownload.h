#pragma once

#include "VantorAudio/ModelHub/HFTreeLister.h"
#include "VantorAudio/ModelHub/ModelHub.h"

#include <optional>
#include <string>
#include <vector>

/// Downloads repositories, and manages their local folders. Callers that change a repository's folders must
/// hold its lock.
///
/// Each local folder contains the files of one release, which is the state of the hub's files at some time.
/// The first release is in the repository's standard folder. Later releases have folders of their own:
///
///     MODELS_ROOT/silero-vad                         the standard folder
///     MODELS_ROOT/.releases/0001-COMMIT/silero-vad   the folder of a later release
///
/// These folders share identical files, if the disk supports hard links. Revisions other than "main" have
/// only the standard folder.
///
/// An old folder stays until all its models have been loaded from a newer one and a day has passed, because
/// other programs may still use it. Then ModelHub removes it. If it is the standard folder, ModelHub instead
/// replaces its files with the newer ones.
namespace vantor::RepositoryDownload {

/// Returns the revision that the repository's files should have, usually "main".
std::string expectedRevision(Repo repo);

/// Throws DownloadError `networkDisabled` in offline mode.
void requireNetwork(const ModelHub::Request& request);

/// Returns the repository's standard folder, which may not exist yet.
platform::Path standardFolder(const ModelHub::Request& request);
/// Returns all folders of the repository, newest release first. If several have the same release, the
/// standard folder comes first. It is included even if it doesn't exist.
std::vector<platform::Path> allFolders(const ModelHub::Request& request);

/// Returns which of these files are missing from the folder or incomplete.
std::vector<std::string> missingFiles(Repo repo, const platform::Path& folder, const ModelHub::Names& names);

/// Removes one of the repository's folders. Returns false if it didn't exist.
bool discard(const ModelHub::Request& request, const platform::Path& folder);
/// Removes the remains of a release whose removal was interrupted.
void removeLeftovers(const ModelHub::Request& request);

/// Downloads what is missing of the requested variant or subdirectory, and of the additional files `names`.
/// If a folder has only some of the files, it gets the others from the same release, as long as the hub still
/// has that. Otherwise, downloads the newest release.
void download(const ModelHub::Request& request, const ModelHub::Names& names, const ModelHub::Lock& lock);

/// One release of the files that a request needs, as listed by the hub.
struct RemoteRelease {
    std::string revision; ///< a commit or, if the hub doesn't report commits, a branch
    std::vector<RemoteFile> files = {};
    /// The version tags of files for which the hub reports no digest, see HFTreeLister::fetchVersionTag. They
    /// reveal changes that don't affect a file's length.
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
/// paths of the requested files and folders. Each must end with a "/", even that of a file, such as
/// "160ms/vocab.json/".
///
/// If the models are in a folder on the hub (`subPath`), the settings and vocabularies next to them are
/// always included. If they are in the repository's root, that is only done with `includesTextFiles`.
HFTreeLister::IncludeRule repoIncludeRule(const std::optional<std::string>& subPath,
                                          const std::vector<std::string>& patterns, bool includesTextFiles);

} // namespace vantor::RepositoryDownload
