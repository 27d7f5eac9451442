#include "VantorAudio/ModelHub/RepositoryDownload.h"

#include "Platform/Net/Url.h"
#include "Platform/Tasks/Task.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/ModelHub/DownloadError.h"
#include "VantorAudio/ModelHub/FileDownloader.h"
#include "VantorAudio/ModelHub/HFClient.h"
#include "VantorAudio/ModelHub/ModelCache.h"
#include "VantorAudio/ModelHub/ModelNames.h"
#include "VantorAudio/ModelHub/ModelRegistry.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <limits>

namespace vantor {

namespace files = platform::files;
using ModelHub::Request;
using platform::Path;

namespace {

const AppLogger& logger() {
    static const AppLogger instance("DownloadUtils");
    return instance;
}

void report(const Request& request, double fraction, const DownloadPhase& phase) {
    if (request.progressHandler) request.progressHandler({fraction, phase});
}

std::string lastComponent(const std::string& path) { return path.substr(path.rfind('/') + 1); }

bool isBundle(const std::string& path) { return path.ends_with(".mlmodelc") || path.ends_with(".mlpackage"); }

bool isInBundle(const std::string& path) {
    return isBundle(path) || path.find(".mlmodelc/") != path.npos || path.find(".mlpackage/") != path.npos;
}

std::int64_t totalBytes(const std::vector<RemoteFile>& list) {
    std::int64_t total = 0;
    for (const RemoteFile& file : list)
        total += std::clamp<std::int64_t>(file.size, 0, std::numeric_limits<std::int64_t>::max() - total);
    return total;
}

/// The files directly in the repository's root that the test admits.
std::vector<RemoteFile> listRoot(Repo repo, const std::string& revision,
                                 const std::function<bool(const std::string& path)>& isWanted) {
    return HFTreeLister::listTree(
        repoInfo(repo).remotePath, revision, "",
        [&](const std::string& path, bool isFolder) { return !isFolder && isWanted(path); });
}

/// The list, and behind it every published file that a cache from before the revision marks may hold: all of
/// them must be known to tell what is worth keeping.
std::vector<RemoteFile> filesForLegacyAdoption(std::vector<RemoteFile> list, const Path& folder, Repo repo,
                                               const std::string& revision,
                                               const std::optional<std::string>& subPath,
                                               bool includeRepoRootFiles) {
    const auto legacy = ModelCache::legacyCacheContents(folder, revision);
    if (!legacy) return list;

    const auto belongs = [&](const std::string& path, bool isFolder) {
        const std::string name = RemoteFile{path}.pathBelow(subPath);
        if (legacy->files.contains(name)) return true;
        const auto leadsTo = [&](const std::string& known) {
            return isFolder && known.starts_with(name + "/");
        };
        return std::any_of(legacy->bundles.begin(), legacy->bundles.end(),
                           [&](const std::string& bundle) {
                               return name == bundle || name.starts_with(bundle + "/") || leadsTo(bundle);
                           }) ||
               std::any_of(legacy->files.begin(), legacy->files.end(), leadsTo);
    };
    auto published =
        HFTreeLister::listTree(repoInfo(repo).remotePath, revision, subPath.value_or(""), belongs);

    if (includeRepoRootFiles && subPath) {
        std::set<std::string> missing;
        for (const std::string& name : legacy->files)
            if (name.find('/') == name.npos) missing.insert(name);
        for (const auto* known : {&list, &published})
            for (const RemoteFile& file : *known) missing.erase(file.pathBelow(subPath));
        if (!missing.empty())
            for (RemoteFile& file :
                 listRoot(repo, revision, [&](auto& path) { return missing.contains(path); }))
                published.push_back(std::move(file));
    }
    for (RemoteFile& file : published)
        if (std::none_of(list.begin(), list.end(), [&](auto& known) { return known.path == file.path; }))
            list.push_back(std::move(file));
    return list;
}

/// Keeps what is good in the folder, and leaves it ready to receive the rest.
void prepareFolder(const std::vector<RemoteFile>& list, const Path& folder, const Request& request,
                   const std::string& revision, const std::optional<std::string>& subPath,
                   bool includeRepoRootFiles) {
    if (request.forceDownload) files::remove(folder / request.subdirectory.value_or(""));
    ModelCache::adoptLegacyCache(
        folder, revision,
        filesForLegacyAdoption(list, folder, request.repo, revision, subPath, includeRepoRootFiles), subPath);
    ModelCache::prepareForDownload(folder, revision);
}

std::vector<Path> placesOf(const std::vector<RemoteFile>& list, const Path& folder,
                           const std::optional<std::string>& subPath) {
    std::vector<Path> places;
    for (const RemoteFile& file : list) places.push_back(ModelCache::placeOf(file, folder, subPath));
    return places;
}

void fetch(const RemoteFile& file, const Path& place, const Request& request, const std::string& revision,
           const BytesHandler& onProgress) {
    ModelCache::createDirectoryRobustly(place.parent_path());
    if (file.size == 0) {
        platform::File(place, platform::File::Mode::create).close();
        return;
    }
    const std::string url = ModelRegistry::resolveModel(repoInfo(request.repo).remotePath,
                                                        platform::Url::encodedPath(file.path), revision);
    const Path partial = FileDownloader::download(HFClient::request(url, request.config.timeout), file.path,
                                                  {.expectedSize = file.size,
                                                   .partialFile = Path(place) += ".partial",
                                                   .onProgress = onProgress,
                                                   .config = request.config});
    files::replace(partial, place);
}

void downloadVariant(const Request& request, const ModelHub::Names& additionalModelNames) {
    const RepoInfo& repo = repoInfo(request.repo);
    logger().info("Downloading " + repo.folderName + " from HuggingFace...");
    const Path folder = ModelHub::repositoryFolder(request.repo, request.directory);
    const std::string revision = RepositoryDownload::expectedRevision(request.repo);
    std::set<std::string> required = ModelNames::getRequiredModelNames(request.repo, request.variant);
    required.insert(additionalModelNames.begin(), additionalModelNames.end());
    std::vector<std::string> patterns;
    for (const std::string& name : required)
        patterns.push_back((repo.subPath ? *repo.subPath + "/" : "") + name + "/");

    report(request, 0, downloadPhase::Listing{});
    auto list = HFTreeLister::listTree(
        repo.remotePath, revision, repo.subPath.value_or(""),
        RepositoryDownload::repoIncludeRule(repo.subPath, patterns, request.repo != Repo::kokoro));
    if (repo.subPath) {
        // Some settings and vocabularies lie beside the model's folder, not in it.
        std::set<std::string> missing;
        for (const std::string& name : required)
            if (!isBundle(name)) missing.insert(lastComponent(name));
        for (const RemoteFile& file : list) missing.erase(lastComponent(file.path));
        if (!missing.empty())
            for (RemoteFile& file :
                 listRoot(request.repo, revision, [&](auto& path) { return missing.contains(path); }))
                list.push_back(std::move(file));
    }
    prepareFolder(list, folder, request, revision, repo.subPath, true);
    logger().info(fmt::format("Found {} files to download", list.size()));

    const auto places = placesOf(list, folder, repo.subPath);
    ModelCache::PendingModels pending(folder, places, required);
    const ProgressReporter reporter{request.progressHandler, 0.5};
    const std::int64_t total = totalBytes(list);
    const int count = int(list.size());
    std::int64_t completed = 0;
    for (int i = 0; i < count; ++i) {
        const RemoteFile& file = list[std::size_t(i)];
        const Path& place = places[std::size_t(i)];
        const bool isMissing = !files::exists(place);
        if (isMissing) {
            platform::checkCancellation();
            fetch(file, place, request, revision, reporter.liveBytesCallback(completed, total, i, count));
            pending.arrived(place);
        }
        completed += std::clamp<std::int64_t>(file.size, 0, total - completed);
        if (!isMissing || file.size == 0) continue;
        if ((i + 1) % 10 == 0 || i + 1 == count)
            logger().info(fmt::format("Downloaded {}/{} files", i + 1, count));
        reporter.reportDownload(i + 1, count, completed, total);
    }
    ModelCache::verifyModelsPresent(folder, required);
    logger().info("Downloaded all required models for " + repo.folderName);
}

void downloadSubdirectory(const Request& request) {
    const RepoInfo& repo = repoInfo(request.repo);
    const std::string& subdirectory = *request.subdirectory;
    const std::string revision = RepositoryDownload::expectedRevision(request.repo);
    const Path folder = ModelHub::repositoryFolder(request.repo, request.directory);

    report(request, 0, downloadPhase::Listing{});
    const auto list =
        HFTreeLister::listTree(repo.remotePath, revision, subdirectory, [&](const std::string& path, bool) {
            return !request.shouldSkip || !request.shouldSkip(path);
        });
    prepareFolder(list, folder, request, revision, std::nullopt, false);
    logger().info(fmt::format("Found {} files in {}", list.size(), subdirectory));

    const auto places = placesOf(list, folder, std::nullopt);
    ModelCache::PendingModels pending(folder, places, {subdirectory});
    const int count = int(list.size());
    report(request, count > 0 ? 0 : 1, downloadPhase::Downloading{0, count});
    ConcurrentProgress progress({request.progressHandler, 1}, totalBytes(list), count);
    std::atomic<std::size_t> next = 0;
    const auto fetchTheNext = [&] {
        for (std::size_t i; (i = next++) < list.size();) {
            platform::checkCancellation();
            const RemoteFile& file = list[i];
            const bool isNew = !files::exists(places[i]);
            if (isNew) {
                fetch(file, places[i], request, revision,
                      file.size > 0 ? progress.liveBytesCallback(int(i)) : BytesHandler());
                pending.arrived(places[i]);
            }
            const int completed = progress.fileCompleted(int(i), file.size);
            if (isNew && (completed % 5 == 0 || completed == count))
                logger().info(fmt::format("Downloaded {}/{} {} files", completed, count, subdirectory));
        }
    };
    platform::TaskGroup<> transfers;
    for (int i = 0; i < std::min(count, std::max(1, request.config.maxConcurrentFiles)); ++i)
        transfers.add(fetchTheNext);
    transfers.results();
    logger().info(fmt::format("Downloaded {} from {}", subdirectory, repo.folderName));
}

} // namespace

std::string RepositoryDownload::expectedRevision(Repo repo) {
    return ModelRegistry::mapRevision(repoInfo(repo).remotePath, repoInfo(repo).revision);
}

platform::FileLock RepositoryDownload::lock(const Path& folder) {
    // Beside the folder, which may be removed as a whole.
    const Path named = folder.has_filename() ? folder : folder.parent_path();
    files::createFolder(named.parent_path());
    return platform::FileLock(named.parent_path() / ("." + named.filename().string() + ".lock"),
                              platform::checkCancellation);
}

HFTreeLister::IncludeRule RepositoryDownload::repoIncludeRule(const std::optional<std::string>& subPath,
                                                              const std::vector<std::string>& patterns,
                                                              bool sweepsRootMetadata) {
    const auto any = [patterns](const auto& matches) {
        return std::any_of(patterns.begin(), patterns.end(), matches);
    };
    const auto isBelowPattern = [any](const std::string& path) {
        return any([&](const std::string& pattern) { return path.starts_with(pattern); });
    };
    const auto leadsToPattern = [any](const std::string& path) {
        return any([&](const std::string& pattern) { return pattern.starts_with(path + "/"); });
    };

    if (!subPath)
        return [=](const std::string& path, bool isFolder) {
            if (patterns.empty() || isBelowPattern(path)) return true;
            if (isFolder) return leadsToPattern(path);
            return any([&](const std::string& pattern) { return pattern == path + "/"; }) ||
                   (sweepsRootMetadata && (path.ends_with(".json") || path.ends_with(".txt")));
        };
    return [=, prefix = *subPath + "/"](const std::string& path, bool isFolder) {
        const bool isInside = path.starts_with(prefix);
        if (isFolder) {
            if (isInBundle(path) && !patterns.empty())
                return isBelowPattern(path + "/") || leadsToPattern(path);
            return isInside || path + "/" == prefix || isBelowPattern(path) || leadsToPattern(path);
        }
        if (!isInside) return false;
        if (patterns.empty() || isBelowPattern(path)) return true;
        return !isInBundle(path) &&
               (path.ends_with(".json") || path.ends_with(".model") || path.ends_with(".bin"));
    };
}

void RepositoryDownload::requireNetwork(const Request& request) {
    if (!HFClient::offlineMode()) return;
    const std::string subdirectory = request.subdirectory ? "/" + *request.subdirectory : "";
    throw DownloadError::networkDisabled("download(" + repoInfo(request.repo).folderName + subdirectory +
                                         ")");
}

void RepositoryDownload::download(const Request& request, const ModelHub::Names& additionalModelNames) {
    requireNetwork(request);
    request.subdirectory ? downloadSubdirectory(request) : downloadVariant(request, additionalModelNames);
}

} // namespace vantor
