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
    std::optional<std::string> downloadBase; ///< folder; else the hub client's own
    std::string modelRepo;                   ///< "owner/name"
    std::optional<std::string> modelToken;   ///< else the hub client looks in the environment
    std::optional<std::string> modelFolder;  ///< models are looked for here before anywhere else
    bool useBackgroundSession = false;
    std::string endpoint;
    std::string revision;
};

/// A model in a repository, whose folders are name, version and variant.
struct ModelInfo {
    std::optional<std::string> version, variant; ///< none: any, in the pattern; no folder, on the disk
    std::string name;
    platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all; ///< carried, read by nothing here

    std::string downloadPattern() const; ///< "encoder/beta/*/*"
    /// The folder with the model's files below a repository's root.
    platform::Path modelURL(const platform::Path& base) const;
    /// The repository's root above a path within the model; nothing when the model's name isn't in it.
    std::optional<platform::Path> findBaseFolder(const platform::Path& path) const;

    std::string description() const; ///< "encoder/beta/small"
    std::string debugDescription() const;
};

/// No model where one was wanted. The text says which and why.
class ModelDownloaderError : public platform::Error {
public:
    using Error::Error;
};

/// Finds the models of one repository: on this computer if they are there, else on the hub. Keeps nothing
/// from one call to the next; any thread.
///
/// Where a call takes `downloadBase`, it goes before the configuration's. What the hub client throws passes
/// through.
class ModelDownloader {
public:
    explicit ModelDownloader(ModelDownloadConfig config) : config_(std::move(config)) {}
    ModelDownloader(std::string endpoint, std::string repoName, std::optional<std::string> modelToken,
                    std::string revision, bool useBackgroundSession);

    using Base = std::optional<platform::Path>;

    /// Fetches the model's files and returns the repository's folder. Offline, the files must be here and
    /// sound; the hub is still asked whether it has any. Throws ModelDownloaderError.
    platform::Path downloadModel(const ModelInfo& modelInfo, const Base& downloadBase = {},
                                 std::optional<bool> useOfflineMode = {}) const;

    using StateCallback = std::function<void(ModelState)>;
    /// The model "NAME.mlmodelc": from the folder that the user has, from the mirror, or, if `download`
    /// allows, from the hub. Throws ModelDownloaderError.
    platform::Path resolveModel(const std::string& name, const ModelInfo& modelInfo,
                                const Base& modelFolder = {}, const Base& downloadBase = {},
                                bool download = true, const StateCallback& modelStateCallback = {}) const;

    /// Makes all files that match the patterns available and returns the repository's folder. Throws
    /// ModelDownloaderError.
    platform::Path resolveRepo(const std::vector<std::string>& patterns, const Base& downloadBase = {},
                               bool download = true,
                               const HubApi::ProgressHandler& progressCallback = {}) const;

    /// Where the hub client mirrors the repository.
    platform::Path localRepoLocation(const Base& downloadBase = {}) const;
    /// The repository's files that match any of the patterns.
    std::vector<std::string> fetchFilenames(const std::vector<std::string>& patterns,
                                            const Base& downloadBase = {}) const;
    /// The model in that very folder.
    std::optional<platform::Path> modelURLIfExists(const platform::Path& folder,
                                                   const std::string& name) const;

private:
    HubApi hub(const Base& downloadBase, std::optional<bool> useOfflineMode = {},
               bool provesFiles = false) const;
    platform::Path fetch(const ModelInfo& modelInfo, const HubApi& client, bool isOffline) const;
    HubApi::Repo repo() const { return {config_.modelRepo}; }

    ModelDownloadConfig config_;
};

} // namespace tensyl
