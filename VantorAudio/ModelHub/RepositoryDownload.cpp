#include "VantorAudio/ModelHub/RepositoryDownload.h"

#include "Platform/Net/Url.h"
#include "Platform/System/Digest.h"
#include "Platform/Tasks/Task.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/ModelHub/DownloadError.h"
#include "VantorAudio/ModelHub/FileDownloader.h"
#include "VantorAudio/ModelHub/HFClient.h"
#include "VantorAudio/ModelHub/ModelCache.h"
#include "VantorAudio/ModelHub/ModelNames.h"
#include "VantorAudio/ModelHub/ModelRegistry.h"
#include "VantorAudio/ModelHub/RetryPolicy.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <limits>

namespace vantor {

namespace files = platform::files;
using ModelHub::Lock;
using ModelHub::Names;
using ModelHub::Request;
using platform::Path;
using RepositoryDownload::Published;

namespace {

constexpr auto mainBranch = "main";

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

/// What is cut off the hub's paths in the local folder.
std::optional<std::string> localSubPath(const Request& request) {
    return request.subdirectory ? std::nullopt : repoInfo(request.repo).subPath;
}

std::vector<RemoteFile> listVariant(const Request& request, const Names& names, const std::string& version) {
    const RepoInfo& repo = repoInfo(request.repo);
    std::vector<std::string> patterns;
    for (const std::string& name : names)
        patterns.push_back((repo.subPath ? *repo.subPath + "/" : "") + name + "/");
    auto list = HFTreeLister::listTree(
        repo.remotePath, version, repo.subPath.value_or(""),
        RepositoryDownload::repoIncludeRule(repo.subPath, patterns, request.repo != Repo::kokoro));
    if (!repo.subPath) return list;

    // Some settings and vocabularies lie beside the model's folder, not in it.
    Names missing;
    for (const std::string& name : names)
        if (!isBundle(name)) missing.insert(lastComponent(name));
    for (const RemoteFile& file : list)
        if (!isInBundle(file.path)) missing.erase(lastComponent(file.path));
    if (!missing.empty())
        for (RemoteFile& file :
             listRoot(request.repo, version, [&](auto& path) { return missing.contains(path); }))
            list.push_back(std::move(file));
    return list;
}

std::vector<RemoteFile> listFiles(const Request& request, const Names& names, const std::string& version) {
    if (!request.subdirectory) return listVariant(request, names, version);
    return HFTreeLister::listTree(
        repoInfo(request.repo).remotePath, version, *request.subdirectory,
        [&](const std::string& path, bool) { return !request.shouldSkip || !request.shouldSkip(path); });
}

/// Whether the list has something of each name.
bool holdsAll(const std::vector<RemoteFile>& list, const Names& names, const Request& request) {
    const std::optional<std::string> subPath = localSubPath(request);
    return !list.empty() && std::all_of(names.begin(), names.end(), [&](const std::string& name) {
        return name.empty() || std::any_of(list.begin(), list.end(), [&](const RemoteFile& file) {
                   return (file.pathBelow(subPath) + "/").starts_with(name + "/");
               });
    });
}

std::string currentVersion(Repo repo) {
    const std::string revision = RepositoryDownload::expectedRevision(repo);
    if (revision != mainBranch) return revision;
    return HFTreeLister::commitOf(repoInfo(repo).remotePath, revision).value_or(revision);
}

/// The list, and behind it every published file that the folder may hold: all of them must be known to tell
/// what is worth keeping.
std::vector<RemoteFile> withAllKnown(std::vector<RemoteFile> list, const ModelCache::Contents& known,
                                     const Request& request, const std::string& version) {
    const std::optional<std::string> subPath = localSubPath(request);
    const auto belongs = [&](const std::string& path, bool isFolder) {
        const std::string name = RemoteFile{path}.pathBelow(subPath);
        if (known.files.contains(name)) return true;
        const auto leadsTo = [&](const std::string& other) {
            return isFolder && other.starts_with(name + "/");
        };
        return std::any_of(known.bundles.begin(), known.bundles.end(),
                           [&](const std::string& bundle) {
                               return name == bundle || name.starts_with(bundle + "/") || leadsTo(bundle);
                           }) ||
               std::any_of(known.files.begin(), known.files.end(), leadsTo);
    };
    auto published =
        HFTreeLister::listTree(repoInfo(request.repo).remotePath, version, subPath.value_or(""), belongs);

    if (subPath) {
        Names missing;
        for (const std::string& name : known.files)
            if (name.find('/') == name.npos) missing.insert(name);
        for (const auto* listed : {&list, &published})
            for (const RemoteFile& file : *listed) missing.erase(file.pathBelow(subPath));
        if (!missing.empty())
            for (RemoteFile& file :
                 listRoot(request.repo, version, [&](auto& path) { return missing.contains(path); }))
                published.push_back(std::move(file));
    }
    for (RemoteFile& file : published)
        if (std::none_of(list.begin(), list.end(), [&](auto& other) { return other.path == file.path; }))
            list.push_back(std::move(file));
    return list;
}

bool keepPublished(const Path& folder, const Request& request, const Published& published) {
    const auto contents = ModelCache::contents(folder);
    return !contents.isEmpty() &&
           ModelCache::keepPublished(folder,
                                     withAllKnown(published.files, contents, request, published.version),
                                     localSubPath(request), false);
}

void fetch(const RemoteFile& file, const Path& place, const Request& request, const std::string& version,
           const BytesHandler& onProgress) {
    ModelCache::createDirectoryRobustly(place.parent_path());
    if (file.size == 0) {
        platform::File(place, platform::File::Mode::create).close();
        return;
    }
    const std::string url = ModelRegistry::resolveModel(repoInfo(request.repo).remotePath,
                                                        platform::Url::encodedPath(file.path), version);
    const Path partial = FileDownloader::download(HFClient::request(url, request.config.timeout), file.path,
                                                  {.expectedSize = file.size,
                                                   .contentID = file.contentID,
                                                   .partialFile = Path(place) += ".partial",
                                                   .onProgress = onProgress,
                                                   .config = request.config});
    files::replace(partial, place);
}

/// A variant's files, one after the other.
void fetchInTurn(const Request& request, const Published& published, const std::vector<Path>& places,
                 ModelCache::PendingModels& pending) {
    const auto& list = published.files;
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
            fetch(file, place, request, published.version,
                  reporter.liveBytesCallback(completed, total, i, count));
            pending.arrived(place);
        }
        completed += std::clamp<std::int64_t>(file.size, 0, total - completed);
        if (!isMissing || file.size == 0) continue;
        if ((i + 1) % 10 == 0 || i + 1 == count)
            logger().info(fmt::format("Downloaded {}/{} files", i + 1, count));
        reporter.reportDownload(i + 1, count, completed, total);
    }
}

