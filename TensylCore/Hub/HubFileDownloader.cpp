#include "TensylCore/Hub/HubFileDownloader.h"

#include "Platform/Net/Http.h"
#include "Platform/Net/Url.h"
#include "Platform/System/Digest.h"
#include "Platform/System/Files.h"
#include "Platform/Tasks/Cancellation.h"
#include "Platform/Text/Numbers.h"
#include "Platform/Text/WhiteSpace.h"
#include "TensylCore/Hub/HubErrors.h"

namespace tensyl {

namespace files = platform::files;
using platform::Path;

namespace {

constexpr std::string_view incompleteSuffix = ".incomplete";

/// Turns W/"abc" into abc. An ETag is the server's name for a version of a file.
std::string normalizeEtag(std::string_view etag) {
    if (etag.starts_with("W/")) etag.remove_prefix(2);
    while (etag.starts_with('"')) etag.remove_prefix(1);
    while (etag.ends_with('"')) etag.remove_suffix(1);
    return std::string(etag);
}

/// Removes partly downloaded files of other versions, which are no longer needed.
void removeOtherPartialFiles(const Path& file, const Path& current) {
    const std::string start = file.filename().string() + ".";
    for (const Path& entry : files::list(file.parent_path())) {
        const std::string name = entry.filename().string();
        if (!name.starts_with(start) || !name.ends_with(incompleteSuffix)) continue;
        const std::string tag =
            name.substr(start.size(), name.size() - start.size() - incompleteSuffix.size());
        // A tag with a dot may belong to another file, such as "<file>.more".
        if (entry != current && tag.find('.') == tag.npos) files::remove(entry);
    }
}

} // namespace

FileMetadata FileMetadata::of(const platform::HttpResponse& response) {
    const auto& headers = response.headers;
    FileMetadata metadata;
    metadata.commitHash = headers.get("X-Repo-Commit");
    // A large file comes from another server. The "linked" headers describe it, while the others only
    // describe the reference to it.
    auto etag = headers.get("X-Linked-Etag");
    if (!etag) etag = headers.get("Etag");
    if (etag) metadata.etag = normalizeEtag(*etag);
    metadata.location =
        response.status == 302 ? headers.get("Location").value_or(response.url) : response.url;
    auto size = headers.get("X-Linked-Size");
    if (!size) size = headers.get("Content-Length");
    const auto bytes = platform::numbers::parseInteger(size.value_or(""), /*allowPlus=*/true);
    if (bytes && *bytes >= 0) metadata.size = std::uint64_t(*bytes);
    return metadata;
}

std::string HubFileDownloader::source() const {
    const std::string kind = repo.type == HubApi::RepoType::models ? "" : HubApi::name(repo.type) + "/";
    return hub.address(kind + repo.id + "/resolve", revision) + "/" +
           platform::Url::encodedPath(relativeFilename);
}

Path HubFileDownloader::destination() const {
    const auto localFile = files::joinedSafely(hub.localRepoLocation(repo), relativeFilename);
    if (!localFile)
        throw EnvironmentError(EnvironmentError::Case::fileWriteError,
                               "\"" + relativeFilename + "\" is no path inside the repository");
    return *localFile;
}

std::optional<mirror::NewFile>
HubFileDownloader::fetch(const Downloader::ProgressHandler& progressHandler) const {
    const Path repository = hub.localRepoLocation(repo), localFile = destination();
    const Path record = mirror::recordFile(repository, relativeFilename);

    const FileMetadata remote = FileMetadata::of(hub.httpHead(source()));
    const auto localRecord = mirror::readDownloadMetadata(record);
    const auto info = files::info(localFile);
    const bool hasSha256Etag = mirror::isSha256(remote.etag.value_or(""));
    if (localRecord && info && info->size == remote.size.value_or(info->size) && !hub.verifiesFiles()) {
        // A record is valid if its file hasn't been changed more than 1 s after the download. In a copied
        // mirror, all files look changed. Without an ETag to compare, an equal commit is enough then.
        const bool isUntouched = info->modified - localRecord->timestamp < 1;
        if (remote.commitHash == localRecord->commitHash && mirror::isCommitHash(localRecord->commitHash) &&
            (isUntouched || !remote.etag))
            return std::nullopt;
        if (isUntouched && localRecord->etag == remote.etag && remote.commitHash) {
            mirror::writeDownloadMetadata(*remote.commitHash, *remote.etag, record);
            return std::nullopt;
        }
    }
    if (!remote.commitHash || !remote.etag || !remote.size || remote.location.empty())
        throw EnvironmentError(EnvironmentError::Case::invalidMetadataError,
                               "File metadata must have been retrieved from server");

    const auto matchesEtag = [&] {
        if (hasSha256Etag) return mirror::computeFileHash(localFile) == *remote.etag;
        // For small files, the hub uses Git's hash of the content as the ETag.
        return (localRecord || hub.verifiesFiles()) &&
               platform::ContentID{platform::ContentID::Kind::gitBlob, *remote.etag}.matches(
                   localFile, platform::checkCancellation);
    };
    if (info && matchesEtag()) {
        mirror::writeDownloadMetadata(*remote.commitHash, *remote.etag, record);
        return std::nullopt;
    }
    const Path partialFilePrefix = mirror::metadataFolder(repository) / relativeFilename;
    const std::string tag = platform::text::replacing(*remote.etag, "/", "%2F");
    const Path partialFile = partialFilePrefix.string() + "." + tag + std::string(incompleteSuffix);
    Downloader{
        .source = source(),
        .destination = partialFile,
        .incompleteDestination = partialFile,
        .authToken = hub.hfToken(),
        .expectedSize = remote.size,
        .sha256 = hasSha256Etag ? remote.etag : std::nullopt,
    }
        .download(progressHandler);
    removeOtherPartialFiles(partialFilePrefix, partialFile);
    return mirror::NewFile{partialFile.lexically_relative(repository).string(), *remote.commitHash,
                           *remote.etag};
}

} // namespace tensyl
