#include "VantorAudio/ModelHub/HFTreeLister.h"

#include "Platform/Json/Json.h"
#include "Platform/Net/Url.h"
#include "Platform/System/Files.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/ModelHub/DownloadError.h"
#include "VantorAudio/ModelHub/HFClient.h"
#include "VantorAudio/ModelHub/ModelRegistry.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>
#include <set>

namespace vantor {

std::string RemoteFile::pathBelow(const std::optional<std::string>& folder) const {
    return folder && path.starts_with(*folder + "/") ? path.substr(folder->size() + 1) : path;
}

namespace HFTreeLister {

using platform::Json;

namespace {

const std::string* textAt(const Json& object, const char* key) {
    const Json* value = object.find(key);
    return value ? value->string() : nullptr;
}

/// A large file's git id names a pointer to the content, not the content.
std::optional<RemoteFile::ContentID> contentID(const Json& entry) {
    using Kind = RemoteFile::ContentID::Kind;
    const Json* lfs = entry.find("lfs");
    const std::string* digest = textAt(lfs ? *lfs : entry, "oid");
    if (!digest) return std::nullopt;
    return RemoteFile::ContentID{lfs ? Kind::lfsSHA256 : Kind::gitBlobSHA1, *digest};
}

Json parsePage(const platform::HttpResponse& page, const std::string& folder) {
    if (page.status == 429 || page.status == 503)
        throw DownloadError::rateLimited(page.status,
                                         folder.empty() ? "listing files" : "listing files in " + folder);
    HFClient::validateJSONResponse(page.body, folder);
    try {
        Json json = Json::parse(page.body);
        const auto isObject = [](const Json& entry) { return entry.object() != nullptr; };
        if (json.array() && std::all_of(json.array()->begin(), json.array()->end(), isObject)) return json;
    } catch (const platform::JsonError&) {
        // Callers tell the hub's failures from those of local files by their type.
    }
    throw DownloadError::invalidResponse();
}

} // namespace

platform::HttpResponse fetch(const std::string& url) {
    if (HFClient::offlineMode()) {
        const auto parsed = platform::Url::parse(url);
        throw DownloadError::networkDisabled(fmt::format("listTree({})", parsed ? parsed->path : url));
    }
    return platform::HttpClient::shared().send(HFClient::request(url));
}

std::vector<RemoteFile> listTree(const std::string& repoRemotePath, const std::string& revision,
                                 const std::string& startingAt, const IncludeRule& include,
                                 const Fetch& fetchPage) {
    const std::string folder = startingAt.empty() ? "" : "/" + platform::Url::encodedPath(startingAt);
    std::optional<std::string> url =
        ModelRegistry::apiModels(repoRemotePath, fmt::format("tree/{}{}", revision, folder));
    std::vector<RemoteFile> files;
    std::set<std::string> seen;
    while (url) {
        if (!seen.insert(*url).second) {
            static const AppLogger logger("HFTreeLister");
            logger.warning(fmt::format("Pagination cursor for {} repeats {}; stopping after {} page(s).",
                                       startingAt.empty() ? "repo root" : startingAt, *url, seen.size()));
            break;
        }
        const platform::HttpResponse page = fetchPage(*url);
        const Json entries = parsePage(page, startingAt);
        for (const Json& entry : *entries.array()) {
            const std::string *path = textAt(entry, "path"), *type = textAt(entry, "type");
            if (!path || !type || (*type != "directory" && *type != "file")) continue;
            const bool isFolder = *type == "directory";
            // Whoever sends a way out of the folder can't be trusted with the other names either, and a
            // folder inside itself would be listed without end.
            if (!platform::files::joinedSafely("/", *path) || (isFolder && path->size() <= startingAt.size()))
                throw DownloadError::invalidResponse();
            if (!include(*path, isFolder)) continue;
            if (isFolder) {
                auto inside = listTree(repoRemotePath, revision, *path, include, fetchPage);
                std::move(inside.begin(), inside.end(), std::back_inserter(files));
            } else {
                const Json* size = entry.find("size");
                files.push_back({*path, size && size->integer() ? *size->integer() : -1, contentID(entry)});
            }
        }
        url = HFClient::nextPageURL(page);
    }
    return files;
}

} // namespace HFTreeLister
} // namespace vantor
