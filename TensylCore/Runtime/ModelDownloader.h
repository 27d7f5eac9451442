#pragma once

#include "Platform/Models/MLModelConfiguration.h"
#include "Platform/System/Error.h"
#include "Platform/System/Path.h"
#include "TensylCore/Hub/HubApi.h"
#include "TensylCore/Runtime/ModelState.h"

#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace tensyl {

struct ModelDownloadConfig {
    std::optional<std::string> downloadBase; ///< folder; by default the hub client's own
    std::string modelRepo;                   ///< "owner/name"
    std::optional<std::string> modelToken;   ///< by default from the environment
    std::optional<std::string> modelFolder;  ///< searched for models before anything else
    bool useBackgroundSession = false;
    std::string endpoint;
    std::string revision;
};

/// A model in a repository, in the folder "name/version/variant".
struct ModelInfo {
    std::optional<std::string> version, variant; ///< if missing: "*" in the pattern, no folder in paths
    std::string name;
    platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all; ///< for callers; no effect here

    std::string downloadPattern() const; ///< "encoder/beta/*/*"
    /// Returns the folder with the model's files, given the repository's root.
    platform::Path modelURL(const platform::Path& base) const;
    /// Returns the repository's root for a path within the model, or nothing if the path isn't in the model.
    std::optional<platform::Path> findBaseFolder(const platform::Path& path) const;

    std::string description() const; ///< "encoder/beta/small"
    std::string debugDescription() const;
};

/// A required model is missing. The text says which one and why.
class ModelDownloaderError : public platform::Error {
public:
    using Error::Error;
};

/// Finds the models of one repository: on this computer if they are there, otherwise on the hub. Has no
/// state, so it is thread-safe.
///
/// A `downloadBase` argument overrides the configuration's. The hub client's exceptions pass through.
class ModelDownloader {
public:
    explicit ModelDownloader(ModelDownloadConfig config) : config_(std::move(config)) {}
    ModelDownloader(std::string endpoint, std::string repoName, std::optional<std::string> modelToken,
                    std::string revision, bool useBackgroundSession);

    using Base = std::optional<platform::Path>;

    /// Downloads the model's files and returns the repository's folder. Offline, the files must already be
    /// here and intact, but the hub is still asked whether it has any. Throws ModelDownloaderError.
    platform::Path downloadModel(const ModelInfo& modelInfo, const Base& downloadBase = {},
                                 std::optional<bool> useOfflineMode = {}) const;

    using StateCallback = std::function<void(ModelState)>;
    /// Returns the path of the model "NAME.mlmodelc": in the user's own folder, in the mirror or, if
    /// `download` is true, after downloading it from the hub. Throws ModelDownloaderError.
    platform::Path resolveModel(const std::string& name, const ModelInfo& modelInfo,
                                const Base& modelFolder = {}, const Base& downloadBase = {},
                                bool download = true, const StateCallback& modelStateCallback = {}) const;

    /// Makes all files that match the patterns available and returns the repository's folder. Throws
    /// ModelDownloaderError.
    platform::Path resolveRepo(const std::vector<std::string>& patterns, const Base& downloadBase = {},
                               bool download = true,
                               const HubApi::ProgressHandler& progressCallback = {}) const;

    /// Returns the hub client's mirror of the repository.
    platform::Path localRepoLocation(const Base& downloadBase = {}) const;
    /// Returns the names of the repository's files that match any of the patterns.
    std::vector<std::string> fetchFilenames(const std::vector<std::string>& patterns,
                                            const Base& downloadBase = {}) const;
    /// Returns the model if it is directly in this folder.
    std::optional<platform::Path> modelURLIfExists(const platform::Path& folder,
                                                   const std::string& name) const;

private:
    HubApi hub(const Base& downloadBase, std::optional<bool> useOfflineMode = {},
               bool verifiesFiles = false) const;
    platform::Path fetch(const ModelInfo& modelInfo, const HubApi& client, bool isOffline) const;
    HubApi::Repo repo() const { return {config_.modelRepo}; }

    ModelDownloadConfig config_;
};

} // namespace tensyl
