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

/// Removes partly downloaded files of other versions, which are no longer needed. Their names consist of the
/// file's name, the version's ETag and the suffix: "model.bin.abc.incomplete".
void removeOtherPartialFiles(const Path& file, const Path& current) {
    const std::string start = file.filename().string() + ".";
    for (const Path& entry : files::list(file.parent_path())) {
        const std::string name = entry.filename().string();
        if (!name.starts_with(start) || !name.ends_with(incompleteSuffix)) continue;
        const std::string etag =
            name.substr(start.size(), name.size() - start.size() - incompleteSuffix.size());
        // With another dot, the name belongs to a different file, as in "model.bin.txt.abc.incomplete".
        if (entry != current && etag.find('.') == etag.npos) files::remove(entry);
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
                               "\"" + relativeFilename + "\" is not a path inside the repository");
    return *localFile;
}

std::optional<localCopy::NewFile>
HubFileDownloader::fetch(const Downloader::ProgressHandler& progressHandler) const {
    const Path repository = hub.localRepoLocation(repo), localFile = destination();
    const Path recordPath = localCopy::recordFile(repository, relativeFilename);

    const FileMetadata remote = FileMetadata::of(hub.httpHead(source()));
    const auto localRecord = localCopy::readDownloadMetadata(recordPath);
    const auto info = files::info(localFile);
    const bool hasSha256Etag = localCopy::isSha256(remote.etag.value_or(""));
    const bool hasRightSize = info && (!remote.size || info->size == *remote.size);
    if (localRecord && hasRightSize && !hub.verifiesFiles()) {
        // A file that is less than 1 s newer than its record hasn't been changed since its download.
        const bool isUntouched = info->modified - localRecord->timestamp < 1;
        const bool isSameCommit =
            remote.commitHash == localRecord->commitHash && localCopy::isCommitHash(localRecord->commitHash);
        if (isSameCommit && isUntouched) return std::nullopt;
        // If the user has copied the folder, all files look changed. Their contents are then compared with
        // the ETag below. Without an ETag, a file of the same commit counts as current.
        if (isSameCommit && !remote.etag) return std::nullopt;
        if (isUntouched && localRecord->etag == remote.etag && remote.commitHash) {
            localCopy::writeDownloadMetadata(*remote.commitHash, *remote.etag, recordPath);
            return std::nullopt;
        }
    }
    if (!remote.commitHash || !remote.etag || !remote.size || remote.location.empty())
        throw EnvironmentError(EnvironmentError::Case::invalidMetadataError,
                               "File metadata must have been retrieved from server");

    const auto matchesEtag = [&] {
        if (hasSha256Etag) return localCopy::computeFileHash(localFile) == *remote.etag;
        // Without a record, a small file is simply downloaded again, unless all files are to be verified.
        if (!localRecord && !hub.verifiesFiles()) return false;
        // For small files, the hub uses Git's hash of the content as the ETag.
        return platform::ContentID{platform::ContentID::Kind::gitBlob, *remote.etag}.matches(
            localFile, platform::checkCancellation);
    };
    if (info && matchesEtag()) { // the local file is current
        localCopy::writeDownloadMetadata(*remote.commitHash, *remote.etag, recordPath);
        return std::nullopt;
    }
    const Path partialFilePrefix = localCopy::metadataFolder(repository) / relativeFilename;
    const std::string etagInName = platform::text::replacing(*remote.etag, "/", "%2F");
    const Path partialFile = partialFilePrefix.string() + "." + etagInName + std::string(incompleteSuffix);
    const Downloader downloader{
        .source = source(),
        .destination = partialFile, // stays there until the caller moves it
        .incompleteDestination = partialFile,
        .authToken = hub.hfToken(),
        .expectedSize = remote.size,
        .sha256 = hasSha256Etag ? remote.etag : std::nullopt,
    };
    downloader.download(progressHandler);
    removeOtherPartialFiles(partialFilePrefix, partialFile);
    return localCopy::NewFile{partialFile.lexically_relative(repository).string(), *remote.commitHash,
                              *remote.etag};
}

} // namespace tensyl
