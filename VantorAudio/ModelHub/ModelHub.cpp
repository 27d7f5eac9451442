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

namespace {

const AppLogger& logger() {
    static const AppLogger instance("DownloadUtils");
    return instance;
}

/// Some networks are whole without the file that others keep their description in.
bool isWholeWithoutModelData(Repo repo) {
    switch (repo) {
    case Repo::campPlus:
    case Repo::fsmnVad:
    case Repo::canary1bV2:
    case Repo::paraformerLargeZh:
    case Repo::senseVoiceSmall:
        return true;
    default:
        return false;
    }
}

std::vector<std::string> missingFiles(Repo repo, const Path& folder, const Names& names) {
    return ModelCache::incompleteFiles(folder, names, !isWholeWithoutModelData(repo));
}

/// Calls `work` under the repository's lock. Neither waits for the progress handler.
template<class Work>
void transfer(const Request& request, const Lock* held, const Work& work) {
    platform::withReports<DownloadProgress>(request.progressHandler, [&](const ProgressHandler& report) {
        Request reporting = request;
        reporting.progressHandler = report;
        held ? work(reporting, *held) : work(reporting, Lock(reporting));
    });
}

/// What has to be there for a request.
Names wantedFiles(const Request& request, const Names& names) {
    if (!names.empty()) return names;
    return request.subdirectory ? Names{*request.subdirectory}
                                : ModelNames::getRequiredModelNames(request.repo, request.variant);
}

std::vector<std::string> missingFiles(const Request& request, const Names& names) {
    const Path folder = repositoryFolder(request.repo, request.directory);
    if (request.forceDownload ||
        !ModelCache::isCurrent(folder, RepositoryDownload::expectedRevision(request.repo)))
        return {names.begin(), names.end()};
    return missingFiles(request.repo, folder, names);
}

/// Returns whether something had to be fetched.
bool fetchMissing(const Request& request, const Names& names, const Lock* held) {
    const std::string& name = repoInfo(request.repo).folderName;
    const Path folder = repositoryFolder(request.repo, request.directory);
    auto missing = missingFiles(request, names);
    if (!missing.empty() && offlineMode()) {
        logger().error(fmt::format("Offline mode: required models missing or incomplete at {}: {}",
                                   folder.string(), missing));
        throw DownloadError::modelMissing(name, missing);
    }
    bool hasFetched = false;
    if (!missing.empty())
        transfer(request, held, [&](const Request& reporting, const Lock& lock) {
            missing = missingFiles(request, names); // another task or program may just have brought them
            if (missing.empty()) return;
            logger().info(
                fmt::format("Models missing or incomplete in cache at {}: {}", folder.string(), missing));
            RepositoryDownload::download(reporting, names, lock);
            hasFetched = true;
        });
    if (!hasFetched) logger().info("Found " + name + " locally, no download needed");
    return hasFetched;
}

/// Whether a failed load may be the fault of the files. Says so in the log.
bool filesMayBeAtFault(const std::exception& error) {
    if (offlineMode()) {
        logger().warning(fmt::format("Offline mode: load failed and re-download blocked. {}", error.what()));
        return false;
    }
    if (RetryPolicy::isCancellation(error)) {
        logger().info(fmt::format("Load cancelled; preserving model cache. {}", error.what()));
        return false;
    }
    if (RetryPolicy::isRetryable(error)) {
        logger().warning(fmt::format(
            "Load failed with transient network error; preserving model cache for resume. {}", error.what()));
        return false;
    }
    const auto* file = dynamic_cast<const platform::FileError*>(&error);
    const auto* preserving = dynamic_cast<const ModelCachePreservingError*>(&error);
    using FileCase = platform::FileError::Case;
    const bool isOfTheFiles = !file || file->kind == FileCase::notFound ||
                              file->kind == FileCase::isAFolder || file->kind == FileCase::notAFolder;
    if (dynamic_cast<const std::bad_alloc*>(&error) || !isOfTheFiles ||
        (preserving && preserving->preservesModelCache())) {
        logger().warning(
            fmt::format("Load failed for a reason outside the model cache; preserving it. {}", error.what()));
        return false;
    }
    return true;
}

enum class Repair { impossible, byOthers, done };

/// After a load has failed with the files of that stamp: replaces those that differ from the hub's, unless
/// that `wasDone` before.
Repair repair(const Request& request, const Names& names, const std::string& stamp, const char* error,
              bool wasDone) {
    Repair result = Repair::impossible;
    const auto renew = [&](const Request& reporting, const Lock& lock) {
        if (ModelCache::stamp(lock.folder(), names) != stamp) {
            result = Repair::byOthers;
            return;
        }
        RepositoryDownload::Published published;
        try {
            published = RepositoryDownload::published(request, names);
        } catch (const std::exception& failure) {
            if (RetryPolicy::isCancellation(failure)) throw;
            logger().warning(
                fmt::format("The model hub can't be reached; preserving model cache. {}", failure.what()));
            return;
        }
        const auto useless = ModelCache::uselessFiles(lock.folder());
        if (useless && useless->stamp == stamp && useless->published == published.stamp())
            logger().warning("The model hub still has the same files; there is no use in fetching them.");
        else if (!wasDone && RepositoryDownload::renew(reporting, names, published, lock))
            result = Repair::done;
        else {
            logLoadFailureSizeDiagnosis(request, names);
            ModelCache::noteUselessFiles(lock.folder(),
                                         ModelCache::UselessFiles{stamp, published.stamp(), error});
        }
    };
    try {
        transfer(request, nullptr, renew);
    } catch (const platform::FileError& failure) {
        if (failure.kind != platform::FileError::Case::denied) throw;
        logger().warning(fmt::format("The model files can't be replaced. {}", failure.what()));
    }
    return result;
}

/// Makes sure of the files and loads; once more when that fails and there are other files then.
void loadAndRepair(Request request, const Names& names, const std::function<void(bool fetched)>& load) {
    SystemInfo::logOnce(logger());
    const Path folder = repositoryFolder(request.repo, request.directory);
    constexpr int mostAttempts = 5; // others may be repairing the same files
    bool wasRepaired = false;
    for (int attempt = 1;; ++attempt) {
        const bool fetched = fetchMissing(request, names, nullptr);
        request.forceDownload = false;
        const std::string stamp = ModelCache::stamp(folder, names);
        try {
            load(fetched);
            ModelCache::noteUselessFiles(folder, std::nullopt);
            return;
        } catch (const std::exception& error) {
            if (!filesMayBeAtFault(error) || attempt == mostAttempts) throw;
            if (attempt == 1) logger().warning(fmt::format("First load failed: {}", error.what()));
            const Repair result = repair(request, names, stamp, error.what(), wasRepaired);
            if (result == Repair::impossible) throw;
            wasRepaired |= result == Repair::done;
        }
    }
}

/// Beside the folder, which may be removed as a whole.
Path lockFile(const Path& folder) {
    files::createFolder(folder.parent_path());
    return folder.parent_path() / ("." + folder.filename().string() + ".lock");
}

Names neededFiles(const Request& request, const std::vector<std::string>& modelNames) {
    Names names = ModelNames::getRequiredModelNames(request.repo, request.variant);
    names.insert(modelNames.begin(), modelNames.end());
    return names;
}

/// `fetched` says that a download has reported its half of the progress.
std::map<std::string, MLModel> openModels(const Request& request, const std::vector<std::string>& names,
                                          platform::MLComputeUnits computeUnits, bool fetched) {
    const auto report = [&](double fraction, const std::string& name) {
        if (request.progressHandler) request.progressHandler({fraction, downloadPhase::Compiling{name}});
    };
    if (!fetched && request.progressHandler) request.progressHandler({0.5, downloadPhase::Downloading{}});
    const Path folder = repositoryFolder(request.repo, request.directory);
    const auto configuration = MLModelConfigurationUtils::defaultConfiguration(computeUnits);
    std::map<std::string, MLModel> models;
    for (std::size_t i = 0; i < names.size(); ++i) {
        platform::checkCancellation();
        ModelCache::validateCompiledModelLayout(folder / names[i], names[i]);
        report(0.5 + 0.5 * double(i) / double(names.size()), names[i]);
        const double start = platform::clocks::steadySeconds();
        models.insert_or_assign(names[i], MLModel(folder / names[i], configuration));
        logger().info(fmt::format("Compiled model {} in {:.2f} ms :: {}", names[i],
                                  (platform::clocks::steadySeconds() - start) * 1000, SystemInfo::summary()));
    }
    report(1, "");
    return models;
}

} // namespace