/// A subdirectory's files, several at a time.
void fetchTogether(const Request& request, const Published& published, const std::vector<Path>& places,
                   ModelCache::PendingModels& pending) {
    const auto& list = published.files;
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
                fetch(file, places[i], request, published.version,
                      file.size > 0 ? progress.liveBytesCallback(int(i)) : BytesHandler());
                pending.arrived(places[i]);
            }
            const int completed = progress.fileCompleted(int(i), file.size);
            if (isNew && (completed % 5 == 0 || completed == count))
                logger().info(
                    fmt::format("Downloaded {}/{} {} files", completed, count, *request.subdirectory));
        }
    };
    platform::TaskGroup<> transfers;
    for (int i = 0; i < std::min(count, std::max(1, request.config.maxConcurrentFiles)); ++i)
        transfers.add(fetchTheNext);
    transfers.results();
}

/// Fetches what the prepared folder lacks, and tells those who wait for the lock how far it is.
void complete(Request request, const Names& names, const Published& published, const Lock& lock) {
    request.progressHandler = [&lock, handler = request.progressHandler](const DownloadProgress& progress) {
        lock.report(progress.fractionCompleted);
        if (handler) handler(progress);
    };
    logger().info(request.subdirectory
                      ? fmt::format("Found {} files in {}", published.files.size(), *request.subdirectory)
                      : fmt::format("Found {} files to download", published.files.size()));
    std::vector<Path> places;
    for (const RemoteFile& file : published.files)
        places.push_back(ModelCache::placeOf(file, lock.folder(), localSubPath(request)));
    ModelCache::PendingModels pending(lock.folder(), places,
                                      request.subdirectory ? Names{*request.subdirectory} : names);
    (request.subdirectory ? fetchTogether : fetchInTurn)(request, published, places, pending);
    ModelCache::verifyModelsPresent(lock.folder(), names);
}

