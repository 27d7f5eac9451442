#include "TensylCore/Hub/HubApi.h"

#include "Platform/Json/Json.h"
#include "Platform/Net/Download.h"
#include "Platform/Net/Http.h"
#include "Platform/Net/TransferLock.h"
#include "Platform/Net/Url.h"
#include "Platform/System/Environment.h"
#include "Platform/System/Files.h"
#include "Platform/System/Folders.h"
#include "Platform/System/Log.h"
#include "Platform/Tasks/Cancellation.h"
#include "Platform/Tasks/Progress.h"
#include "Platform/Tasks/Reports.h"
#include "TensylCore/Hub/HubFileDownloader.h"
#include "TensylCore/Hub/LocalCopy.h"
#include "TensylCore/Hub/NetworkState.h"
#include "TensylCore/Runtime/Collections.h"
#include "TensylCore/Runtime/Text.h"

#include <algorithm>
#include <cstdio>
#include <set>
#include <utility>

namespace tensyl {

namespace environment = platform::environment;
namespace files = platform::files;
using platform::HttpError;
using platform::HttpRequest;
using platform::HttpResponse;
using platform::Path;
using platform::Url;

namespace {

constexpr auto publicHub = "https://huggingface.co";
constexpr int maxRedirects = 20;

std::string tokenFromEnvironment() {
    for (const char* name : {"HF_TOKEN", "HUGGING_FACE_HUB_TOKEN"})
        if (const auto token = environment::get(name); token && !token->empty()) return *token;
    return "";
}

/// Returns whether a file matches any of the patterns. Without patterns, all files are requested.
bool isRequested(std::string_view name, const std::vector<std::string>& globs) {
    return globs.empty() ||
           std::any_of(globs.begin(), globs.end(), [&](const auto& glob) { return matchesGlob(name, glob); });
}

/// Sends a request. If the hub is busy or unavailable, tries again after 1, 2 and 4 s.
HttpResponse send(const HttpRequest& request) {
    constexpr double maxDelay = 4;
    for (double wait = 1;; wait *= 2) {
        HttpResponse response = platform::HttpClient::shared().send(request);
        if (!response.isTemporaryFailure() || wait > maxDelay) return response;
        platform::sleepSeconds(wait);
    }
}

/// Calls `fetch`. If the network fails, calls it again after 1, 2, 4, 8 and 16 s. Without these retries, a
/// short failure would waste all the files that a snapshot has already downloaded.
template<class Fetch>
auto withNetworkRetries(const Fetch& fetch) {
    constexpr double maxDelay = 16;
    for (double wait = 1;; wait *= 2) {
        try {
            return fetch();
        } catch (const HttpError&) {
            if (wait > maxDelay) throw;
        }
        platform::sleepSeconds(wait);
    }
}

void requireStatus(const HttpResponse& response, const std::string& url, int maxStatus) {
    using Case = HubClientError::Case;
    if (response.status >= 200 && response.status <= maxStatus) return;
    if (platform::isBlockedByNetwork(response)) throw HubClientError(HttpError(HttpError::Case::proxy));
    if (response.status == 401 || response.status == 403)
        throw HubClientError(Case::authorizationRequired, response.status);
    if (response.status == 404) {
        const std::string path = Url::parse(url)->path;
        throw HubClientError(Case::fileNotFound, Url::decoded(path.substr(path.rfind('/') + 1)));
    }
    throw HubClientError(Case::httpStatusCode, response.status);
}

/// Returns the address that a redirect leads to, if it is a path on the same server, such as "/new/path".
/// Returns nothing for a full address: that leads to the file's content, but the headers of the redirect
/// already describe the file.
std::optional<std::string> relativeRedirect(const HttpResponse& response, const Url& requested) {
    const auto location = response.headers.get("Location");
    if (response.status < 300 || response.status > 399 || !location || !location->starts_with('/') ||
        location->starts_with("//"))
        return std::nullopt;
    const auto url = requested.resolving(*location);
    return url ? std::optional(url->text()) : std::nullopt;
}

platform::Json jsonFromHub(const std::string& body) {
    try {
        return platform::Json::parse(body);
    } catch (const platform::JsonError&) {
        // A web page comes from a proxy, or from a network that requires a sign-in.
        const bool isWebPage = platform::looksLikeWebPage(body);
        throw HubClientError(HttpError(isWebPage ? HttpError::Case::proxy : HttpError::Case::badAnswer));
    }
}

EnvironmentError offline(const std::string& message) {
    return EnvironmentError(EnvironmentError::Case::offlineModeError, message);
}

std::vector<std::string> visibleFiles(const Path& folder) {
    std::vector<std::string> names;
    if (!files::isFolder(folder)) return names;
    files::walk(folder, [&](const Path& path, const files::Info& info) {
        if (path.filename().string().starts_with('.')) return files::Walk::skip;
        if (info.isFile && !info.isLink) names.push_back(path.lexically_relative(folder).string());
        return files::Walk::into;
    });
    return names;
}

/// Checks the local copy of a repository. Throws unless it has files that match the globs. Each of these
/// files needs a record of its download ("metadata"). If that contains a digest, the content must match it.
void verifyLocalCopy(const Path& repository, const std::vector<std::string>& globs) {
    if (!files::exists(repository)) throw offline("Repository not available locally");
    for (const Path& top : files::list(repository))
        localCopy::finishInterruptedInstall(repository, top.filename().string());
    auto names = visibleFiles(std::filesystem::canonical(repository));
    if (names.empty()) throw offline("No files available locally for this repository");
    std::erase_if(names, [&](const auto& name) { return !isRequested(name, globs); });
    if (names.empty()) throw offline("No files matching the requested patterns are available locally");

    std::set<std::string> topLevelNames;
    for (const std::string& name : names)
        if (const auto slash = name.find('/'); slash != name.npos)
            topLevelNames.insert(name.substr(0, slash));
    // A file whose new version hasn't been moved into place has no valid record.
    for (const std::string& top : topLevelNames)
        for (const auto& [name, newFile] : localCopy::pendingFiles(repository, top))
            if (isRequested(name, globs))
                throw offline("Metadata not available for " + Path(name).filename().string());

    std::set<std::string> commits; // those from which the existing files were downloaded
    for (const std::string& name : names) {
        const std::string shortName = Path(name).filename().string();
        const auto record = localCopy::readDownloadMetadata(localCopy::recordFile(repository, name));
        if (!record) throw offline("Metadata not available for " + shortName);
        if (localCopy::isSha256(record->etag) &&
            localCopy::computeFileHash(repository / name) != record->etag)
            throw EnvironmentError(EnvironmentError::Case::fileIntegrityError,
                                   "Hash mismatch for " + shortName);
        commits.insert(record->commitHash);
    }

    // If the user deletes a file, its record stays, and tells that the file is missing. But a record with an
    // older commit than the others tells nothing: the newer commit may no longer contain the file.
    for (const Path recordPath : visibleFiles(localCopy::metadataFolder(repository))) {
        const std::string name = Path(recordPath).replace_extension().string();
        if (recordPath.extension() != ".metadata" || files::exists(repository / name) ||
            !isRequested(name, globs))
            continue;
        const auto deleted = localCopy::readDownloadMetadata(localCopy::recordFile(repository, name));
        if (deleted && commits.contains(deleted->commitHash))
            throw offline("File not available locally: " + name);
    }
}

/// Moves downloaded files to their places. All belong to the repository's top-level folder or file `top`.
void installNewFiles(const Path& repository, const std::string& top, localCopy::NewFiles newFiles,
                     const std::vector<std::string>& globs) {
    if (newFiles.contains(top)) { // a single file instead of a folder
        localCopy::moveIntoPlace(repository, newFiles);
        return;
    }
    // Older versions of this program put files on the list of pending files before they had downloaded them.
    // Some may still be missing.
    localCopy::NewFiles missing = localCopy::pendingFiles(repository, top);
    if (!newFiles.empty()) {
        newFiles.insert(missing.begin(), missing.end());
        localCopy::setPendingFiles(repository, top, newFiles);
        localCopy::installPendingFiles(repository, top); // removes the downloaded files from the list
    }
    // The requested files are all in place now.
    const auto wasRequested = [&](const auto& file) { return isRequested(file.first, globs); };
    if (std::erase_if(missing, wasRequested) > 0) localCopy::setPendingFiles(repository, top, missing);
}

} // namespace

std::string HubApi::name(RepoType type) {
    switch (type) {
    case RepoType::models:
        return "models";
    case RepoType::datasets:
        return "datasets";
    case RepoType::spaces:
        break;
    }
    return "spaces";
}

std::optional<HubApi::RepoType> HubApi::repoType(std::string_view text) {
    for (const RepoType type : {RepoType::models, RepoType::datasets, RepoType::spaces})
        if (text == name(type)) return type;
    return std::nullopt;
}

std::string HubApi::Repo::description() const { return name(type) + "/" + id; }

platform::Json HubApi::Repo::json() const {
    return platform::Json::object({{"id", id}, {"type", name(type)}});
}

HubApi::Repo HubApi::Repo::fromJson(const platform::Json& json) {
    const platform::JsonRecord record(json);
    const auto type = repoType(record.required<std::string>("type"));
    if (!type) throw platform::JsonError(platform::JsonError::Case::wrongType, "type", "type is unknown");
    return {record.required<std::string>("id"), *type};
}

HubApi::HubApi(const HubSettings& settings)
    : downloadBase_(settings.downloadBase ? *settings.downloadBase
                                          : platform::folders::documents() / "huggingface"),
      hfToken_(settings.hfToken ? *settings.hfToken : tokenFromEnvironment()),
      endpoint_(settings.endpoint ? *settings.endpoint : environment::get("HF_ENDPOINT").value_or(publicHub)),
      useOfflineMode_(settings.useOfflineMode),
      verifiesFiles_(settings.verifiesFiles),
      idleTimeoutSeconds_(settings.idleTimeoutSeconds) {
    // This variable is set in continuous integration. There, the log should tell whether there is a token. An
    // empty token in the settings counts, too, because the caller has chosen to send none.
    if (environment::get("CI_DISABLE_NETWORK_MONITOR") == "1")
        std::fputs(settings.hfToken || !hfToken_.empty() ? "✅ got token\n" : "🔴 NO TOKEN **\n", stderr);
}

const HubApi& HubApi::shared() {
    static const HubApi hub;
    return hub;
}

std::string HubApi::address(const std::string& path, const std::string& revision) const {
    const std::string_view base = trimmingFromEnd(endpoint_, "/");
    constexpr auto unescaped = "!$&'()*+,;=:@";
    return std::string(base) + "/" + Url::encodedPath(path) + "/" + Url::encoded(revision, unescaped);
}

Path HubApi::localRepoLocation(const Repo& repo) const { return downloadBase_ / name(repo.type) / repo.id; }

HttpRequest HubApi::request(const std::string& method, const std::string& url) const {
    constexpr std::uint64_t maxBodyBytes = 16 << 20; // 16 MiB; parsing takes forty times as much memory
    HttpRequest request{.url = url,
                        .method = method,
                        .idleTimeoutSeconds = idleTimeoutSeconds_,
                        .maximumBodyBytes = maxBodyBytes};
    if (!hfToken_.empty()) request.headers.set("Authorization", "Bearer " + hfToken_);
    return request;
}

std::string HubApi::httpGet(const std::string& url) const {
    try {
        auto response = send(request("GET", url));
        requireStatus(response, url, /*maxStatus=*/299);
        return std::move(response.body);
    } catch (const HttpError& error) {
        HubClientError failure(HubClientError::Case::downloadError, error.what());
        failure.network = error.kind;
        throw failure;
    }
}

HttpResponse HubApi::httpHead(const std::string& url) const {
    HttpRequest head = request("HEAD", url);
    head.redirects = HttpRequest::Redirects::manual;
    head.headers.set("Accept-Encoding", "identity");
    for (int redirects = 0; redirects <= maxRedirects; ++redirects) {
        HttpResponse response = send(head);
        const auto next = relativeRedirect(response, *Url::parse(url));
        if (!next) {
            requireStatus(response, url, /*maxStatus=*/399);
            return response;
        }
        head.url = *next;
        head.headers.set("Location", *next); // unusual in a request; only repeats the address
    }
    throw HttpError(HttpError::Case::tooManyRedirects);
}

HubApi::Listing HubApi::list(const Repo& repo, const std::string& revision,
                             const std::vector<std::string>& globs) const {
    const auto answer = jsonFromHub(httpGet(address("api/" + repo.description() + "/revision", revision)));
    Listing listing;
    for (const auto& sibling : platform::JsonRecord(answer).records("siblings"))
        listing.names.push_back(sibling.required<std::string>("rfilename"));
    const platform::Json* commit = answer.find("sha");
    if (commit && commit->string() && localCopy::isCommitHash(*commit->string()))
        listing.commit = *commit->string();
    if (globs.empty()) return listing;
    std::erase_if(listing.names, [&](const auto& name) { return !isRequested(name, globs); });
    listing.names = orderedSet(listing.names); // removes duplicates
    return listing;
}

std::vector<std::string> HubApi::getFilenames(const Repo& repo, const std::string& revision,
                                              const std::vector<std::string>& globs) const {
    return list(repo, revision, globs).names;
}

Path HubApi::snapshot(const Repo& repo, const std::string& revision, const std::vector<std::string>& globs,
                      const ProgressHandler& progressHandler) const {
    const Path repository = localRepoLocation(repo);
    // Without an internet connection, a private hub may still be reachable on this machine or in the local
    // network, and the public hub through a proxy.
    const bool mayBeReachable = endpoint_ != publicHub || platform::hasProxy(endpoint_);
    if (useOfflineMode_.value_or(!mayBeReachable && shouldUseOfflineMode())) {
        verifyLocalCopy(repository, globs);
        return repository;
    }

    return platform::withReports<platform::Progress>(progressHandler, [&](const ProgressHandler& report) {
        bool isComplete = false; // it isn't if the repository has got a new commit in the meantime
        while (!isComplete) isComplete = fetchMatchingFiles(repo, revision, globs, report);
        return repository;
    });
}

/// Downloads the files that match the globs. Returns false if the repository has got a new commit while this
/// function waited for another download. The caller must then start again.
bool HubApi::fetchMatchingFiles(const Repo& repo, const std::string& revision,
                                const std::vector<std::string>& globs, const ProgressHandler& report) const {
    const Listing listing = list(repo, revision, globs);
    const Path repository = localRepoLocation(repo);
    platform::Progress overall(std::int64_t(listing.names.size()));
    const auto reportProgress = [&] {
        if (report) report(overall);
    };
    // Requests the commit instead of the revision, which may get a new commit during the download.
    const auto downloader = [&](const std::string& name) {
        return HubFileDownloader{*this, repo, listing.commit.value_or(revision), name};
    };
    const auto topLevelName = [](const std::string& name) { return name.substr(0, name.find('/')); };
    std::vector<std::string> topLevelNames;
    for (const std::string& name : listing.names) {
        downloader(name).destination(); // throws for a bad name before anything is created
        topLevelNames.push_back(topLevelName(name));
    }
    if (!topLevelNames.empty()) files::createFolder(localCopy::metadataFolder(repository));

    bool hasFetched = false;
    // Each top-level folder has a lock, so that only one task or program downloads it at a time and leaves it
    // complete. Other folders can be downloaded meanwhile.
    for (const std::string& top : orderedSet(topLevelNames)) {
        bool hasWaited = false;
        const auto onWait = [&](std::optional<double> fraction) {
            if (!hasWaited)
                platform::log(platform::LogLevel::notice, "com.tensyl.tensylcore", "HubApi",
                              "Waiting for another download of " + repo.id);
            hasWaited = true;
            if (!fraction || !report) return;
            platform::Progress otherDownload(100);
            otherDownload.setCompletedUnits(std::int64_t(*fraction * 100));
            report(otherDownload);
        };
        std::optional<platform::TransferLock> lock;
        try {
            lock.emplace(localCopy::lockFile(repository, top), onWait);
            localCopy::installPendingFiles(repository, top); // these were left by a program that was killed
        } catch (const platform::FileError& error) {
            // Without write access, no file can be downloaded. But the existing ones may still be current.
            if (error.kind != platform::FileError::Case::denied) throw;
        }
        if (hasWaited && list(repo, revision, globs).commit != listing.commit) return false;

        localCopy::NewFiles newFiles;
        for (const std::string& name : listing.names) {
            if (topLevelName(name) != top) continue;
            platform::Progress file(100);
            overall.addChild(file, 1);
            const auto fetch = [&] {
                return downloader(name).fetch([&](double fraction, std::optional<double> speed) {
                    file.setCompletedUnits(std::int64_t(fraction * 100));
                    if (speed) {
                        file.setThroughput(speed);
                        overall.setThroughput(speed);
                    }
                    if (lock) lock->report(overall.fractionCompleted());
                    reportProgress();
                });
            };
            // Until a file has arrived, a failure wastes nothing and is reported at once.
            if (auto newFile = hasFetched ? withNetworkRetries(fetch) : fetch()) {
                hasFetched = true;
                newFiles.emplace(name, *std::move(newFile));
            }
            platform::checkCancellation();
            file.setCompletedUnits(100);
        }
        // The folder hasn't been changed until now, so an interrupted download leaves it intact.
        installNewFiles(repository, top, std::move(newFiles), globs);
    }
    reportProgress();
    return true;
}

Config HubApi::configuration(const Path& file) {
    const std::string content = files::read(file);
    const auto json = [&] {
        try {
            // If a key is repeated, its last value counts.
            return platform::Json::parse(content, platform::Json::RepeatedKeys::allowed);
        } catch (const platform::JsonError&) {
            throw HubClientError(HubClientError::Case::jsonSerialization,
                                 "JSON Serialization failed for " + Url::ofFile(file.string()) +
                                     ". Please verify that you have set the HF_TOKEN environment variable.");
        }
    }();
    if (!json.object()) throw HubClientError(HubClientError::Case::parse);
    return Config::convertToBinaryDistinctKeys(json);
}

} // namespace tensyl
