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
#include <span>

namespace vantor {

namespace files = platform::files;
using ModelHub::Lock;
using ModelHub::Names;
using ModelHub::Request;
using platform::Path;
using RepositoryDownload::RemoteRelease;

namespace {

constexpr auto mainBranch = "main";
/// A folder in the models root, for all releases but the first. Each has its own models root there, such as
/// "0001-COMMIT".
constexpr auto releasesFolder = ".releases";

const AppLogger& logger() {
    static const AppLogger instance("DownloadUtils");
    return instance;
}

void report(const Request& request, double fraction, const DownloadPhase& phase) {
    if (request.progressHandler) request.progressHandler({fraction, phase});
}

/// Returns the request's models root or, if that belongs to a later release, the one above it: "models" for
/// "models/.releases/0001-COMMIT".
Path standardRoot(const Request& request) {
    const Path& given = request.directory;
    const Path parent = files::withoutSlash(given).parent_path();
    return parent.filename() == releasesFolder ? parent.parent_path() : given;
}

bool isCommit(const std::string& revision) { return HFTreeLister::isHex(revision, 40); }

std::string lastComponent(const std::string& path) { return path.substr(path.rfind('/') + 1); }

/// A bundle is a model that consists of a folder with several files.
bool isBundle(const std::string& path) { return path.ends_with(".mlmodelc") || path.ends_with(".mlpackage"); }

bool isInBundle(const std::string& path) {
    return isBundle(path) || path.find(".mlmodelc/") != path.npos || path.find(".mlpackage/") != path.npos;
}

/// Returns the size of all files. Unknown sizes, which are negative, count as 0.
std::int64_t totalBytes(std::span<const RemoteFile> list) {
    std::int64_t total = 0;
    for (const RemoteFile& file : list) // the sum can't overflow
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

/// Returns the folder of the hub's repository that corresponds to the local folder, such as "160ms", or
/// nothing if that is the repository's root.
std::optional<std::string> remoteFolder(const Request& request) {
    // The files of a requested subdirectory have the same paths here as on the hub.
    return request.subdirectory ? std::nullopt : repoInfo(request.repo).subPath;
}

/// Returns the hub's files for these names, and the small files that accompany them.
std::vector<RemoteFile> listVariant(const Request& request, const Names& names, const std::string& revision) {
    const RepoInfo& repo = repoInfo(request.repo);
    std::vector<std::string> patterns;
    for (const std::string& name : names)
        patterns.push_back((repo.subPath ? *repo.subPath + "/" : "") + name + "/");
    // Kokoro needs no other text files than those in `names`.
    const bool includesTextFiles = request.repo != Repo::kokoro;
    auto list = HFTreeLister::listTree(
        repo.remotePath, revision, repo.subPath.value_or(""),
        RepositoryDownload::repoIncludeRule(repo.subPath, patterns, includesTextFiles));
    if (!repo.subPath) return list;

    // Some settings and vocabularies are in the repository's root, not in the model's folder.
    Names unlisted;
    for (const std::string& name : names)
        if (!isBundle(name)) unlisted.insert(lastComponent(name));
    for (const RemoteFile& file : list)
        if (!isInBundle(file.path)) unlisted.erase(lastComponent(file.path));
    if (!unlisted.empty())
        for (RemoteFile& file :
             listRoot(request.repo, revision, [&](auto& path) { return unlisted.contains(path); }))
            list.push_back(std::move(file));
    return list;
}

/// Returns the hub's files in the request's subdirectory or, if it has none, the files for `names`.
std::vector<RemoteFile> listFiles(const Request& request, const Names& names, const std::string& revision) {
    if (!request.subdirectory) return listVariant(request, names, revision);
    return HFTreeLister::listTree(
        repoInfo(request.repo).remotePath, revision, *request.subdirectory,
        [&](const std::string& path, bool) { return !request.shouldSkip || !request.shouldSkip(path); });
}

/// Returns whether `name` is the file or a folder that contains it. The name "" stands for all files.
bool belongsTo(const RemoteFile& file, const std::string& name, const Request& request) {
    return name.empty() || (file.pathBelow(remoteFolder(request)) + "/").starts_with(name + "/");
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
        if (RetryPolicy::isRetryable(error)) throw;
        // Some hubs don't answer with 404 if a commit is missing, so this also asks for the commit itself.
        const bool isMissing =
            error.statusCode == 404 || !HFTreeLister::fetchCommit(repoInfo(request.repo).remotePath, commit);
        if (!isMissing) throw;
        return std::nullopt;
    }
    return containsAll(release.files, names, request) ? std::optional(release) : std::nullopt;
}

/// Completes a list of requested files: adds the hub's versions of all other files that the local folder
/// contains. Callers need them to find out which of the local files differ from the hub's.
std::vector<RemoteFile> withHubVersionsOfLocalFiles(std::vector<RemoteFile> requested,
                                                    const ModelCache::Contents& local, const Request& request,
                                                    const std::string& revision) {
    const std::optional<std::string> subPath = remoteFolder(request);
    // Returns whether the hub's file or its bundle also exists here or, for a folder, whether any of its
    // files does.
    const auto isLocal = [&](const std::string& path, bool isFolder) {
        const std::string name = RemoteFile{path}.pathBelow(subPath);
        if (local.files.contains(name)) return true;
        const auto isParentOf = [&](const std::string& other) {
            return isFolder && other.starts_with(name + "/");
        };
        return std::any_of(local.bundles.begin(), local.bundles.end(),
                           [&](const std::string& bundle) {
                               return name == bundle || name.starts_with(bundle + "/") || isParentOf(bundle);
                           }) ||
               std::any_of(local.files.begin(), local.files.end(), isParentOf);
    };
    auto others =
        HFTreeLister::listTree(repoInfo(request.repo).remotePath, revision, subPath.value_or(""), isLocal);

    if (subPath) {
        // Local files that the hub doesn't list in the model's folder may be from the repository's root.
        Names unlisted;
        for (const std::string& name : local.files)
            if (name.find('/') == name.npos) unlisted.insert(name);
        for (const auto* list : {&requested, &others})
            for (const RemoteFile& file : *list) unlisted.erase(file.pathBelow(subPath));
        if (!unlisted.empty())
            for (RemoteFile& file :
                 listRoot(request.repo, revision, [&](auto& path) { return unlisted.contains(path); }))
                others.push_back(std::move(file));
    }
    for (RemoteFile& file : others)
        if (std::ranges::find(requested, file.path, &RemoteFile::path) == requested.end())
            requested.push_back(std::move(file));
    return requested;
}

std::string addressOf(const RemoteFile& file, const Request& request, const std::string& revision) {
    return ModelRegistry::resolveModel(repoInfo(request.repo).remotePath,
                                       platform::Url::encodedPath(file.path), revision);
}

/// If the folder of another release has the same file, links it to `destination`, so that nothing is
/// downloaded. Returns whether there is one.
bool linkFromOtherRelease(const RemoteFile& file, const Path& destination, const Request& request) {
    for (const Path& folder : RepositoryDownload::allFolders(request)) {
        const Path other = ModelCache::localPath(file, folder, remoteFolder(request));
        if (other == destination || !ModelCache::hasMatchingContent(file, other)) continue;
        files::linkOrCopy(other, destination);
        return true;
    }
    return false;
}

/// Stores a file at its destination. Gets it from the folder of another release if that has the same file,
/// otherwise from the hub.
void fetch(const RemoteFile& file, const Path& destination, const Path& partialFile, const Request& request,
           const std::string& revision, const BytesHandler& onProgress) {
    ModelCache::createDirectoryRobustly(destination.parent_path());
    if (files::isFolder(destination)) ModelCache::discard(destination);
    if (file.size == 0) return files::write(destination, "");
    if (!request.forceDownload && linkFromOtherRelease(file, destination, request)) return;
    files::createFolder(partialFile.parent_path());
    const std::string url = addressOf(file, request, revision);
    files::replace(FileDownloader::download(HFClient::request(url, request.config.timeout), file.path,
                                            {.expectedSize = file.size,
                                             .contentID = file.contentID,
                                             .partialFile = partialFile,
                                             .onProgress = onProgress,
                                             .config = request.config}),
                   destination);
}

/// Downloads a variant's files one after the other.
void fetchSequentially(const Request& request, const RemoteRelease& release,
                       const std::vector<Path>& destinations, ModelCache::PendingModels& pending) {
    const std::span list(release.files);
    // The download is the first half of the progress. The second is for opening the models.
    const ProgressReporter reporter{.handler = request.progressHandler, .downloadPhaseWeight = 0.5};
    const std::int64_t total = totalBytes(list);
    const int count = int(list.size());
    for (int i = 0; i < count; ++i) {
        const RemoteFile& file = list[std::size_t(i)];
        const Path& destination = destinations[std::size_t(i)];
        if (!request.forceDownload && files::exists(destination)) continue;
        platform::checkCancellation();
        const std::int64_t bytesBefore = totalBytes(list.first(std::size_t(i)));
        fetch(file, destination, pending.partialFile(destination), request, release.revision,
              reporter.liveBytesCallback(bytesBefore, total, i, count));
        pending.markComplete(destination);
        if (file.size == 0) continue; // nothing was transferred
        const int completedFiles = i + 1;
        // Logs every tenth file, and the last one.
        if (completedFiles % 10 == 0 || completedFiles == count)
            logger().info(fmt::format("Downloaded {}/{} files", completedFiles, count));
        reporter.reportDownload(completedFiles, count, totalBytes(list.first(std::size_t(i) + 1)), total);
    }
}

/// Downloads a subdirectory's files, several at a time.
void fetchConcurrently(const Request& request, const RemoteRelease& release,
                       const std::vector<Path>& destinations, ModelCache::PendingModels& pending) {
    const auto& list = release.files;
    const int count = int(list.size());
    report(request, count > 0 ? 0 : 1, downloadPhase::Downloading{0, count});
    ConcurrentProgress progress({.handler = request.progressHandler, .downloadPhaseWeight = 1},
                                totalBytes(list), count);
    std::atomic<std::size_t> next = 0;
    // Several tasks run this function at the same time. Each takes the next file until there are none left.
    const auto fetchRemaining = [&] {
        while (true) {
            const std::size_t i = next++;
            if (i >= list.size()) return;
            platform::checkCancellation();
            const RemoteFile& file = list[i];
            const bool isWanted = request.forceDownload || !files::exists(destinations[i]);
            if (isWanted) {
                fetch(file, destinations[i], pending.partialFile(destinations[i]), request, release.revision,
                      file.size > 0 ? progress.liveBytesCallback(int(i)) : BytesHandler());
                pending.markComplete(destinations[i]);
            }
            const int completed = progress.fileCompleted(int(i), file.size);
            // Logs every fifth file, and the last one.
            if (isWanted && (completed % 5 == 0 || completed == count))
                logger().info(
                    fmt::format("Downloaded {}/{} {} files", completed, count, *request.subdirectory));
        }
    };
    platform::TaskGroup<> transfers;
    for (int i = 0; i < std::min(count, std::max(1, request.config.maxConcurrentFiles)); ++i)
        transfers.add(fetchRemaining);
    transfers.results(); // waits until all have ended, and throws if one has failed
}

/// Downloads the files of a release that are missing from the folder. Reports the progress also to those who
/// wait for the lock.
void completeFolder(Request request, const Names& names, const RemoteRelease& release, const Path& folder,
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
        destinations.push_back(ModelCache::localPath(file, folder, remoteFolder(request)));
    ModelCache::PendingModels pending(folder, destinations,
                                      request.subdirectory ? Names{*request.subdirectory} : names,
                                      repoInfo(request.repo).needsCoremldataBin);
    if (request.subdirectory)
        fetchConcurrently(request, release, destinations, pending);
    else
        fetchSequentially(request, release, destinations, pending);
    ModelCache::verifyModelsPresent(folder, names);
    ModelCache::removeUnfinishedReplacements(folder);
    const std::string& name = repoInfo(request.repo).folderName;
    logger().info(request.subdirectory ? fmt::format("Downloaded {} from {}", *request.subdirectory, name)
                                       : "Downloaded all required models for " + name);
}

/// Returns whether the folder's files belong to this release. If no commit is recorded for the folder, finds
/// out by comparing its files with the hub's, and records the release if they are the same.
///
/// `damaged` are files that are known to differ. A single one is ignored, but several may mean that the
/// folder has another release.
bool confirmRelease(const RemoteRelease& release, const Path& folder, const Request& request,
                    const std::vector<RemoteFile>& damaged = {}) {
    if (!ModelCache::hasRevision(folder, mainBranch)) return false;
    const std::string id = release.id();
    if (ModelCache::release(folder) == id) return true;
    // A folder with another commit has another release. But if a digest is recorded instead of a commit, the
    // release may be the same.
    if (ModelCache::commit(folder) || damaged.size() > 1) return false;
    if (const auto contents = ModelCache::contents(folder); !contents.isEmpty()) {
        const auto files = withHubVersionsOfLocalFiles(release.files, contents, request, release.revision);
        if (!ModelCache::containsOnly(folder, files, remoteFolder(request), damaged)) return false;
    }
    files::createFolder(folder);
    ModelCache::recordRelease(folder, id);
    return true;
}

/// Returns the newest folder if its files belong to this release. Otherwise, creates a folder for it.
Path folderFor(const RemoteRelease& release, const Request& request, const Names& names) {
    const Path newest = RepositoryDownload::allFolders(request).front();
    if (confirmRelease(release, newest, request)) return newest;
    for (const std::string& name : names)
        if (!containsAll(release.files, {name}, request)) throw DownloadError::modelNotFound(name);
    const Path releases = standardRoot(request) / releasesFolder;
    files::createFolder(releases);
    // Names of releases begin with a number, such as "0007-". The new one gets the next number.
    int number = 0;
    for (const Path& other : files::list(releases))
        number = std::max(number, std::atoi(other.filename().c_str()));
    Path root;
    std::error_code failure;
    // Several entries of Repo can be folders of the same repository, and so have the same commit. If one of
    // them is downloaded at the same time, it may have taken the name.
    do {
        ++number;
        root = releases / fmt::format("{:04}-{}", number, release.id());
    } while (!std::filesystem::create_directory(root, failure) && !failure);
    if (failure) throw platform::FileError("create", root, failure.value());
    const Path folder = root / repoInfo(request.repo).folderName;
    files::createFolder(folder);
    ModelCache::recordRelease(folder, release.id());
    return folder;
}

/// Returns `names` and, unless the request is for a subdirectory, the files of its variant.
Names withVariantFiles(const Request& request, const Names& names) {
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

Path RepositoryDownload::standardFolder(const Request& request) {
    return standardRoot(request) / repoInfo(request.repo).folderName;
}

std::vector<Path> RepositoryDownload::allFolders(const Request& request) {
    const Path releases = standardRoot(request) / releasesFolder, name = repoInfo(request.repo).folderName;
    std::vector<Path> folders;
    if (files::isFolder(releases))
        for (const Path& root : files::list(releases))
            if (!root.filename().string().starts_with('.') && files::isFolder(root / name))
                folders.push_back(root / name);
    // The newest release has the highest number, so it was last.
    std::ranges::reverse(folders);
    // If other folders have the same release as the standard folder, it comes before them. Otherwise, the
    // standard folder has the oldest release, and comes last.
    const auto release = ModelCache::release(standardFolder(request));
    const auto position = release ? std::ranges::find(folders, release, ModelCache::release) : folders.end();
    folders.insert(position, standardFolder(request));
    return folders;
}

std::vector<std::string> RepositoryDownload::missingFiles(Repo repo, const Path& folder, const Names& names) {
    return ModelCache::incompleteFiles(folder, names, repoInfo(repo).needsCoremldataBin);
}

bool RepositoryDownload::discard(const Request& request, const Path& folder) {
    const bool existed = files::exists(folder);
    // The folder of a later release is removed together with its own models root, "0001-COMMIT".
    const bool isStandard = folder == standardFolder(request);
    ModelCache::discard(isStandard ? folder : ModelHub::rootOf(request.repo, folder).value());
    ModelCache::removeUnfinishedReplacements(folder);
    return existed;
}

void RepositoryDownload::removeLeftovers(const Request& request) {
    const Path releases = standardRoot(request) / releasesFolder;
    if (!files::isFolder(releases)) return;
    for (const Path& root : files::list(releases))
        if (root.filename().string().starts_with('.')) files::remove(root); // see ModelCache::discard
}

void RepositoryDownload::download(const Request& request, const Names& names, const Lock& lock) {
    requireNetwork(request);
    const Names namesWithVariant = withVariantFiles(request, names);
    if (!request.subdirectory)
        logger().info("Downloading " + repoInfo(request.repo).folderName + " from HuggingFace...");
    report(request, 0, downloadPhase::Listing{});

    const std::string revision = expectedRevision(request.repo);
    if (revision != mainBranch) {
        // Only "main" has releases. Any other revision has a single folder.
        const Path& folder = lock.folder();
        const RemoteRelease release{revision, listFiles(request, namesWithVariant, revision)};
        // A folder from an old version of this program may contain files of another revision.
        if (const auto legacyContents = ModelCache::legacyCacheContents(folder, revision)) {
            const auto hubFiles =
                withHubVersionsOfLocalFiles(release.files, *legacyContents, request, revision);
            ModelCache::adoptLegacyCache(folder, revision, hubFiles, remoteFolder(request));
        }
        ModelCache::prepareForDownload(folder, revision);
        return completeFolder(request, namesWithVariant, release, folder, lock);
    }
    if (!request.forceDownload) {
        // Begins with the folder that lacks the fewest files.
        std::vector<Path> folders = allFolders(request);
        std::ranges::stable_sort(folders, {}, [&](auto& folder) {
            return missingFiles(request.repo, folder, namesWithVariant).size();
        });
        for (const Path& folder : folders) {
            try {
                const auto commit = ModelCache::commit(folder);
                const auto release =
                    commit ? fetchReleaseAt(*commit, request, namesWithVariant) : std::nullopt;
                if (!release) continue;
                completeFolder(request, namesWithVariant, *release, folder, lock);
                if (ModelHub::findFiles(request, names)) return;
            } catch (const DownloadError& error) {
                if (RetryPolicy::isRetryable(error)) throw; // the folder isn't at fault
                logger().warning(fmt::format("Could not complete {}. {}", folder.string(), error.what()));
            }
        }
    }
    update(request, names, fetchNewestRelease(request, names), lock);
}

RemoteRelease RepositoryDownload::fetchNewestRelease(const Request& request, const Names& names) {
    std::string revision = expectedRevision(request.repo);
    if (revision == mainBranch)
        revision = HFTreeLister::fetchCommit(repoInfo(request.repo).remotePath, revision).value_or(revision);
    RemoteRelease newest{revision, listFiles(request, withVariantFiles(request, names), revision)};
    // Without a commit, changes can only be noticed by the files' digests or version tags.
    if (!isCommit(revision))
        for (const RemoteFile& file : newest.files)
            if (!file.contentID && file.size != 0)
                newest.tags += HFTreeLister::fetchVersionTag(addressOf(file, request, revision)) + "\n";
    return newest;
}

std::string RemoteRelease::id() const { return isCommit(revision) ? revision : fingerprint(); }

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
    const Names namesWithVariant = withVariantFiles(request, names);
    const Path folder = folderFor(newest, request, namesWithVariant);
    completeFolder(request, namesWithVariant, newest, folder, lock);
    return folder;
}

bool RepositoryDownload::repair(const Request& request, const Names& names, const Path& folder,
                                const RemoteRelease& newest, const Lock& lock) {
    const Names namesWithVariant = withVariantFiles(request, names);
    // Returns the requested files of a release that are missing from the folder or differ there.
    const auto differencesFrom = [&](const RemoteRelease& release) {
        const auto isWanted = [&](const RemoteFile& file) {
            return std::ranges::any_of(names, [&](auto& name) { return belongsTo(file, name, request); });
        };
        RemoteRelease differences{release.revision};
        for (const RemoteFile& file : release.files)
            if (isWanted(file) && !ModelCache::hasMatchingContent(
                                      file, ModelCache::localPath(file, folder, remoteFolder(request))))
                differences.files.push_back(file);
        return differences;
    };
    const auto downloadAgain = [&](const RemoteRelease& damaged) {
        logger().info("Downloading the corrupt files again…");
        Request forcedRequest = request;
        forcedRequest.forceDownload = true;
        completeFolder(forcedRequest, names, damaged, folder, lock);
    };
    const RemoteRelease differing = differencesFrom(newest);
    const bool isNewestFolder = folder == allFolders(request).front();
    const bool hasNewestRelease =
        expectedRevision(request.repo) != mainBranch || // then there is only one release
        (isNewestFolder && confirmRelease(newest, folder, request, differing.files));
    if (hasNewestRelease) {
        if (differing.files.empty()) return false; // nothing is damaged
        downloadAgain(differing);
        return true;
    }
    // Otherwise, the files are compared with the folder's own release.
    if (const auto commit = ModelCache::commit(folder))
        if (const auto ownRelease = fetchReleaseAt(*commit, request, namesWithVariant))
            if (const RemoteRelease damaged = differencesFrom(*ownRelease); !damaged.files.empty()) {
                downloadAgain(damaged);
                return true;
            }
    // No file is damaged. The newest release can only help if its files differ from these.
    if (differing.files.empty() || !containsAll(newest.files, namesWithVariant, request)) return false;
    logger().info("Trying the newest release…");
    update(request, namesWithVariant, newest, lock);
    return true;
}

HFTreeLister::IncludeRule RepositoryDownload::repoIncludeRule(const std::optional<std::string>& subPath,
                                                              const std::vector<std::string>& patterns,
                                                              bool includesTextFiles) {
    const auto any = [patterns](const auto& matches) {
        return std::any_of(patterns.begin(), patterns.end(), matches);
    };
    // Returns whether a file or folder is inside a requested folder.
    const auto isBelowPattern = [any](const std::string& path) {
        return any([&](const std::string& pattern) { return path.starts_with(pattern); });
    };
    // Returns whether a folder is requested, or contains something that is. Patterns end with a "/".
    const auto leadsToPattern = [any](const std::string& path) {
        return any([&](const std::string& pattern) { return pattern.starts_with(path + "/"); });
    };

    if (!subPath)
        return [=](const std::string& path, bool isFolder) {
            if (patterns.empty() || isBelowPattern(path)) return true;
            if (isFolder) return leadsToPattern(path);
            // Even the pattern of a single file ends with a "/".
            const bool isRequested = any([&](const std::string& pattern) { return pattern == path + "/"; });
            return isRequested || (includesTextFiles && (path.ends_with(".json") || path.ends_with(".txt")));
        };
    // With a sub-path, only files inside it are needed.
    return [=, prefix = *subPath + "/"](const std::string& path, bool isFolder) {
        const bool isInside = path.starts_with(prefix);
        if (isFolder) {
            if (isBelowPattern(path) || leadsToPattern(path)) return true;
            // Any other folder may contain settings or vocabularies, except the models that aren't requested.
            const bool isOtherModel = isInBundle(path) && !patterns.empty();
            return !isOtherModel && (isInside || path + "/" == prefix);
        }
        if (!isInside) return false;
        if (patterns.empty() || isBelowPattern(path)) return true;
        const bool canBeSettings =
            path.ends_with(".json") || path.ends_with(".model") || path.ends_with(".bin");
        return canBeSettings && !isInBundle(path);
    };
}

} // namespace vantor
