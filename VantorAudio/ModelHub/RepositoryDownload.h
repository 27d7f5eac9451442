#pragma once

#include "Platform/System/Files.h"
#include "VantorAudio/ModelHub/HFTreeLister.h"
#include "VantorAudio/ModelHub/ModelHub.h"

#include <optional>
#include <string>
#include <vector>

/// What the loading and the download of a repository share.
namespace vantor::RepositoryDownload {

/// The revision that the repository's files should have.
std::string expectedRevision(Repo repo);

/// Whoever changes the folder holds this, so that two tasks or programs don't write the same files.
platform::FileLock lock(const platform::Path& folder);

/// Throws DownloadError `networkDisabled` in offline mode.
void requireNetwork(const ModelHub::Request& request);

/// ModelHub::download for a caller who holds the lock.
void download(const ModelHub::Request& request, const ModelHub::Names& additionalModelNames);

/// Which entries of a repository belong to a download. `patterns` are the wanted names with the sub-path in
/// front and a "/" behind. `sweepsRootMetadata` also takes the small text files of a repository without a
/// sub-path.
HFTreeLister::IncludeRule repoIncludeRule(const std::optional<std::string>& subPath,
                                          const std::vector<std::string>& patterns, bool sweepsRootMetadata);

} // namespace vantor::RepositoryDownload