Names allNames(const Request& request, const Names& names) {
    Names all = names;
    if (!request.subdirectory) all.merge(ModelNames::getRequiredModelNames(request.repo, request.variant));
    return all;
}

} // namespace

std::string RepositoryDownload::expectedRevision(Repo repo) {
    return ModelRegistry::mapRevision(repoInfo(repo).remotePath, repoInfo(repo).revision);
}

void RepositoryDownload::requireNetwork(const Request& request) {
    if (!HFClient::offlineMode()) return;
    const std::string subdirectory = request.subdirectory ? "/" + *request.subdirectory : "";
    throw DownloadError::networkDisabled("download(" + repoInfo(request.repo).folderName + subdirectory +
                                         ")");
}

void RepositoryDownload::download(const Request& request, const Names& extraNames, const Lock& lock) {
    requireNetwork(request);
    const std::string& name = repoInfo(request.repo).folderName;
    const Path& folder = lock.folder();
    const Names names = allNames(request, extraNames);
    if (!request.subdirectory) logger().info("Downloading " + name + " from HuggingFace...");
    report(request, 0, downloadPhase::Listing{});

    const std::string revision = expectedRevision(request.repo);
    const auto noted = revision == mainBranch ? ModelCache::commit(folder) : std::nullopt;
    Published source{revision};
    bool isOfAnother = false;
    if (noted && !request.forceDownload) {
        source.version = *noted;
        try {
            source.files = listFiles(request, names, *noted);
        } catch (const DownloadError& error) {
            if (error.statusCode != 404 &&
                (RetryPolicy::isRetryable(error) ||
                 HFTreeLister::commitOf(repoInfo(request.repo).remotePath, *noted)))
                throw;
        }
        if (!holdsAll(source.files, names, request)) {
            // The hub has lost that commit, or what is wanted came with a later one.
            source = {currentVersion(request.repo)};
            isOfAnother = source.version != *noted;
        }
    } else if (request.forceDownload || ModelCache::contents(folder).isEmpty()) {
        source.version = currentVersion(request.repo);
        isOfAnother = noted && source.version != *noted;
    }
    if (source.files.empty()) source.files = listFiles(request, names, source.version);
    for (const RemoteFile& file : source.files) // refuses a bad name before anything changes
        ModelCache::placeOf(file, folder, localSubPath(request));

    if (request.forceDownload) ModelCache::discard(folder / request.subdirectory.value_or(""));
    if (isOfAnother) keepPublished(folder, request, source);
    if (const auto legacy = ModelCache::legacyCacheContents(folder, revision))
        ModelCache::adoptLegacyCache(folder, revision,
                                     withAllKnown(source.files, *legacy, request, source.version),
                                     localSubPath(request));
    ModelCache::prepareForDownload(folder, revision);
    if (revision == mainBranch && source.version != revision) ModelCache::noteCommit(folder, source.version);

    complete(request, names, source, lock);
    logger().info(request.subdirectory ? fmt::format("Downloaded {} from {}", *request.subdirectory, name)
                                       : "Downloaded all required models for " + name);
}

Published RepositoryDownload::published(const Request& request, const Names& names) {
    const std::string version = currentVersion(request.repo);
    return {version, listFiles(request, allNames(request, names), version)};
}

std::string Published::stamp() const {
    platform::Digest digest(platform::Digest::Kind::sha256);
    for (const RemoteFile& file : files)
        digest.update(
            fmt::format("{}\n{} {}\n", file.path, file.size, file.contentID ? file.contentID->digest : ""));
    return digest.finishHex();
}

bool RepositoryDownload::renew(const Request& request, const Names& names, const Published& published,
                               const Lock& lock) {
    const bool hasRemoved = keepPublished(lock.folder(), request, published);
    const auto isMissing = [&](const RemoteFile& file) {
        return !files::exists(ModelCache::placeOf(file, lock.folder(), localSubPath(request)));
    };
    if (!hasRemoved && std::none_of(published.files.begin(), published.files.end(), isMissing)) return false;
    logger().info("Deleting cache and re-downloading…");
    const std::string revision = expectedRevision(request.repo);
    ModelCache::prepareForDownload(lock.folder(), revision);
    if (revision == mainBranch && published.version != revision)
        ModelCache::noteCommit(lock.folder(), published.version);
    complete(request, allNames(request, names), published, lock);
    return true;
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

} // namespace vantor
