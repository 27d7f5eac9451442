#include "TensylCore/Runtime/ModelDownloader.h"

#include "Platform/System/Files.h"
#include "Platform/Tasks/Cancellation.h"
#include "Platform/Text/WhiteSpace.h"
#include "TensylCore/Runtime/Logging.h"
#include "TensylCore/Runtime/ModelUtilities.h"

#include <fmt/format.h>

#include <algorithm>

namespace tensyl {

using platform::Path;
namespace files = platform::files;

namespace {

const std::string logPrefix = "[ModelDownloader] ";

std::string quoted(const std::string& text) { return '"' + text + '"'; }

/// Returns whether a repository's local copy has anything in the folder that the pattern names before its
/// first "*". For "encoder/beta/*", that is "encoder/beta".
bool existsLocally(const std::string& pattern, const Path& localRepo) {
    Path folder = localRepo;
    bool isNamed = false;
    for (std::string_view piece : platform::text::split(pattern, "/")) {
        if (piece.find('*') != piece.npos) break;
        if (piece.empty()) continue;
        folder /= piece;
        isNamed = true;
    }
    try {
        return isNamed && !files::list(folder).empty();
    } catch (const platform::FileError&) {
        return false;
    }
}

/// Returns whether the error means that downloaded files are damaged. The next download must then check their
/// contents, instead of trusting their records.
bool isIntegrityError(const platform::Error& error) {
    const auto* const failure = dynamic_cast<const EnvironmentError*>(&error);
    return failure && failure->kind == EnvironmentError::Case::fileIntegrityError;
}

} // namespace

std::string ModelInfo::downloadPattern() const {
    return name + "/" + version.value_or("*") + "/" + variant.value_or("*") + "/*";
}

// Despite the name, this is a local folder.
Path ModelInfo::modelURL(const Path& base) const {
    Path folder = base / name;
    if (version) folder /= *version;
    if (variant) folder /= *variant;
    return folder;
}

std::optional<Path> ModelInfo::findBaseFolder(const Path& path) const {
    for (Path folder = path; folder.has_relative_path(); folder = folder.parent_path())
        if (folder.filename() == name) return folder.parent_path();
    return std::nullopt;
}

std::string ModelInfo::description() const {
    return name + (version ? "/" + *version : "") + (variant ? "/" + *variant : "");
}

std::string ModelInfo::debugDescription() const {
    return fmt::format("ModelInfo(name: {}, version: {}, variant: {}, computeUnit: {})", name,
                       version.value_or("nil"), variant.value_or("nil"), tensyl::description(computeUnits));
}

ModelDownloader::ModelDownloader(std::string endpoint, std::string repoName,
                                 std::optional<std::string> modelToken, std::string revision,
                                 bool useBackgroundSession)
    : ModelDownloader(ModelDownloadConfig{.modelRepo = std::move(repoName),
                                          .modelToken = std::move(modelToken),
                                          .useBackgroundSession = useBackgroundSession,
                                          .endpoint = std::move(endpoint),
                                          .revision = std::move(revision)}) {}

HubApi ModelDownloader::hub(const OptionalPath& downloadBase, std::optional<bool> useOfflineMode,
                            bool verifiesFiles) const {
    return HubApi({.downloadBase = downloadBase ? downloadBase : OptionalPath(config_.downloadBase),
                   .hfToken = config_.modelToken,
                   .endpoint = config_.endpoint,
                   .useBackgroundSession = config_.useBackgroundSession,
                   .useOfflineMode = useOfflineMode,
                   .verifiesFiles = verifiesFiles});
}

Path ModelDownloader::localRepoLocation(const OptionalPath& downloadBase) const {
    return hub(downloadBase).localRepoLocation(repo());
}

std::vector<std::string> ModelDownloader::fetchFilenames(const std::vector<std::string>& patterns,
                                                         const OptionalPath& downloadBase) const {
    return hub(downloadBase).getFilenames(repo(), config_.revision, patterns);
}

// Despite the name, this returns a local path.
std::optional<Path> ModelDownloader::modelURLIfExists(const Path& folder, const std::string& name) const {
    const Path model = ModelUtilities::detectModelURL(folder, name);
    return files::exists(model) ? std::optional(model) : std::nullopt;
}

Path ModelDownloader::downloadModel(const ModelInfo& modelInfo, const OptionalPath& downloadBase,
                                    std::optional<bool> useOfflineMode) const {
    return fetch(modelInfo, hub(downloadBase, useOfflineMode), useOfflineMode.value_or(false));
}

Path ModelDownloader::fetch(const ModelInfo& modelInfo, const HubApi& client, bool isOffline) const {
    const std::string pattern = modelInfo.downloadPattern();
    // Offline mode only means that no files are downloaded: `snapshot` below checks the existing ones. The
    // hub's list of files is still needed, because it reveals a wrong model name.
    if (isOffline) {
        Logging::debug(logPrefix + "Searching for models matching " + quoted(pattern) + " in " +
                       repo().description());
        if (client.getFilenames(repo(), config_.revision, {pattern}).empty())
            throw ModelDownloaderError("No models found matching " + quoted(pattern) + " in " +
                                       config_.modelRepo);
    }
    Logging::debug(logPrefix + "Downloading model " + pattern + " with offline mode:", isOffline);
    return client.snapshot(repo(), config_.revision, {pattern});
}

Path ModelDownloader::resolveModel(const std::string& name, const ModelInfo& modelInfo,
                                   const OptionalPath& modelFolder, const OptionalPath& downloadBase,
                                   bool download, const StateCallback& modelStateCallback) const {
    // Returns the path of the model in the subfolder "name/version/variant" of a folder, if it is there.
    const auto modelIn = [&](const Path& modelsFolder) {
        return modelURLIfExists(modelInfo.modelURL(modelsFolder), name);
    };
    const auto reportState = [&](ModelState state) {
        if (modelStateCallback) modelStateCallback(state);
    };

    if (const OptionalPath folder = modelFolder ? modelFolder : OptionalPath(config_.modelFolder))
        if (const auto model = modelIn(*folder)) {
            Logging::debug(logPrefix + "Found " + name + " in model folder");
            return *model;
        }

    bool isDamaged = false;
    try {
        // In offline mode, this only checks the files that have been downloaded before.
        if (const auto model = modelIn(downloadModel(modelInfo, downloadBase, /*useOfflineMode=*/true))) {
            Logging::debug(logPrefix + "Found existing " + name + " in cache");
            reportState(ModelState::downloaded);
            return *model;
        }
    } catch (const platform::Error& error) {
        platform::checkCancellation();
        // Whatever is wrong with the local files, a download may repair it.
        isDamaged = isIntegrityError(error);
    }
    if (!download) throw ModelDownloaderError("No model found for " + name + " (download disabled)");

    reportState(ModelState::downloading);
    const HubApi client = hub(downloadBase, /*useOfflineMode=*/{}, /*verifiesFiles=*/isDamaged);
    const auto model = modelIn(fetch(modelInfo, client, /*isOffline=*/false));
    if (!model) throw ModelDownloaderError("No model found for " + name);
    Logging::debug(logPrefix + "Downloaded " + name);
    reportState(ModelState::downloaded);
    return *model;
}

Path ModelDownloader::resolveRepo(const std::vector<std::string>& patterns, const OptionalPath& downloadBase,
                                  bool download, const HubApi::ProgressHandler& progressCallback) const {
    const Path localRepo = localRepoLocation(downloadBase);
    bool isDamaged = false;
    if (std::all_of(patterns.begin(), patterns.end(),
                    [&](const auto& pattern) { return existsLocally(pattern, localRepo); })) {
        try {
            const Path folder =
                hub(downloadBase, /*useOfflineMode=*/true).snapshot(repo(), config_.revision, patterns);
            Logging::debug(logPrefix + "Found valid local cache at " + folder.string());
            return folder;
        } catch (const platform::Error& error) {
            platform::checkCancellation();
            isDamaged = isIntegrityError(error);
            Logging::debug(logPrefix + "Local cache for '" + config_.modelRepo + "' didn't validate (" +
                           error.what() + "); re-resolving.");
        }
    }
    if (!download)
        throw ModelDownloaderError("No valid local models found for repo '" + config_.modelRepo +
                                   "' and download is disabled.");

    Logging::info(logPrefix + "Downloading", patterns.size(), "model(s) from", config_.modelRepo + "...");
    const Path folder = hub(downloadBase, /*useOfflineMode=*/{}, /*verifiesFiles=*/isDamaged)
                            .snapshot(repo(), config_.revision, patterns, progressCallback);
    Logging::info(logPrefix + "Download complete: " + folder.string());
    return folder;
}

} // namespace tensyl