Path repositoryFolder(Repo repo, const Path& directory) { return directory / repoInfo(repo).folderName; }

Lock::Lock(const Request& request)
    : folder_(repositoryFolder(request.repo, request.directory)),
      lock_(lockFile(folder_), [&, isFirst = true](std::optional<double> fraction) mutable {
          if (std::exchange(isFirst, false))
              logger().warning("Waiting for another download of " + repoInfo(request.repo).folderName);
          if (fraction && request.progressHandler)
              request.progressHandler({*fraction, downloadPhase::Downloading{}});
      }) {}

Path ensureFiles(const Request& request, const Names& names, const Lock* held) {
    fetchMissing(request, wantedFiles(request, names), held);
    return repositoryFolder(request.repo, request.directory);
}

bool hasFiles(Repo repo, const Path& folder, const Names& names) {
    return missingFiles(repo, folder, names).empty();
}

void download(const Request& request, const Names& additionalModelNames, const Lock* held) {
    RepositoryDownload::requireNetwork(request);
    transfer(request, held, [&](const Request& reporting, const Lock& lock) {
        RepositoryDownload::download(reporting, additionalModelNames, lock);
    });
}

bool offlineMode() { return HFClient::offlineMode(); }
void setOfflineMode(bool offline) { HFClient::setOfflineMode(offline); }

