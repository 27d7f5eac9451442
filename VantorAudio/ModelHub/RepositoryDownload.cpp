#include "VantorAudio/ModelHub/RepositoryDownload.h"

#include "Platform/Net/Url.h"
#include "Platform/System/Digest.h"
#include "Platform/System/Files.h"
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
#include <cstdlib>
#include <limits>

namespace vantor {

namespace files = platform::files;
using ModelHub::Lock;
using ModelHub::Names;
using ModelHub::Request;
using platform::Path;
using RepositoryDownload::RemoteRelease;

namespace {

constexpr auto mainBranch = "main";
/// Contains a folder for each later release, which is a models root of its own.
constexpr auto releasesFolder = ".releases";

const AppLogger& logger() {
    static const AppLogger instance("DownloadUtils");
    return instance;
}

void report(const Request& request, double fraction, const DownloadPhase& phase) {
    if (request.progressHandler) request.progressHandler({fraction, phase});
}

/// Returns the models root that all releases of a repository share: "models", even if the request is for
/// "models/.releases/0001-COMMIT".
Path usualRoot(const Request& request) {
    const Path& given = request.directory;
    const Path parent = files::withoutSlash(given).parent_path();
    return parent.filename() == releasesFolder ? parent.parent_path() : given;
}

std::string lastComponent(const std::string& path) { return path.substr(path.rfind('/') + 1); }

/// A bundle is a model that consists of a folder with several files.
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

/// Returns the files directly in the repository's root that `isWanted` accepts.
std::vector<RemoteFile> listRoot(Repo repo, const std::string& revision,
                                 const std::function<bool(const std::string& path)>& isWanted) {
    return HFTreeLister::listTree(
        repoInfo(repo).remotePath, revision, "",
        [&](const std::string& path, bool isFolder) { return !isFolder && isWanted(path); });
}

/// Returns the beginning of the hub's paths that local paths don't have, such as "160ms".
std::optional<std::string> localSubPath(const Request& request) {
    return request.subdirectory ? std::nullopt : repoInfo(request.repo).subPath;
}

/// Returns the hub's files for these names, and the small files that accompany them.
std::vector<RemoteFile> listVariant(const Request& request, const Names& names, const std::string& version) {
    const RepoInfo& repo = repoInfo(request.repo);
    std::vector<std::string> patterns;
    for (const std::string& name : names)
        patterns.push_back((repo.subPath ? *repo.subPath + "/" : "") + name + "/");
    // Without a sub-path, this includes the text files in the repository's root, except for Kokoro's.
    auto list = HFTreeLister::listTree(
        repo.remotePath, version, repo.subPath.value_or(""),
        RepositoryDownload::repoIncludeRule(repo.subPath, patterns, request.repo != Repo::kokoro));
    if (!repo.subPath) return list;

    // Some settings and vocabularies are in the repository's root, not in the model's folder.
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

/// Returns the hub's files in the request's subdirectory. Without a subdirectory, returns the files for
/// `names`.
std::vector<RemoteFile> listFiles(const Request& request, const Names& names, const std::string& version) {
    if (!request.subdirectory) return listVariant(request, names, version);
    return HFTreeLister::listTree(
        repoInfo(request.repo).remotePath, version, *request.subdirectory,
        [&](const std::string& path, bool) { return !request.shouldSkip || !request.shouldSkip(path); });
}

/// Returns whether `name` is the file or a folder that contains it. The name "" stands for all files.
bool belongsTo(const RemoteFile& file, const std::string& name, const Request& request) {
    return name.empty() || (file.pathBelow(localSubPath(request)) + "/").starts_with(name + "/");
}

/// Returns whether the list has a file for each name.
bool containsAll(const std::vector<RemoteFile>& list, const Names& names, const Request& request) {
    return !list.empty() && std::ranges::all_of(names, [&](const std::string& name) {
        return std::ranges::any_of(list, [&](auto& file) { return belongsTo(file, name, request); });
    });
}

/// Returns the requested files of an older release, given its commit. Returns nothing if the hub no longer
/// has this commit, or if any of the files is missing from it.
std::optional<RemoteRelease> fetchReleaseAt(const std::string& commit, const Request& request,
                                            const Names& names) {
    RemoteRelease release{commit};
    try {
        release.files = listFiles(request, names, commit);
    } catch (const DownloadError& error) {
        // A missing commit is no failure. After a response other than 404, asks the hub whether it still has
        // the commit.
        if (error.statusCode != 404 && (RetryPolicy::isRetryable(error) ||
                                        HFTreeLister::fetchCommit(repoInfo(request.repo).remotePath, commit)))
            throw;
    }
    return containsAll(release.files, names, request) ? std::optional(release) : std::nullopt;
}

/// Returns the list, followed by the hub's versions of all other files that the local folder contains. To
/// decide which local files to keep, all of them must be compared with the hub's.
std::vector<RemoteFile> withKnownFiles(std::vector<RemoteFile> list, const ModelCache::Contents& known,
                                       const Request& request, const std::string& version) {
    const std::optional<std::string> subPath = localSubPath(request);
    // Returns whether the local folder contains this file, or any file in this folder.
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
        // Some local files are from the repository's root, not from the model's folder.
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

std::string addressOf(const RemoteFile& file, const Request& request, const std::string& version) {
    return ModelRegistry::resolveModel(repoInfo(request.repo).remotePath,
                                       platform::Url::encodedPath(file.path), version);
}

/// Returns whether another local release has the same file. If so, links it to `destination`, so that nothing
/// is downloaded.
bool linkFromOtherRelease(const RemoteFile& file, const Path& destination, const Request& request) {
    for (const Path& folder : RepositoryDownload::foldersOf(request)) {
        const Path other = ModelCache::localPath(file, folder, localSubPath(request));
        if (other == destination || !ModelCache::hasMatchingContent(file, other)) continue;
        files::linkOrCopy(other, destination);
        return true;
    }
    return false;
}

/// Stores a file at its destination. Gets it from another local release if that has the same file, otherwise
/// from the hub.
void fetch(const RemoteFile& file, const Path& destination, const Path& partialFile, const Request& request,
           const std::string& version, const BytesHandler& onProgress) {
    ModelCache::createDirectoryRobustly(destination.parent_path());
    if (files::isFolder(destination)) ModelCache::discard(destination);
    if (file.size == 0) return files::write(destination, "");
    if (!request.forceDownload && linkFromOtherRelease(file, destination, request)) return;
    files::createFolder(partialFile.parent_path());
    const std::string url = addressOf(file, request, version);
    files::replace(FileDownloader::download(HFClient::request(url, request.config.timeout), file.path,
                                            {.expectedSize = file.size,
                                             .contentID = file.contentID,
                                             .partialFile = partialFile,
                                             .onProgress = onProgress,
                                             .config = request.config}),
                   destination);
}

/// Downloads a variant's files one after the other.
void fetchSequentially(const Request& request, const RemoteRelease& published,
                       const std::vector<Path>& destinations, ModelCache::PendingModels& pending) {
    const auto& list = published.files;
    // The download is the first half of the progress. The second is for opening the models.
    const ProgressReporter reporter{request.progressHandler, 0.5};
    const std::int64_t total = totalBytes(list);
    const int count = int(list.size());
    std::int64_t completed = 0;
    for (int i = 0; i < count; ++i) {
        const RemoteFile& file = list[std::size_t(i)];
        const Path& destination = destinations[std::size_t(i)];
        const bool isMissing = request.forceDownload || !files::exists(destination);
        if (isMissing) {
            platform::checkCancellation();
            fetch(file, destination, pending.partialFile(destination), request, published.version,
                  reporter.liveBytesCallback(completed, total, i, count));
            pending.markComplete(destination);
        }
        completed += std::clamp<std::int64_t>(file.size, 0, total - completed);
        if (!isMissing || file.size == 0) continue;
        // Logs every tenth file, and the last one.
        if ((i + 1) % 10 == 0 || i + 1 == count)
            logger().info(fmt::format("Downloaded {}/{} files", i + 1, count));
        reporter.reportDownload(i + 1, count, completed, total);
    }
}

/// Downloads a subdirectory's files, several at a time.
void fetchConcurrently(const Request& request, const RemoteRelease& published,
                       const std::vector<Path>& destinations, ModelCache::PendingModels& pending) {
    const auto& list = published.files;
    const int count = int(list.size());
    report(request, count > 0 ? 0 : 1, downloadPhase::Downloading{0, count});
    ConcurrentProgress progress({request.progressHandler, 1}, totalBytes(list), count);
    std::atomic<std::size_t> next = 0;
    // Several tasks run this function at the same time. Each takes the next file until there are none left.
    const auto fetchRemaining = [&] {
        for (std::size_t i; (i = next++) < list.size();) {
            platform::checkCancellation();
            const RemoteFile& file = list[i];
            const bool isNew = request.forceDownload || !files::exists(destinations[i]);
            if (isNew) {
                fetch(file, destinations[i], pending.partialFile(destinations[i]), request, published.version,
                      file.size > 0 ? progress.liveBytesCallback(int(i)) : BytesHandler());
                pending.markComplete(destinations[i]);
            }
            const int completed = progress.fileCompleted(int(i), file.size);
            // Logs every fifth file, and the last one.
            if (isNew && (completed % 5 == 0 || completed == count))
                logger().info(
                    fmt::format("Downloaded {}/{} {} files", completed, count, *request.subdirectory));
        }
    };
    platform::TaskGroup<> transfers;
    for (int i = 0; i < std::min(count, std::max(1, request.config.maxConcurrentFiles)); ++i)
        transfers.add(fetchRemaining);
    transfers.results();
}

/// Downloads the files of a release that are missing from the folder. Reports the progress also to those who
/// wait for the lock.
void complete(Request request, const Names& names, const RemoteRelease& release, const Path& folder,
              const Lock& lock) {
    request.progressHandler = [&lock, handler = request.progressHandler](const DownloadProgress& progress) {
        lock.report(progress.fractionCompleted);
        if (handler) handler(progress);
    };
    logger().info(request.subdirectory
                      ? fmt::format("Found {} files in {}", release.files.size(), *request.subdirectory)
                      : fmt::format("Found {} files to download", release.files.size()));
    std::vector<Path> destinations;
    for (const RemoteFile& file : release.files)
        destinations.push_back(ModelCache::localPath(file, folder, localSubPath(request)));
    ModelCache::PendingModels pending(folder, destinations,
                                      request.subdirectory ? Names{*request.subdirectory} : names,
                                      !repoInfo(request.repo).hasOptionalModelData);
    (request.subdirectory ? fetchConcurrently : fetchSequentially)(request, release, destinations, pending);
    ModelCache::verifyModelsPresent(folder, names);
    ModelCache::removeReplacements(folder);
    const std::string& name = repoInfo(request.repo).folderName;
    logger().info(request.subdirectory ? fmt::format("Downloaded {} from {}", *request.subdirectory, name)
                                       : "Downloaded all required models for " + name);
}

/// Returns whether the folder's files belong to this release. If no commit is recorded for the folder,
/// compares its files with the hub's, and records the release if they are identical. `damaged` are the files
/// that differ. One is accepted, but several may mean that the folder has another release.
bool containsRelease(const RemoteRelease& release, const Path& folder, const Request& request,
                     const std::vector<RemoteFile>& damaged = {}) {
    if (!ModelCache::hasRevision(folder, mainBranch)) return false;
    const std::string id = release.id();
    if (ModelCache::release(folder) == id) return true;
    if (ModelCache::commit(folder) || damaged.size() > 1) return false;
    if (const auto contents = ModelCache::contents(folder); !contents.isEmpty()) {
        auto files = withKnownFiles(release.files, contents, request, release.version);
        if (!ModelCache::containsOnly(folder, files, localSubPath(request), damaged)) return false;
    }
    files::createFolder(folder);
    ModelCache::recordRelease(folder, id);
    return true;
}

/// Returns the newest folder if its files belong to this release. Otherwise, creates a folder for the
/// release.
Path folderFor(const RemoteRelease& release, const Request& request, const Names& names) {
    const Path newest = RepositoryDownload::foldersOf(request).front();
    if (containsRelease(release, newest, request)) return newest;
    for (const std::string& name : names)
        if (!containsAll(release.files, {name}, request)) throw DownloadError::modelNotFound(name);
    const Path releases = usualRoot(request) / releasesFolder;
    files::createFolder(releases);
    // Folders of releases begin with a number, such as "0007-". The new one gets the next number.
    int last = 0;
    for (const Path& other : files::list(releases))
        last = std::max(last, std::atoi(other.filename().c_str()));
    Path root;
    std::error_code failure;
    do { // another repository may have taken the number meanwhile
        root = releases / fmt::format("{:04}-{}", ++last, release.id());
    } while (!std::filesystem::create_directory(root, failure) && !failure);
    if (failure) throw platform::FileError("create", root, failure.value());
    const Path folder = root / repoInfo(request.repo).folderName;
    files::createFolder(folder);
    ModelCache::recordRelease(folder, release.id());
    return folder;
}

/// Returns `names` and the files of the request's variant.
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

Path RepositoryDownload::usualFolder(const Request& request) {
    return usualRoot(request) / repoInfo(request.repo).folderName;
}

std::vector<Path> RepositoryDownload::foldersOf(const Request& request) {
    const Path releases = usualRoot(request) / releasesFolder, name = repoInfo(request.repo).folderName;
    std::vector<Path> folders;
    if (files::isFolder(releases))
        for (const Path& release : files::list(releases))
            if (!release.filename().string().starts_with('.') && files::isFolder(release / name))
                folders.push_back(release / name);
    // The newest release has the highest number, so it was last.
    std::ranges::reverse(folders);
    const Path usual = usualFolder(request);
    const auto release = ModelCache::release(usual);
    // If no other folder has the same release, the usual folder comes last.
    folders.insert(release ? std::ranges::find(folders, release, ModelCache::release) : folders.end(), usual);
    return folders;
}

std::vector<std::string> RepositoryDownload::missingFiles(Repo repo, const Path& folder, const Names& names) {
    return ModelCache::incompleteFiles(folder, names, !repoInfo(repo).hasOptionalModelData);
}

bool RepositoryDownload::discard(const Request& request, const Path& folder) {
    const Path releases = usualRoot(request) / releasesFolder;
    // A later release is removed with its models root. For the usual folder, the relative path begins with
    // "..".
    const Path release = *folder.lexically_relative(releases).begin();
    const bool existed = files::exists(folder);
    ModelCache::discard(release == ".." ? folder : releases / release);
    ModelCache::removeReplacements(folder);
    return existed;
}

void RepositoryDownload::removeLeftovers(const Request& request) {
    const Path releases = usualRoot(request) / releasesFolder;
    if (!files::isFolder(releases)) return;
    for (const Path& release : files::list(releases))
        if (release.filename().string().starts_with('.')) files::remove(release);
}

void RepositoryDownload::download(const Request& request, const Names& extraNames, const Lock& lock) {
    requireNetwork(request);
    const Names names = allNames(request, extraNames);
    if (!request.subdirectory)
        logger().info("Downloading " + repoInfo(request.repo).folderName + " from HuggingFace...");
    report(request, 0, downloadPhase::Listing{});

    const std::string revision = expectedRevision(request.repo);
    // Revisions other than "main" have only the usual folder.
    if (revision != mainBranch) {
        const RemoteRelease release{revision, listFiles(request, names, revision)};
        if (const auto legacy = ModelCache::legacyCacheContents(lock.folder(), revision))
            ModelCache::adoptLegacyCache(lock.folder(), revision,
                                         withKnownFiles(release.files, *legacy, request, revision),
                                         localSubPath(request));
        ModelCache::prepareForDownload(lock.folder(), revision);
        return complete(request, names, release, lock.folder(), lock);
    }
    if (!request.forceDownload) {
        // Begins with the folder that lacks the fewest files.
        std::vector<Path> folders = foldersOf(request);
        std::ranges::stable_sort(
            folders, {}, [&](auto& folder) { return missingFiles(request.repo, folder, names).size(); });
        for (const Path& folder : folders) {
            try {
                const auto commit = ModelCache::commit(folder);
                const auto release = commit ? fetchReleaseAt(*commit, request, names) : std::nullopt;
                if (!release) continue;
                complete(request, names, *release, folder, lock);
                if (ModelHub::findFiles(request, extraNames)) return;
            } catch (const DownloadError& error) {
                if (RetryPolicy::isRetryable(error)) throw;
                logger().warning(fmt::format("{} can't be completed. {}", folder.string(), error.what()));
            }
        }
    }
    update(request, names, fetchNewestRelease(request, names), lock);
}

RemoteRelease RepositoryDownload::fetchNewestRelease(const Request& request, const Names& names) {
    std::string version = expectedRevision(request.repo);
    if (version == mainBranch)
        version = HFTreeLister::fetchCommit(repoInfo(request.repo).remotePath, version).value_or(version);
    RemoteRelease newest{version, listFiles(request, allNames(request, names), version)};
    // Without a commit, changes can only be noticed by the files' digests or ETags.
    if (!HFTreeLister::isHex(version, 40))
        for (const RemoteFile& file : newest.files)
            if (!file.contentID && file.size != 0)
                newest.tags += HFTreeLister::fetchEtag(addressOf(file, request, version)) + "\n";
    return newest;
}

std::string RemoteRelease::id() const { return HFTreeLister::isHex(version, 40) ? version : fingerprint(); }

std::string RemoteRelease::fingerprint() const {
    platform::Digest digest(platform::Digest::Kind::sha256);
    for (const RemoteFile& file : files)
        digest.update(
            fmt::format("{}\n{} {}\n", file.path, file.size, file.contentID ? file.contentID->digest : ""));
    digest.update(tags);
    return digest.finishHex();
}

Path RepositoryDownload::update(const Request& request, const Names& names, const RemoteRelease& newest,
                                const Lock& lock) {
    const Names all = allNames(request, names);
    const Path folder = folderFor(newest, request, all);
    complete(request, all, newest, folder, lock);
    return folder;
}

bool RepositoryDownload::repair(const Request& request, const Names& names, const Path& folder,
                                const RemoteRelease& newest, const Lock& lock) {
    const Names all = allNames(request, names);
    // Returns the requested files of a release that are missing from the folder or differ there.
    const auto differing = [&](const RemoteRelease& release) {
        const auto isWanted = [&](const RemoteFile& file) {
            return std::ranges::any_of(names, [&](auto& name) { return belongsTo(file, name, request); });
        };
        RemoteRelease result{release.version};
        for (const RemoteFile& file : release.files)
            if (isWanted(file) && !ModelCache::hasMatchingContent(
                                      file, ModelCache::localPath(file, folder, localSubPath(request))))
                result.files.push_back(file);
        return result;
    };
    const auto replace = [&](const RemoteRelease& damaged) {
        logger().info("Fetching what is damaged anew…");
        Request forcedRequest = request;
        forcedRequest.forceDownload = true;
        complete(forcedRequest, names, damaged, folder, lock);
        return true;
    };
    // If the folder should have the newest release, files that differ from it are damaged. Otherwise, they
    // are compared with the folder's own release.
    const RemoteRelease others = differing(newest);
    if (expectedRevision(request.repo) != mainBranch ||
        (folder == foldersOf(request).front() && containsRelease(newest, folder, request, others.files)))
        return !others.files.empty() && replace(others);
    if (const auto commit = ModelCache::commit(folder))
        if (const auto own = fetchReleaseAt(*commit, request, all))
            if (const RemoteRelease damaged = differing(*own); !damaged.files.empty())
                return replace(damaged);
    // No file is damaged. The newest release can only help if it has other files.
    if (others.files.empty() || !containsAll(newest.files, all, request)) return false;
    logger().info("Trying the newest release…");
    update(request, all, newest, lock);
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
    // Returns whether a folder contains requested files.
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
    // With a sub-path, only files inside it are needed: the requested ones, and small files next to the
    // models.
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
