#include "Auralex/Core/Auralex.h"
#include "Auralex/Models/WhisperError.h"
#include "Platform/System/Files.h"
#include "Platform/Tasks/Cancellation.h"
#include "TensylCore/Hub/HubApi.h"
#include "TensylCore/Hub/LocalCopy.h"
#include "TensylCore/Runtime/Collections.h"
#include "TensylCore/Runtime/ModelUtilities.h"
#include "TensylCore/Runtime/ProcessInfo.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <set>

namespace auralex {

using tensyl::HubApi;

namespace {

/// The hub's name for the newest version of a repository.
constexpr const char* revision = "main";

/// How long to wait for a hub that doesn't respond if there is already a local copy of the model.
constexpr double updateTimeoutSeconds = 5;

HubApi hubFor(const ModelRepository& repository, double idleTimeoutSeconds = 60) {
    return HubApi({.downloadBase = repository.downloadBase,
                   .hfToken = repository.token,
                   .endpoint = repository.endpoint,
                   .useBackgroundSession = repository.useBackgroundSession,
                   .verifiesFiles = repository.verifiesFiles,
                   .idleTimeoutSeconds = idleTimeoutSeconds});
}

/// Returns the repository's top-level folders that contain files matching the pattern.
std::set<std::string> publishedFolders(const HubApi& hub, const HubApi::Repo& repo,
                                       const std::string& pattern) {
    std::set<std::string> folders;
    for (const std::string& path : hub.getFilenames(repo, revision, {pattern}))
        folders.insert(path.substr(0, path.find('/')));
    return folders;
}

/// Returns the matching top-level folders in the local copy of the repository. Leaves out folders in which a
/// model is missing or whose download isn't complete.
std::set<std::string> downloadedFolders(const HubApi& hub, const HubApi::Repo& repo,
                                        const std::string& pattern) {
    const auto hasModel = [](const platform::Path& folder, const char* name) {
        const platform::Path model = tensyl::ModelUtilities::detectModelURL(folder, name);
        return platform::files::exists(model);
    };
    std::set<std::string> folders;
    const platform::Path repository = hub.localRepoLocation(repo);
    if (!platform::files::isFolder(repository)) return folders;
    for (const platform::Path& folder : platform::files::list(repository)) {
        const std::string name = folder.filename().string();
        if (!tensyl::matchesGlob(name + "/", pattern)) continue;
        tensyl::localCopy::finishInterruptedInstall(repository, name);
        if (tensyl::localCopy::pendingFiles(repository, name).empty() && hasModel(folder, "MelSpectrogram") &&
            hasModel(folder, "AudioEncoder") && hasModel(folder, "TextDecoder"))
            folders.insert(name);
    }
    return folders;
}

/// `publishedFolders` or `downloadedFolders`.
using FolderSearch = std::set<std::string>(const HubApi& hub, const HubApi::Repo& repo,
                                           const std::string& pattern);

struct Match {
    std::set<std::string> folders; ///< exactly one if the variant is unambiguous
    std::string pattern;           ///< the pattern that found them
};

/// Finds the folders whose names end with `variant`. If there are several, looks again for those with
/// "openai" in their names.
Match foldersOf(const std::string& variant, const HubApi& hub, const HubApi::Repo& repo,
                FolderSearch& search) {
    const auto find = [&](std::string pattern) {
        Logging::debug(
            fmt::format("Searching for models matching \"{}\" in {}", pattern, repo.description()));
        auto folders = search(hub, repo, pattern);
        return Match{std::move(folders), std::move(pattern)};
    };
    Match match = find("*" + variant + "/*");
    if (match.folders.size() <= 1) return match;
    Logging::debug(fmt::format("Multiple models found matching \"{}\"", match.pattern));
    return find("*openai" + match.pattern);
}

} // namespace

std::string Auralex::deviceName() { return tensyl::ProcessInfo::hwModel(); }

ModelSupport Auralex::recommendedModels() {
    Logging::debug("Running on " + deviceName());
    return ModelUtilities::modelSupport(deviceName());
}

ModelSupport Auralex::recommendedRemoteModels(const ModelRepository& repository,
                                              const std::string& remoteConfigName) {
    return fetchModelSupportConfig(repository, remoteConfigName).modelSupport(deviceName());
}

std::vector<std::string> Auralex::fetchAvailableModels(const ModelRepository& repository,
                                                       const std::vector<std::string>& matching,
                                                       const std::string& remoteConfigName) {
    const ModelSupport support = recommendedRemoteModels(repository, remoteConfigName);
    std::vector<std::string> names;
    for (const std::string& glob : matching)
        for (std::string& name : tensyl::matching(support.supported, glob)) names.push_back(std::move(name));
    return ModelUtilities::formatModelFiles(names); // removes duplicates, and sorts by the models' sizes
}

ModelSupportConfig Auralex::fetchModelSupportConfig(const ModelRepository& repository,
                                                    const std::string& remoteConfigName) {
    try {
        const HubApi hub = hubFor(repository);
        const HubApi::Repo repo{repository.id};
        Logging::debug(
            fmt::format("Searching for config file matching \"{}\" in {}", remoteConfigName, repository.id));
        const std::vector<std::string> paths = hub.getFilenames(repo, revision, {remoteConfigName});
        if (paths.empty()) {
            Logging::info(fmt::format("No config files found matching \"{}\" in {}, using fallback",
                                      remoteConfigName, repository.id));
            return Constants::fallbackModelSupportConfig();
        }
        if (paths.size() > 1)
            Logging::info(fmt::format("Multiple config files found ({}): {}. Using first matching file: {}",
                                      paths.size(), paths, paths.front()));
        const platform::Path folder = hub.snapshot(repo, revision, {paths.front()});
        return ModelSupportConfig::fromJson(
            platform::Json::parse(platform::files::read(folder / paths.front())));
    } catch (const platform::CancellationError&) {
        throw;
    } catch (const std::exception& error) { // the built-in configuration is better than none
        Logging::error(fmt::format("Fetch model support config failed with error: {}", error.what()));
        return Constants::fallbackModelSupportConfig();
    }
}

platform::Path Auralex::download(const std::string& variant, const ModelRepository& repository,
                                 const ProgressCallback& progressCallback) {
    HubApi hub = hubFor(repository);
    const HubApi::Repo repo{repository.id};
    // If the download fails, an existing local copy is used. But if the caller wants the files verified, the
    // local copy may be damaged, so it isn't even searched.
    Match local;
    if (!repository.verifiesFiles) local = foldersOf(variant, hub, repo, downloadedFolders);
    const bool hasLocalCopy = local.folders.size() == 1;
    if (hasLocalCopy) hub = hubFor(repository, updateTimeoutSeconds);
    try {
        const Match match = foldersOf(variant, hub, repo, publishedFolders);
        if (match.folders.size() != 1)
            throw WhisperError(WhisperError::Case::modelsUnavailable,
                               fmt::format("{} models found matching \"{}\" in {}",
                                           match.folders.empty() ? "No" : "Multiple", match.pattern,
                                           repo.description()));
        const auto reportProgress = [&](const platform::Progress& progress) {
            Logging::debug(fmt::format("{:.1f}% of {} files", progress.fractionCompleted() * 100,
                                       progress.totalUnits()));
            if (progressCallback) progressCallback(progress);
        };
        const std::string& folder = *match.folders.begin();
        Logging::debug(fmt::format("Downloading model {}...", folder));
        return hub.snapshot(repo, revision, {match.pattern}, reportProgress) / folder;
    } catch (const std::exception& error) {
        Logging::debug(error.what());
        platform::checkCancellation();
        const bool isUnclearName = dynamic_cast<const WhisperError*>(&error); // thrown at the top
        const bool isCancellation = dynamic_cast<const platform::CancellationError*>(&error);
        // Every other platform::Error comes from the network, the hub or the disk.
        const bool hasDownloadFailed =
            dynamic_cast<const platform::Error*>(&error) && !isUnclearName && !isCancellation;
        if (!hasDownloadFailed || !hasLocalCopy) throw;
        return hub.localRepoLocation(repo) / *local.folders.begin();
    }
}

} // namespace auralex
