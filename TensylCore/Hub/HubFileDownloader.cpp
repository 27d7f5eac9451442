#include "TensylCore/Hub/HubFileDownloader.h"

#include "Platform/Net/Http.h"
#include "Platform/Net/TransferLock.h"
#include "Platform/Net/Url.h"
#include "Platform/System/Files.h"
#include "Platform/Text/Numbers.h"
#include "Platform/Text/WhiteSpace.h"
#include "TensylCore/Hub/HubErrors.h"
#include "TensylCore/Hub/Mirror.h"

#include <utility>

namespace tensyl {

namespace files = platform::files;
using platform::Path;

namespace {

std::string normalizeEtag(std::string_view etag) {
    if (etag.starts_with("W/")) etag.remove_prefix(2);
    while (etag.starts_with('"')) etag.remove_prefix(1);
    while (etag.ends_with('"')) etag.remove_suffix(1);
    return std::string(etag);
}

} // namespace

FileMetadata FileMetadata::of(const platform::HttpResponse& response) {
    const auto& headers = response.headers;
    FileMetadata metadata;
    metadata.commitHash = headers.get("X-Repo-Commit");
    // A large file is served from elsewhere; the "linked" headers describe it, the others the reference to
    // it.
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

Path HubFileDownloader::download(const Downloader::ProgressHandler& progressHandler) const {
    const Path repository = hub.localRepoLocation(repo);
    const auto destination = files::joinedSafely(repository, relativeFilename);
    if (!destination)
        throw EnvironmentError(EnvironmentError::Case::fileWriteError,
                               "\"" + relativeFilename + "\" is no path inside the repository");
    const Path record = mirror::recordFile(repository, relativeFilename);

    const FileMetadata remote = FileMetadata::of(hub.httpHead(source()));
    enum class State { current, sameVersion, unknown };
    const auto state = [&] {
        const auto local = mirror::readDownloadMetadata(record);
        const auto info = files::info(*destination);
        if (!local || !info || info->size != remote.size.value_or(info->size)) return State::unknown;
        // The record speaks for the file as the download left it, if nothing has written it since.
        const bool isUntouched = info->modified - local->timestamp < 1;
        // A copied mirror is younger than its records: without a tag the commit has to be enough.
        if (remote.commitHash == local->commitHash && mirror::isCommitHash(local->commitHash) &&
            (isUntouched || !remote.etag))
            return State::current;
        return isUntouched && local->etag == remote.etag ? State::sameVersion : State::unknown;
    };
    if (state() == State::current) return *destination;
    if (!remote.commitHash || !remote.etag || !remote.size || remote.location.empty())
        throw EnvironmentError(EnvironmentError::Case::invalidMetadataError,
                               "File metadata must have been retrieved from server");

    // Another program may be at the same file; when it is done, there may be nothing left to do.
    const Path partial =
        mirror::metadataFolder(repository) /
        (relativeFilename + "." + platform::text::replacing(*remote.etag, "/", "%2F") + ".incomplete");
    files::createFolder(partial.parent_path());
    const platform::TransferLock lock(mirror::metadataFolder(repository) / (relativeFilename + ".lock"),
                                      [&, isFirst = true](std::optional<double> fraction) mutable {
                                          if (std::exchange(isFirst, false) && onWait) onWait();
                                          if (fraction) progressHandler(*fraction, std::nullopt);
                                      });
    const bool isHash = mirror::isSha256(*remote.etag);
    if (state() == State::unknown &&
        !(isHash && files::exists(*destination) && mirror::computeFileHash(*destination) == *remote.etag)) {
        Downloader{
            .source = source(),
            .destination = *destination,
            .incompleteDestination = partial,
            .authToken = hub.hfToken(),
            .expectedSize = remote.size,
            .sha256 = isHash ? remote.etag : std::nullopt,
        }
            .download([&](double fraction, std::optional<double> speed) {
                lock.report(fraction);
                progressHandler(fraction, speed);
            });
    }
    mirror::writeDownloadMetadata(*remote.commitHash, *remote.etag, record);
    return *destination;
}

} // namespace tensyl
