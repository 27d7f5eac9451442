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

/// The repository to use, and where to store its files.
struct ModelDownloadConfig {
    std::optional<std::string> downloadBase; ///< folder for downloads; by default that of HubApi
    std::string modelRepo;                   ///< "owner/name"
    std::optional<std::string> modelToken;   ///< the hub's access token; by default from the environment
    std::optional<std::string> modelFolder;  ///< the user's own models, which are used first
    bool useBackgroundSession = false;       ///< has no effect: downloads end with the program
    std::string endpoint;                    ///< the hub's address
    std::string revision;                    ///< a branch, tag or commit of the repository
};

/// A model in a repository, in the folder "name/version/variant".
struct ModelInfo {
    /// If one of these is absent, `downloadPattern` has "*" in its place, and `modelURL` leaves it out.
    std::optional<std::string> version, variant;
    std::string name;
    platform::MLComputeUnits computeUnits = platform::MLComputeUnits::all; ///< for callers; not used here

    std::string downloadPattern() const; ///< such as "encoder/beta/*/*"
    /// Returns the local folder with the model's files, despite the name. `base` is the repository's folder.
    platform::Path modelURL(const platform::Path& base) const;
    /// Returns the repository's folder for a path in the model's folder, or nothing for any other path.
    std::optional<platform::Path> findBaseFolder(const platform::Path& path) const;

    std::string description() const; ///< such as "encoder/beta/small"
    std::string debugDescription() const;
};

/// A required model is missing. The text says which one and why.
class ModelDownloaderError : public platform::Error {
public:
    using Error::Error;
};

/// Finds the models of one repository, on this computer if possible, otherwise on the hub. Thread-safe.
///
/// A `downloadBase` argument overrides the one in the configuration. Functions also throw what HubApi throws.
class ModelDownloader {
public:
    explicit ModelDownloader(ModelDownloadConfig config) : config_(std::move(config)) {}
    ModelDownloader(std::string endpoint, std::string repoName, std::optional<std::string> modelToken,
                    std::string revision, bool useBackgroundSession);

    using OptionalPath = std::optional<platform::Path>;

    /// Downloads the model's files and returns the repository's folder. With `useOfflineMode`, downloads no
    /// files, but checks that they are here and intact. Even then, asks the hub for its list of files, and
    /// throws ModelDownloaderError if the model isn't on it.
    platform::Path downloadModel(const ModelInfo& modelInfo, const OptionalPath& downloadBase = {},
                                 std::optional<bool> useOfflineMode = {}) const;

    using StateCallback = std::function<void(ModelState)>;
    /// Returns the path of the model "NAME.mlmodelc". Searches the user's own folder first, then the files
    /// that have been downloaded before. If the model is missing and `download` is true, downloads it. Throws
    /// ModelDownloaderError if it isn't found.
    ///
    /// To search among the downloaded files, asks the hub for its list of files, like `downloadModel`. So
    /// without a network, downloaded models are found only if `download` is true.
    platform::Path resolveModel(const std::string& name, const ModelInfo& modelInfo,
                                const OptionalPath& modelFolder = {}, const OptionalPath& downloadBase = {},
                                bool download = true, const StateCallback& modelStateCallback = {}) const;

    /// Returns the folder of the repository's local copy, with the files that match the patterns. Downloads
    /// them, or throws ModelDownloaderError if `download` is false. Uses existing files instead if they are
    /// intact, and if each pattern begins with a folder that exists, such as "encoder/*". A folder that
    /// doesn't exist would otherwise count as complete.
    platform::Path resolveRepo(const std::vector<std::string>& patterns,
                               const OptionalPath& downloadBase = {}, bool download = true,
                               const HubApi::ProgressHandler& progressCallback = {}) const;

    /// Returns the folder of the repository's local copy, whether it exists or not.
    platform::Path localRepoLocation(const OptionalPath& downloadBase = {}) const;
    /// Returns the names of the repository's files that match any of the patterns.
    std::vector<std::string> fetchFilenames(const std::vector<std::string>& patterns,
                                            const OptionalPath& downloadBase = {}) const;
    /// Returns the local path (not a URL) of the model NAME, if it is in this folder. Doesn't search
    /// subfolders.
    std::optional<platform::Path> modelURLIfExists(const platform::Path& folder,
                                                   const std::string& name) const;

private:
    HubApi hub(const OptionalPath& downloadBase, std::optional<bool> useOfflineMode = {},
               bool verifiesFiles = false) const;
    platform::Path fetch(const ModelInfo& modelInfo, const HubApi& client, bool isOffline) const;
    HubApi::Repo repo() const { return {config_.modelRepo}; }

    ModelDownloadConfig config_;
};

} // namespace tensyl
