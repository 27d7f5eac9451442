#include "TensylCore/Hub/Mirror.h"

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
#include <functional>

namespace tensyl::mirror {

namespace files = platform::files;
namespace text = platform::text;
using platform::Path;

namespace {

constexpr auto incompleteMark = ".incomplete";

bool isLowerCaseHex(std::string_view text, std::size_t digits) {
    return text.size() == digits && text.find_first_not_of("0123456789abcdef") == std::string_view::npos;
}

bool hasArrived(const Arrivals::value_type& file) { return !file.second.part.empty(); }

LocalDownloadFileMetadata parseRecord(std::string_view record) {
    const auto invalid = [](const char* reason) {
        return EnvironmentError(EnvironmentError::Case::invalidMetadataError, reason);
    };
    // Both characters of a CR LF count as a line break here.
    const std::string separated = text::replacing(record, "\r\n", "\n\n");
    const auto lines = text::lines(separated);
    if (lines.size() < 3) throw invalid("Metadata file is missing required fields");
    const auto field = [&](std::size_t index) {
        return std::string(text::trimmed(lines[index], text::Space::blanksAndBreaks));
    };
    const auto seconds = platform::numbers::parseDecimal(field(2), true);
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
    } catch (const EnvironmentError& error) {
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
        platform::numbers::shortest(platform::Date::now().secondsSince1970, /*wholeWithPoint=*/true);
    try {
        files::createFolder(record.parent_path());
        files::write(record, fmt::format("{}\n{}\n{}\n", commitHash, etag, now));
    } catch (const platform::FileError& error) {
        throw EnvironmentError(EnvironmentError::Case::fileWriteError,
                               "Failed to write metadata to " + record.string() + ": " + error.what());
    }
}

void takePlaces(const Path& repository, const Arrivals& arrivals) {
    for (const auto& [name, arrival] : arrivals) {
        const auto part = files::joinedSafely(repository, arrival.part);
        const auto place = files::joinedSafely(repository, name);
        if (!part || !place || !files::exists(*part)) continue;
        files::createFolder(place->parent_path());
        files::replace(*part, *place);
    }
    for (const auto& [name, arrival] : arrivals)
        writeDownloadMetadata(arrival.commitHash, arrival.etag, recordFile(repository, name));
}

Arrivals awaitedFiles(const Path& repository, const std::string& folder) {
    const std::string mark = files::readIfPresent(repository / folder / incompleteMark).value_or("");
    Arrivals awaited;
    for (const std::string_view line : text::split(mark, "\n")) {
        if (line.empty()) continue;
        auto fields = text::split(line, " ");
        fields.resize(4);
        const auto field = [&](std::size_t index) { return platform::Url::decoded(fields[index]); };
        awaited[field(0)] = {field(1), field(2), field(3)};
    }
    return awaited;
}

void setAwaitedFiles(const Path& repository, const std::string& folder, const Arrivals& awaited) {
    const Path mark = repository / folder / incompleteMark;
    if (awaited.empty()) {
        files::remove(mark);
        return;
    }
    std::string content;
    for (const auto& [name, arrival] : awaited) {
        for (const std::string& field : {name, arrival.part, arrival.commitHash, arrival.etag})
            content += platform::Url::encodedPath(field) + " ";
        content.back() = '\n';
    }
    files::createFolder(mark.parent_path());
    files::write(mark, content);
}

void takeInArrivals(const Path& repository, const std::string& folder) {
    Arrivals awaited = awaitedFiles(repository, folder), arrived = awaited;
    if (std::erase_if(awaited, hasArrived) == 0) return;
    std::erase_if(arrived, std::not_fn(hasArrived));
    takePlaces(repository, arrived);
    setAwaitedFiles(repository, folder, awaited);
}

void recover(const Path& repository, const std::string& folder) {
    try {
        if (std::ranges::none_of(awaitedFiles(repository, folder), hasArrived)) return;
        const platform::TransferLock lock(lockFile(repository, folder));
        takeInArrivals(repository, folder);
    } catch (const platform::Error&) {
        platform::checkCancellation(); // any other failure: the folder counts as incomplete
    }
}

Path lockFile(const Path& repository, const std::string& top) {
    return metadataFolder(repository) / (top + ".lock");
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

} // namespace tensyl::mirror
