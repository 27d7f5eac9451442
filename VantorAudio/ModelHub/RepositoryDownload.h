#pragma once

#include "VantorAudio/ModelHub/HFTreeLister.h"
#include "VantorAudio/ModelHub/ModelHub.h"

#include <optional>
#include <string>
#include <vector>

/// What the loading and the download of a repository share. Those who change a repository's folder hold its
/// lock.
namespace vantor::RepositoryDownload {

/// The revision that the repository's files should have.
std::string expectedRevision(Repo repo);

/// Throws DownloadError `networkDisabled` in offline mode.
void requireNetwork(const ModelHub::Request& request);

/// Fetches what is missing of the request's files and of `names`. A folder that has begun with one commit of
/// the hub's repository is completed from that one, as long as the hub has it.
void download(const ModelHub::Request& request, const ModelHub::Names& names, const ModelHub::Lock& lock);

/// What the hub has now for a request.
struct Published {
    std::string version; ///< as it stands in addresses: a commit, or the revision where the hub names none
    std::vector<RemoteFile> files = {};

    /// Tells whether the hub has other files than another time.
    std::string stamp() const;
};
Published published(const ModelHub::Request& request, const ModelHub::Names& names);
/// Replaces what differs from that in the whole folder. False when nothing does.
bool renew(const ModelHub::Request& request, const ModelHub::Names& names, const Published& published,
           const ModelHub::Lock& lock);

/// Which entries of a repository belong to a download. `patterns` are the wanted names with the sub-path in
/// front and a "/" behind. `sweepsRootMetadata` also takes the small text files of a repository without a
/// sub-path.
HFTreeLister::IncludeRule repoIncludeRule(const std::optional<std::string>& subPath,
                                          const std::vector<std::string>& patterns, bool sweepsRootMetadata);

} // namespace vantor::RepositoryDownload
