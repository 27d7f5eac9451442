#include "TensylCore/Hub/Mirror.h"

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

#include <vector>

namespace tensyl::mirror {

namespace files = platform::files;
namespace text = platform::text;
using platform::Path;

namespace {

constexpr auto incompleteMark = ".incomplete";

bool isLowerCaseHex(std::string_view text, std::size_t digits) {
    return text.size() == digits && text.find_first_not_of("0123456789abcdef") == std::string_view::npos;
}

LocalDownloadFileMetadata parseRecord(std::string_view record) {
    const auto invalid = [](const char* reason) {
        return EnvironmentError(EnvironmentError::Case::invalidMetadataError, reason);
    };
    // Both halves of a CR LF end a line here.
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

std::set<std::string> awaitedFiles(const Path& repository, const std::string& folder) {
    const std::string mark = files::readIfPresent(repository / folder / incompleteMark).value_or("");
    std::set<std::string> names;
    for (const std::string_view name : text::split(mark, "\n"))
        if (!name.empty()) names.emplace(name);
    return names;
}

void setAwaitedFiles(const Path& repository, const std::string& folder, const std::set<std::string>& names) {
    const Path mark = repository / folder / incompleteMark;
    if (names.empty()) {
        files::remove(mark);
        return;
    }
    files::createFolder(mark.parent_path());
    files::write(mark, text::joined(std::vector<std::string>(names.begin(), names.end()), "\n"));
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
