#include "VantorAudio/ModelHub/HFTreeLister.h"

#include "Platform/Json/Json.h"
#include "Platform/Net/Url.h"
#include "Platform/System/Files.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/ModelHub/DownloadError.h"
#include "VantorAudio/ModelHub/HFClient.h"
#include "VantorAudio/ModelHub/ModelRegistry.h"
#include "VantorAudio/ModelHub/RetryPolicy.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>
#include <utility>

namespace vantor {

std::string RemoteFile::pathBelow(const std::optional<std::string>& folder) const {
    return folder && path.starts_with(*folder + "/") ? path.substr(folder->size() + 1) : path;
}

namespace HFTreeLister {

using platform::Json;

namespace {

/// Returns the text with this key, or null if there is none.
const std::string* textAt(const Json& object, const char* key) {
    const Json* value = object.find(key);
    return value ? value->string() : nullptr;
}

/// Returns the digest of a file's content, or nothing if the hub doesn't report one. For large files, it is
/// the SHA-256 digest below "lfs", with 64 digits. Their Git ID, with 40 digits, belongs to a small file that
/// only refers to the content.
std::optional<platform::ContentID> contentID(const Json& entry) {
    using Kind = platform::ContentID::Kind;
    const Json* lfs = entry.find("lfs");
    const std::string* digest = textAt(lfs ? *lfs : entry, "oid");
    if (!digest || !isHex(*digest, lfs ? 64 : 40)) return std::nullopt;
    return platform::ContentID{lfs ? Kind::sha256 : Kind::gitBlob, *digest};
}

/// Returns whether the hub rejected the request because it gets too many.
bool isBusy(const platform::HttpResponse& response) {
    return response.status == 429 || response.status == 503;
}

Json parseJson(const platform::HttpResponse& answer, const std::string& path) {
    if (isBusy(answer))
        throw DownloadError::rateLimited(answer.status,
                                         path.empty() ? "listing files" : "listing files in " + path);
    HFClient::validateJSONResponse(answer.body, path);
    try {
        return Json::parse(answer.body);
    } catch (const platform::JsonError&) {
        // A JsonError would look like a damaged local file to the callers.
        throw DownloadError::invalidResponse();
    }
}

Json parsePage(const platform::HttpResponse& page, const std::string& folder) {
    const auto isObject = [](const Json& entry) { return entry.object() != nullptr; };
    try {
        Json json = parseJson(page, folder);
        if (!json.array() || !std::all_of(json.array()->begin(), json.array()->end(), isObject))
            throw DownloadError::invalidResponse();
        return json;
    } catch (DownloadError& error) {
        error.statusCode = page.status; // 404 tells callers that the folder doesn't exist
        throw;
    }
}

/// Lists a repository. Its limits protect against a hub that sends endless pages or nested folders.
class Listing {
public:
    Listing(const std::string& repository, const std::string& revision, const IncludeRule& include,
            const Fetch& fetchPage)
        : repository_(repository), revision_(revision), include_(include), fetchPage_(fetchPage) {}

    /// Adds the files of a folder and its subfolders. `depth` is 0 for the first folder.
    void addFolder(const std::string& folder, int depth) {
        const std::string path = folder.empty() ? "" : "/" + platform::Url::encodedPath(folder);
        std::optional<std::string> url =
            ModelRegistry::apiModels(repository_, fmt::format("tree/{}{}", revision_, path));
        std::set<std::string> seenPages;
        while (url) {
            const bool isNew = seenPages.insert(*url).second;
            if (!isNew) {
                static const AppLogger logger("HFTreeLister");
                logger.warning(fmt::format("Pagination cursor for {} repeats {}; stopping after {} page(s).",
                                           folder.empty() ? "repo root" : folder,
                                           ModelRegistry::withoutCredentials(*url), seenPages.size()));
                return;
            }
            if (++requests_ > maxRequests) throw DownloadError::invalidResponse();
            const platform::HttpResponse page = fetchPage_(*url);
            const Json entries = parsePage(page, folder);
            for (const Json& entry : *entries.array()) addEntry(entry, folder, depth);
            url = HFClient::nextPageURL(page);
        }
    }

    std::vector<RemoteFile> files;

private:
    // No repository of models comes near these limits.
    static constexpr int maxDepth = 32, maxRequests = 5000;

