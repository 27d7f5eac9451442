#include "TensylCore/Hub/LocalCopy.h"

#include "Platform/Net/TransferLock.h"
#include "Platform/Net/Url.h"
#include "Platform/System/Digest.h"
#include "Platform/System/Files.h"
#include "Platform/System/Log.h"
#include "Platform/Tasks/Cancellation.h"
#include "Platform/Text/Numbers.h"
#include "Platform/Text/Utf8.h"
#include "Platform/Text/WhiteSpace.h"
#include "TensylCore/Hub/HubErrors.h"

#include <fmt/format.h>

#include <algorithm>

namespace tensyl::localCopy {

namespace files = platform::files;
namespace text = platform::text;
using platform::Path;

namespace {

constexpr auto incompleteMarker = ".incomplete";

bool isLowerCaseHex(std::string_view text, std::size_t digits) {
    return text.size() == digits && text.find_first_not_of("0123456789abcdef") == std::string_view::npos;
}

bool isDownloaded(const NewFiles::value_type& file) { return !file.second.temporaryPath.empty(); }

LocalDownloadFileMetadata parseRecord(std::string_view record) {
    const auto invalid = [](const char* reason) {
        return EnvironmentError(EnvironmentError::Case::invalidMetadataError, reason);
    };
    // "\r" and "\n" each end a line, so a record with "\r\n" has empty lines, which make it invalid.
    const std::string separated = text::replacing(record, "\r\n", "\n\n");
    const auto lines = text::lines(separated);
    // The three lines are the commit, the ETag and the time of the download.
    if (lines.size() < 3) throw invalid("Metadata file is missing required fields");
    const auto field = [&](std::size_t index) {
        return std::string(text::trimmed(lines[index], text::Space::blanksAndBreaks));
    };
    const auto seconds = platform::numbers::parseDecimal(field(2), /*allowPlus=*/true);
    if (!seconds) throw invalid("Invalid timestamp format");
    return {field(0), field(1), {*seconds}};
}

} // namespace

Path metadataFolder(const Path& repository) { return repository / ".cache/huggingface/download"; }

Path recordFile(const Path& repository, std::string_view file) {
    return metadataFolder(repository) / (std::string(file) + ".metadata");
}

std::optional<LocalDownloadFileMetadata> readDownloadMetadata(const Path& record) {
    if (!files::exists(record)) return std::nullopt;
    const char* kind = "Error reading";
    std::string reason;
    try {
        const std::string content = files::read(record);
        if (platform::utf8::isValid(content)) return parseRecord(content);
        reason = "not valid UTF-8";
    } catch (const EnvironmentError& error) { // from `parseRecord`
        kind = "Invalid";
        reason = error.what();
    } catch (const platform::FileError& error) {
        reason = error.what();
    }
    platform::log(platform::LogLevel::error, "com.tensyl.tensylcore", "HubApi",
                  fmt::format("{} metadata file {}: {}. Removing it from disk and continuing.", kind,
                              platform::Url::ofFile(record.string()), reason));
    try {
        files::remove(record);
    } catch (const platform::FileError& error) {
        throw EnvironmentError(EnvironmentError::Case::invalidMetadataError,
                               std::string("Could not remove corrupted metadata file: ") + error.what());
    }
    return std::nullopt;
}

void writeDownloadMetadata(std::string_view commitHash, std::string_view etag, const Path& record) {
    const std::string now =
        platform::numbers::toText(platform::Date::now().secondsSince1970, /*keepsPointZero=*/true);
    try {
        files::createFolder(record.parent_path());
        files::write(record, fmt::format("{}\n{}\n{}\n", commitHash, etag, now));
    } catch (const platform::FileError& error) {
        throw EnvironmentError(EnvironmentError::Case::fileWriteError,
                               "Failed to write metadata to " + record.string() + ": " + error.what());
    }
}

void moveIntoPlace(const Path& repository, const NewFiles& newFiles) {
    for (const auto& [name, newFile] : newFiles) {
        const auto temporaryPath = files::joinedSafely(repository, newFile.temporaryPath);
        const auto destination = files::joinedSafely(repository, name);
        if (!temporaryPath || !destination) continue; // a path leads out of the repository
        // If an earlier attempt was interrupted, the file may already have been moved.
        if (!files::exists(*temporaryPath)) continue;
        files::createFolder(destination->parent_path());
        files::replace(*temporaryPath, *destination);
    }
    for (const auto& [name, newFile] : newFiles)
        if (files::joinedSafely(repository, name))
            writeDownloadMetadata(newFile.commitHash, newFile.etag, recordFile(repository, name));
}

NewFiles pendingFiles(const Path& repository, const std::string& folder) {
    const std::string marker = files::readIfPresent(repository / folder / incompleteMarker).value_or("");
    NewFiles pending;
    for (const std::string_view line : text::split(marker, "\n")) {
        if (line.empty()) continue;
        // A line contains the file's final path, its temporary path, its commit and its ETag.
        auto fields = text::split(line, " ");
        fields.resize(4);
        const auto field = [&](std::size_t index) { return platform::Url::decoded(fields[index]); };
        pending[field(0)] = {field(1), field(2), field(3)};
    }
    return pending;
}

void setPendingFiles(const Path& repository, const std::string& folder, const NewFiles& pending) {
    const Path marker = repository / folder / incompleteMarker;
    if (pending.empty()) {
        files::remove(marker);
        return;
    }
    std::string content;
    for (const auto& [name, newFile] : pending) {
        for (const std::string& field : {name, newFile.temporaryPath, newFile.commitHash, newFile.etag})
            content += platform::Url::encodedPath(field) + " ";
        content.back() = '\n';
    }
    files::createFolder(marker.parent_path());
    files::write(marker, content);
}

void installPendingFiles(const Path& repository, const std::string& folder) {
    NewFiles downloaded, missing;
    for (const auto& file : pendingFiles(repository, folder)) {
        if (isDownloaded(file))
            downloaded.insert(file);
        else
            missing.insert(file);
    }
    if (downloaded.empty()) return;
    moveIntoPlace(repository, downloaded);
    setPendingFiles(repository, folder, missing);
}

void finishInterruptedInstall(const Path& repository, const std::string& folder) {
    try {
        if (std::ranges::none_of(pendingFiles(repository, folder), isDownloaded)) return;
        const platform::TransferLock lock(lockFile(repository, folder));
        installPendingFiles(repository, folder);
    } catch (const platform::Error&) {
        platform::checkCancellation(); // throws again if the failure was a cancellation
    }
}

Path lockFile(const Path& repository, const std::string& topLevelName) {
    return metadataFolder(repository) / (topLevelName + ".lock");
}

bool isSha256(std::string_view text) { return isLowerCaseHex(text, 64); }
bool isCommitHash(std::string_view text) { return isLowerCaseHex(text, 40); }

std::string computeFileHash(const Path& path) {
    auto file = [&] {
        try {
            return platform::File(path, platform::File::Mode::read);
        } catch (const platform::FileError&) {
            throw HubClientError(HubClientError::Case::fileNotFound, path.filename().string());
        }
    }();
    platform::Digest digest(platform::Digest::Kind::sha256);
    digest.update(file, platform::checkCancellation);
    return digest.finishHex();
}

} // namespace tensyl::localCopy
