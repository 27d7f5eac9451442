#include "VantorAudio/ModelHub/ModelHub.h"

#include "Platform/System/Date.h"
#include "Platform/System/Files.h"
#include "Platform/System/Folders.h"
#include "Platform/Tasks/Reports.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/Foundation/SystemInfo.h"
#include "VantorAudio/ModelHub/DownloadError.h"
#include "VantorAudio/ModelHub/FileDownloader.h"
#include "VantorAudio/ModelHub/HFClient.h"
#include "VantorAudio/ModelHub/ModelCache.h"
#include "VantorAudio/ModelHub/ModelNames.h"
#include "VantorAudio/ModelHub/RepositoryDownload.h"
#include "VantorAudio/ModelHub/RetryPolicy.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <cerrno>
#include <new>
#include <utility>

namespace vantor::ModelHub {

namespace files = platform::files;
using platform::MLModel;
using platform::Path;
using RepositoryDownload::missingFiles;

namespace {

const AppLogger& logger() {
    static const AppLogger instance("DownloadUtils");
    return instance;
}

/// Calls `work` while holding the repository's lock. `work` must use the request that it gets instead of the
/// original one: its progress handler returns at once, so that a slow handler doesn't prolong the lock.
template<class Work>
void withLock(const Request& request, const Work& work) {
    platform::withReports<DownloadProgress>(request.progressHandler, [&](const ProgressHandler& report) {
        Request requestWithFastHandler = request;
        requestWithFastHandler.progressHandler = report;
        work(requestWithFastHandler, Lock(requestWithFastHandler));
    });
}

/// Returns `names` or, if there are none, the files of the request's subdirectory or variant.
Names wantedFiles(const Request& request, const Names& names) {
    if (!names.empty()) return names;
    return request.subdirectory ? Names{*request.subdirectory}
                                : ModelNames::getRequiredModelNames(request.repo, request.variant);
}

/// Returns the newest folder in which the files are complete, or nothing. `failed` contains the fingerprints
/// of files that have just failed to load: their folders are skipped. A folder whose files are recorded as
/// unusable is only returned if there is no other, and nothing has failed yet.
std::optional<Path> findCompleteFolder(const Request& request, const Names& names,
                                       const std::set<std::string>& failed = {}) {
    std::optional<Path> unusable;
    for (const Path& folder : RepositoryDownload::allFolders(request)) {
        if (!ModelCache::hasRevision(folder, RepositoryDownload::expectedRevision(request.repo)) ||
            !missingFiles(request.repo, folder, names).empty())
            continue;
        const std::string fingerprint = ModelCache::fingerprint(folder, names);
        if (failed.contains(fingerprint)) continue;
        const auto recorded = ModelCache::unusableFiles(folder);
        const bool isUnusable = recorded && recorded->localFingerprint == fingerprint;
        if (!isUnusable) return folder;
        if (!unusable && failed.empty()) unusable = folder;
    }
    return unusable;
}

/// Downloads missing files. Returns whether there were any.
bool fetchMissing(const Request& request, const Names& names) {
    const std::string& name = repoInfo(request.repo).folderName;
    const auto isAvailable = [&] { return !request.forceDownload && findCompleteFolder(request, names); };
    if (isAvailable()) {
        logger().info("Found " + name + " locally, no download needed");
        return false;
    }
    // Messages name the folder that lacks the fewest files, and what it lacks.
    const auto folders = RepositoryDownload::allFolders(request);
    const auto missingIn = [&](const Path& folder) { return missingFiles(request.repo, folder, names); };
    const Path folder =
        *std::ranges::min_element(folders, {}, [&](auto& each) { return missingIn(each).size(); });
    auto missing = missingIn(folder);
    if (missing.empty()) missing.assign(names.begin(), names.end()); // complete, but to be replaced
    if (offlineMode()) {
        logger().error(fmt::format("Offline mode: required models missing or incomplete at {}: {}",
                                   folder.string(), missing));
        throw DownloadError::modelMissing(name, missing);
    }
    bool hasFetched = false;
    withLock(request, [&](const Request& requestWithFastHandler, const Lock& lock) {
        if (isAvailable()) return; // another task or program has just downloaded them
        logger().info(
            fmt::format("Models missing or incomplete in cache at {}: {}", folder.string(), missing));
        RepositoryDownload::download(requestWithFastHandler, names, lock);
        hasFetched = true;
    });
    return hasFetched;
}

/// Returns whether the files may have caused a failed load. If not, logs the reason.
bool filesMayBeAtFault(const std::exception& error) {
    if (RetryPolicy::isCancellation(error)) {
        logger().info(fmt::format("Load cancelled; preserving model cache. {}", error.what()));
        return false;
    }
    if (RetryPolicy::isRetryable(error)) {
        logger().warning(fmt::format(
            "Load failed with transient network error; preserving model cache for resume. {}", error.what()));
        return false;
    }
    const bool isOutOfMemory = dynamic_cast<const std::bad_alloc*>(&error);
    // A missing file, or a folder in place of a file or the reverse, may mean that a model is incomplete.
    // Other file errors have other causes, such as a full disk.
    using FileCase = platform::FileError::Case;
    const auto* const fileError = dynamic_cast<const platform::FileError*>(&error);
    const bool isDiskAtFault = fileError && fileError->kind != FileCase::notFound &&
                               fileError->kind != FileCase::isAFolder &&
                               fileError->kind != FileCase::notAFolder;
    // Some errors know themselves whether the files may be at fault.
    const auto* const informedError = dynamic_cast<const ModelCachePreservingError*>(&error);
    if (isOutOfMemory || isDiskAtFault || (informedError && informedError->preservesModelCache())) {
        logger().warning(
            fmt::format("Load failed for a reason outside the model cache; preserving it. {}", error.what()));
        return false;
    }
    return true;
}

/// Throws if the hub doesn't respond within `updateTimeoutSeconds`.
void requireReachableHub(const Request& request) {
    HFTreeLister::fetchCommit(repoInfo(request.repo).remotePath,
                              RepositoryDownload::expectedRevision(request.repo), [](const std::string& url) {
                                  return platform::HttpClient::shared().send(
                                      HFClient::request(url, updateTimeoutSeconds));
                              });
}

/// Called after a load from `folder` has failed. Downloads damaged files again or, if none is damaged, a
/// newer release if there is one. `fingerprint` is that of the files that failed. `hasFallback` means that
/// there is a complete folder of another release.
void repair(const Request& request, const Names& names, const Path& folder, const std::string& fingerprint,
            const char* error, bool hasFallback) {
    if (offlineMode()) {
        logger().warning(fmt::format("Offline mode: load failed and re-download blocked. {}", error));
        return;
    }
    const auto work = [&](const Request& requestWithFastHandler, const Lock& lock) {
        if (ModelCache::fingerprint(folder, names) != fingerprint) return; // others have just repaired them
        RepositoryDownload::RemoteRelease newest;
        try {
            // If another release can be tried instead, doesn't wait long for the hub.
            if (hasFallback) requireReachableHub(requestWithFastHandler);
            newest = RepositoryDownload::fetchNewestRelease(requestWithFastHandler, names);
        } catch (const std::exception& failure) {
            if (RetryPolicy::isCancellation(failure)) throw;
            logger().warning(
                fmt::format("The model hub can't be reached; preserving model cache. {}", failure.what()));
            return;
        }
        const auto unusable = ModelCache::unusableFiles(folder);
        if (unusable && unusable->localFingerprint == fingerprint &&
            unusable->hubFingerprint == newest.fingerprint()) {
            logger().warning("The model hub still has the same files; not downloading them again.");
        } else if (!RepositoryDownload::repair(requestWithFastHandler, names, folder, newest, lock)) {
            logLoadFailureSizeDiagnosis(requestWithFastHandler, names);
            ModelCache::setUnusableFiles(folder,
                                         ModelCache::UnusableFiles{fingerprint, newest.fingerprint(), error});
        }
    };
    try {
        withLock(request, work);
    } catch (const platform::FileError& failure) {
        if (failure.kind != platform::FileError::Case::denied) throw;
        logger().warning(fmt::format("The model files can't be replaced. {}", failure.what()));
    }
}

/// Returns the lock file for a folder. It is next to the folder, because that may be removed.
Path lockFile(const Path& folder) {
    files::createFolder(folder.parent_path());
    return folder.parent_path() / ("." + folder.filename().string() + ".lock");
}

/// Called after a load from `folder`. Removes all other folders of the repository that have the same or an
/// older release. A folder stays as long as it has models that haven't been loaded from `folder` yet.
///
/// The repository's standard folder isn't removed. It gets the files of `folder` instead, because it is the
/// only one that some programs know, such as older versions of this one.
void discardOldReleases(const Request& request, const Names& names, const Path& folder) {
    // Thrown if another task or program has the lock.
    struct Busy {};
    try {
        RepositoryDownload::removeLeftovers(request);
        const Path standardFolder = RepositoryDownload::standardFolder(request);
        const auto release = ModelCache::release(folder);
        const auto isUpToDate = [&](const Path& other) {
            return other == folder || (other == standardFolder && ModelCache::release(other) == release &&
                                       ModelCache::contents(other) == ModelCache::contents(folder));
        };
        // The folders of newer releases come first, and aren't affected. If the release of `folder` isn't
        // recorded, the folders after `folder` count as old.
        const auto allFolders = RepositoryDownload::allFolders(request);
        const auto firstOld = release ? std::ranges::find(allFolders, release, ModelCache::release)
                                      : std::ranges::find(allFolders, folder);
        std::vector<Path> oldFolders(firstOld, allFolders.end());
        std::erase_if(oldFolders, isUpToDate);
        if (oldFolders.empty()) return;
        const platform::TransferLock lock(lockFile(standardFolder), [](auto) { throw Busy(); });
        ModelCache::recordLoaded(folder, names);
        // Old folders stay for a day, because programs that already use one may still open more of its files.
        constexpr double daySeconds = 86'400;
        const Names loaded = ModelCache::loadedNames(folder, /*minUnchangedSeconds=*/daySeconds);
        if (loaded.empty()) return;
        const auto isLoaded = [&](const std::string& file) {
            return std::ranges::any_of(loaded, [&](const std::string& name) {
                const bool isWholeFolder = name.empty();
                return isWholeFolder || (file + "/").starts_with(name + "/");
            });
        };
        const auto isAlsoInFolder = [&](const std::string& file) {
            return isLoaded(file) || files::exists(folder / file);
        };
        for (const Path& oldFolder : oldFolders) {
            // A model isn't needed any more if it is incomplete, or has been loaded from `folder`.
            const auto isDispensable = [&](const std::string& model) {
                return isLoaded(model) || !missingFiles(request.repo, oldFolder, {model}).empty();
            };
            const auto found = ModelCache::contents(oldFolder);
            if (!std::ranges::all_of(found.bundles, isDispensable) ||
                !std::ranges::all_of(found.files, isAlsoInFolder))
                continue;
            if (oldFolder == standardFolder) {
                ModelCache::replaceContents(/*folder=*/standardFolder, /*source=*/folder);
                // The standard folder now has the same files, so they needn't be loaded from there as well.
                ModelCache::recordLoaded(standardFolder, loaded);
            } else {
                RepositoryDownload::discard(request, oldFolder);
            }
        }
    } catch (const Busy&) {
        // The next load tries again.
    } catch (const platform::Error& error) {
        // An old release only takes up disk space.
        logger().info(fmt::format("Could not remove an older release of the models. {}", error.what()));
    }
}

/// Downloads missing files, and loads all files with `load`. If that fails and the files may be at fault,
/// tries again with other ones: repaired files, or those of another release.
void loadAndRepair(Request request, const Names& names,
                   const std::function<void(const Path& folder, bool fetched)>& load) {
    SystemInfo::logOnce(logger());
    constexpr int maxAttempts = 5; // more than two, because other programs may change the files meanwhile
    std::set<std::string> failed;  // fingerprints of the files that couldn't be loaded
    // Returns a folder with complete files that haven't failed, or nothing.
    const auto findUntriedFolder = [&] { return findCompleteFolder(request, names, failed); };
    for (int attempt = 1;; ++attempt) {
        const bool fetched = fetchMissing(request, names);
        request.forceDownload = false;
        const Path folder = findUntriedFolder().value_or(RepositoryDownload::standardFolder(request));
        const std::string fingerprint = ModelCache::fingerprint(folder, names);
        try {
            load(folder, fetched);
            ModelCache::setUnusableFiles(folder, std::nullopt); // forget an earlier failure
            discardOldReleases(request, names, folder);
            return;
        } catch (const std::exception& error) {
            if (!filesMayBeAtFault(error) || attempt >= maxAttempts) throw;
            if (attempt == 1) logger().warning(fmt::format("First load failed: {}", error.what()));
            failed.insert(fingerprint);
            try {
                const bool hasFallback = findUntriedFolder().has_value();
                repair(request, names, folder, fingerprint, error.what(), hasFallback);
            } catch (const std::exception& failure) {
                failed.insert(ModelCache::fingerprint(folder, names));
                if (RetryPolicy::isCancellation(failure) || !findUntriedFolder()) throw;
                logger().warning(fmt::format("The model files can't be repaired. {}", failure.what()));
            }
            // Repaired files have a new fingerprint, so their folder counts as untried again. Without any
            // untried folder, the load has failed for good.
            if (!findUntriedFolder()) throw;
        }
    }
}

} // namespace

Lock::Lock(const Request& request)
    : folder_(RepositoryDownload::standardFolder(request)),
      lock_(lockFile(folder_), [&, isFirst = true](std::optional<double> otherProgress) mutable {
          if (std::exchange(isFirst, false))
              logger().warning("Waiting for another download of " + repoInfo(request.repo).folderName);
          if (otherProgress && request.progressHandler)
              request.progressHandler({*otherProgress, downloadPhase::Downloading{}});
      }) {}

std::optional<Path> findFiles(const Request& request, const Names& names) {
    return findCompleteFolder(request, wantedFiles(request, names));
}

Path ensureFiles(const Request& request, const Names& names) {
    fetchMissing(request, wantedFiles(request, names));
    // If the hub's own files are incomplete, the caller finds that out by loading them.
    return findFiles(request, names).value_or(RepositoryDownload::standardFolder(request));
}

std::optional<Path> rootOf(Repo repo, const Path& folder) {
    const Path given = files::withoutSlash(folder), name = repoInfo(repo).folderName;
    Path root = given;
    // The name may be a path, such as "ls-eend/ami". Goes up one level for each part of it.
    for (auto levels = std::distance(name.begin(), name.end()); levels > 0; --levels)
        root = root.parent_path();
    return root / name == given ? std::optional(root) : std::nullopt;
}

bool hasFiles(Repo repo, const Path& folder, const Names& names) {
    if (missingFiles(repo, folder, names).empty()) return true;
    // The folder of another release may have them all.
    const auto root = rootOf(repo, folder);
    return root && findCompleteFolder({.repo = repo, .directory = *root}, names);
}

void download(const Request& request, const Names& additionalModelNames) {
    RepositoryDownload::requireNetwork(request);
    withLock(request, [&](const Request& requestWithFastHandler, const Lock& lock) {
        RepositoryDownload::download(requestWithFastHandler, additionalModelNames, lock);
    });
}

Path update(const Request& request, const Names& names) {
    RepositoryDownload::requireNetwork(request);
    // If older files are already here, the caller can go on with these. Then throw soon if the hub doesn't
    // respond.
    if (findFiles(request, names)) requireReachableHub(request);
    Path folder;
    withLock(request, [&](const Request& requestWithFastHandler, const Lock& lock) {
        const auto newest = RepositoryDownload::fetchNewestRelease(requestWithFastHandler, names);
        folder = RepositoryDownload::update(requestWithFastHandler, names, newest, lock);
    });
    return folder;
}

bool offlineMode() { return HFClient::offlineMode(); }
void setOfflineMode(bool offline) { HFClient::setOfflineMode(offline); }

void logLoadFailureSizeDiagnosis(const Request& request, const Names& requiredFiles) {
    if (offlineMode()) return;
    const RepoInfo& repo = repoInfo(request.repo);
    std::vector<std::string> wantedPaths;
    for (const std::string& name : requiredFiles)
        wantedPaths.push_back((repo.subPath ? *repo.subPath + "/" : "") + name);
    const auto include = [&](const std::string& path, bool isFolder) {
        return std::any_of(wantedPaths.begin(), wantedPaths.end(), [&](const std::string& name) {
            return path == name || path.starts_with(name + "/") || (isFolder && name.starts_with(path + "/"));
        });
    };
    try {
        const Path folder =
            findCompleteFolder(request, requiredFiles).value_or(RepositoryDownload::standardFolder(request));
        const auto listed = HFTreeLister::listTree(
            repo.remotePath,
            ModelCache::commit(folder).value_or(RepositoryDownload::expectedRevision(request.repo)),
            repo.subPath.value_or(""), include);
        // Files that are smaller than on the hub are incomplete.
        const auto truncated = ModelCache::undersizedFiles(listed, folder, repo.subPath);
        if (truncated.empty())
            logger().error(fmt::format(
                "Load still failing but all {} required {} files match their published HuggingFace sizes — "
                "the download is intact and re-downloading cannot fix this. The model likely cannot run on "
                "this hardware/OS; try a different precision or variant.",
                listed.size(), repo.folderName));
        else
            logger().error(fmt::format(
                "Load still failing and {} {} file(s) are smaller than their published HuggingFace size — "
                "the cache is truncated; clear it (ModelHub.clearCache) and re-download: {}",
                truncated.size(), repo.folderName, fmt::join(truncated, ", ")));
    } catch (const std::exception& error) {
        logger().warning(fmt::format("Load-failure size diagnosis unavailable: {}", error.what()));
    }
}

std::map<std::string, MLModel> openModels(const Path& folder, const std::vector<std::string>& names,
                                          platform::MLComputeUnits computeUnits,
                                          const ProgressHandler& progressHandler) {
    const auto report = [&](double fraction, const std::string& name) {
        if (progressHandler) progressHandler({fraction, downloadPhase::Compiling{name}});
    };
    const auto configuration = MLModelConfigurationUtils::defaultConfiguration(computeUnits);
    std::map<std::string, MLModel> models;
    for (std::size_t i = 0; i < names.size(); ++i) {
        platform::checkCancellation();
        ModelCache::validateCompiledModelLayout(folder / names[i], names[i]);
        // The first half of the progress belongs to the download.
        report(0.5 + 0.5 * double(i) / double(names.size()), names[i]);
        const double start = platform::clocks::steadySeconds();
        models.insert_or_assign(names[i], MLModel(folder / names[i], configuration));
        logger().info(fmt::format("Compiled model {} in {:.2f} ms :: {}", names[i],
                                  (platform::clocks::steadySeconds() - start) * 1000, SystemInfo::summary()));
    }
    report(1, "");
    return models;
}

std::map<std::string, MLModel> loadModels(const Request& request, const std::vector<std::string>& modelNames,
                                          platform::MLComputeUnits computeUnits) {
    files::createFolder(request.directory);
    std::map<std::string, MLModel> models;
    Names names = ModelNames::getRequiredModelNames(request.repo, request.variant);
    names.insert(modelNames.begin(), modelNames.end());
    loadAndRepair(request, names, [&](const Path& folder, bool fetched) {
        // The download is the first half of the progress. If there was nothing to download, it is over now.
        if (!fetched && request.progressHandler) request.progressHandler({0.5, downloadPhase::Downloading{}});
        models = openModels(folder, modelNames, computeUnits, request.progressHandler);
    });
    return models;
}

void detail::loadWithRecovery(const Request& request, const Names& names,
                              const std::function<void(const Path&)>& load) {
    loadAndRepair(request, wantedFiles(request, names), [&](const Path& folder, bool) { load(folder); });
}

std::string fetchFile(const std::string& url, const std::string& description, int maxAttempts,
                      double minBackoff, double idleTimeoutSeconds) {
    return FileDownloader::fetchData(url, description, maxAttempts, minBackoff, idleTimeoutSeconds);
}

void clearCache(Repo repo, const Path& directory) {
    const Request request{.repo = repo, .directory = directory};
    const Lock lock(request);
    bool hasRemoved = false;
    for (const Path& folder : RepositoryDownload::allFolders(request))
        hasRemoved |= RepositoryDownload::discard(request, folder);
    if (!hasRemoved) throw platform::FileError("remove", lock.folder(), ENOENT);
}

void clearAllCaches() {
    bool hasFailed = false;
    for (const Path& folder : {MLModelConfigurationUtils::defaultModelsDirectory(),
                               platform::folders::home() / ".cache" / "vantoraudio"}) {
        try {
            files::remove(folder);
        } catch (const platform::FileError& error) {
            logger().warning(error.what()); // the other folder may still be removable
            hasFailed = true;
        }
    }
    if (!hasFailed) logger().info("All model caches cleared");
}

} // namespace vantor::ModelHub

namespace vantor::MLModelConfigurationUtils {

platform::MLModelConfiguration defaultConfiguration(platform::MLComputeUnits computeUnits) {
    return {.computeUnits = computeUnits, .allowLowPrecisionAccumulationOnGPU = true};
}

platform::Path defaultModelsDirectory(std::optional<Repo> repo) {
    const platform::Path root = platform::folders::applicationSupport() / "VantorAudio" / "Models";
    return repo ? root / repoInfo(*repo).folderName : root;
}

} // namespace vantor::MLModelConfigurationUtils