    void addEntry(const Json& entry, const std::string& folder, int depth) {
        const std::string *path = textAt(entry, "path"), *type = textAt(entry, "type");
        if (!path || !type || (*type != "directory" && *type != "file")) return;
        const bool isFolder = *type == "directory";
        // If a path leads outside the repository, the hub can't be trusted, so the whole list is rejected.
        const bool isSafe = platform::files::joinedSafely("/", *path).has_value();
        // A subfolder's path is longer than its parent's. Otherwise, the folder would be listed for ever.
        const bool isEndless = isFolder && path->size() <= folder.size();
        if (!isSafe || isEndless || depth > maxDepth) throw DownloadError::invalidResponse();
        if (!include_(*path, isFolder)) return;
        if (isFolder) return addFolder(*path, depth + 1);
        const Json* size = entry.find("size");
        files.push_back({*path, size && size->integer() ? *size->integer() : -1, contentID(entry)});
    }

    const std::string& repository_;
    const std::string& revision_;
    const IncludeRule& include_;
    const Fetch& fetchPage_;
    int requests_ = 0;
};

/// Sends a request, and retries while the hub is busy or unavailable.
platform::HttpResponse sendWithRetry(const char* method, const std::string& url) {
    constexpr double timeoutSeconds = 60;
    constexpr std::uint64_t maxPageBytes = 16 << 20; // parsing takes forty times as much memory
    constexpr int maxAttempts = 4, maxConnectionAttempts = 2;
    constexpr double minBackoff = 1; // seconds before the second attempt
    static const AppLogger logger("HFTreeLister");
    const auto parsed = platform::Url::parse(url);
    const std::string path = parsed ? parsed->path : url;
    platform::HttpRequest request = HFClient::request(url, timeoutSeconds);
    request.method = method;
    request.maximumBodyBytes = maxPageBytes;
    for (int attempt = 1;; ++attempt) {
        if (HFClient::offlineMode()) throw DownloadError::networkDisabled(fmt::format("listTree({})", path));
        std::optional<double> delay; // before the next attempt; unset if there should be none
        try {
            auto response = platform::HttpClient::shared().send(request);
            if (response.isTemporaryFailure())
                delay = RetryPolicy::delayAfter(DownloadError::rateLimited(response.status, "listing files"),
                                                HFClient::retryAfter(response).value_or(0), path, attempt,
                                                maxAttempts, minBackoff, logger);
            if (!delay) return response;
        } catch (const platform::HttpError& error) {
            // A lost connection is worth a second attempt. Other failures would only happen again.
            if (error.kind == platform::HttpError::Case::connectionLost)
                delay = RetryPolicy::delayAfter(error, /*retryAfter=*/0, path, attempt, maxConnectionAttempts,
                                                minBackoff, logger);
            if (!delay) throw;
        }
        platform::sleepSeconds(*delay);
    }
}

} // namespace

bool isHex(std::string_view text, std::size_t digits) {
    return text.size() == digits && text.find_first_not_of("0123456789abcdefABCDEF") == text.npos;
}

platform::HttpResponse fetch(const std::string& url) { return sendWithRetry("GET", url); }

std::vector<RemoteFile> listTree(const std::string& repoRemotePath, const std::string& revision,
                                 const std::string& startingAt, const IncludeRule& include,
                                 const Fetch& fetchPage) {
    Listing listing(repoRemotePath, revision, include, fetchPage);
    listing.addFolder(startingAt, /*depth=*/0);
    return std::move(listing.files);
}

std::optional<std::string> fetchCommit(const std::string& repoRemotePath, const std::string& revision,
                                       const Fetch& fetchPage) {
    const auto answer = fetchPage(ModelRegistry::apiModels(repoRemotePath, "revision/" + revision));
    if (isBusy(answer)) throw DownloadError::rateLimited(answer.status, "listing files");
    if (answer.status >= 500 && answer.status != 501) throw DownloadError::invalidResponse();
    // Some mirrors have the files, but don't support this request. Their response may be anything, for
    // example the status 501 or no JSON at all.
    try {
        const Json json = Json::parse(answer.body);
        const std::string* commit = answer.status == 200 ? textAt(json, "sha") : nullptr;
        return commit && isHex(*commit, 40) ? std::optional(*commit) : std::nullopt;
    } catch (const platform::JsonError&) {
        return std::nullopt;
    }
}

std::string fetchVersionTag(const std::string& url) {
    const auto answer = sendWithRetry("HEAD", url);
    if (answer.isTemporaryFailure()) throw DownloadError::rateLimited(answer.status, "listing files");
    if (answer.status != 200) return "";
    const auto etag = answer.headers.get("ETag");
    return etag ? *etag : answer.headers.get("Last-Modified").value_or("");
}

} // namespace HFTreeLister
} // namespace vantor