void logLoadFailureSizeDiagnosis(const Request& request, const Names& requiredFiles) {
    if (offlineMode()) return;
    const RepoInfo& repo = repoInfo(request.repo);
    std::vector<std::string> wanted;
    for (const std::string& name : requiredFiles)
        wanted.push_back((repo.subPath ? *repo.subPath + "/" : "") + name);
    const auto include = [&](const std::string& path, bool isFolder) {
        return std::any_of(wanted.begin(), wanted.end(), [&](const std::string& name) {
            return path == name || path.starts_with(name + "/") || (isFolder && name.starts_with(path + "/"));
        });
    };
    try {
        const auto listed =
            HFTreeLister::listTree(repo.remotePath, RepositoryDownload::expectedRevision(request.repo),
                                   repo.subPath.value_or(""), include);
        const auto truncated = ModelCache::undersizedFiles(
            listed, repositoryFolder(request.repo, request.directory), repo.subPath);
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

std::map<std::string, MLModel> loadModels(const Request& request, const std::vector<std::string>& modelNames,
                                          platform::MLComputeUnits computeUnits) {
    files::createFolder(request.directory);
    std::map<std::string, MLModel> models;
    loadAndRepair(request, neededFiles(request, modelNames),
                  [&](bool fetched) { models = openModels(request, modelNames, computeUnits, fetched); });
    return models;
}

std::map<std::string, MLModel> loadModelsOnce(const Request& request,
                                              const std::vector<std::string>& modelNames,
                                              platform::MLComputeUnits computeUnits) {
    SystemInfo::logOnce(logger());
    files::createFolder(request.directory);
    return openModels(request, modelNames, computeUnits,
                      fetchMissing(request, neededFiles(request, modelNames), nullptr));
}

void detail::loadWithRecovery(const Request& request, const Names& names,
                              const std::function<void(const Path&)>& load) {
    const Path folder = repositoryFolder(request.repo, request.directory);
    loadAndRepair(request, wantedFiles(request, names), [&](bool) { load(folder); });
}

std::string fetchFile(const std::string& url, const std::string& description, int maxAttempts,
                      double minBackoff) {
    return FileDownloader::fetchData(url, description, maxAttempts, minBackoff);
}

void clearCache(Repo repo, const Path& directory) {
    const Lock lock({.repo = repo, .directory = directory});
    if (!files::remove(lock.folder())) throw platform::FileError("remove", lock.folder(), ENOENT);
}

void clearAllCaches() {
    for (const Path& folder : {MLModelConfigurationUtils::defaultModelsDirectory(),
                               platform::folders::home() / ".cache" / "vantoraudio"}) {
        try {
            files::remove(folder);
        } catch (const platform::FileError& error) {
            logger().warning(error.what()); // the other one may still go
        }
    }
    logger().info("All model caches cleared");
}

} // namespace vantor::ModelHub

namespace vantor::MLModelConfigurationUtils {

platform::MLModelConfiguration defaultConfiguration(platform::MLComputeUnits computeUnits) {
    return {computeUnits, true};
}

platform::Path defaultModelsDirectory(std::optional<Repo> repo) {
    const platform::Path root = platform::folders::applicationSupport() / "VantorAudio" / "Models";
    return repo ? root / repoInfo(*repo).folderName : root;
}

} // namespace vantor::MLModelConfigurationUtils
