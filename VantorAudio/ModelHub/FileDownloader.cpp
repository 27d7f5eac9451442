#include "VantorAudio/ModelHub/FileDownloader.h"

#include "Platform/System/Date.h"
#include "Platform/System/Files.h"
#include "Platform/System/Folders.h"
#include "Platform/System/Random.h"
#include "Platform/Text/Forms.h"
#include "Platform/Text/Utf8.h"
#include "Platform/Text/WhiteSpace.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/ModelHub/HFClient.h"
#include "VantorAudio/ModelHub/RetryPolicy.h"

#include <fmt/format.h>

#include <algorithm>

namespace vantor::FileDownloader {

namespace files = platform::files;
using platform::HttpError;
using platform::HttpRequest;
using platform::HttpResponse;
using platform::Path;

namespace {

const AppLogger& logger() {
    static const AppLogger instance("DownloadUtils");
    return instance;
}

void requireNetwork(const char* operation, const std::string& name) {
    if (HFClient::offlineMode()) throw DownloadError::networkDisabled(fmt::format("{}({})", operation, name));
}

bool isSuccess(int status) { return status >= 200 && status <= 299; }

void requireSuccess(const HttpResponse& response, const char* activity, const std::string& name) {
    if (isSuccess(response.status)) return;
    if (response.status != 429 && response.status != 503)
        throw DownloadError::downloadFailed(name, response.status);
    const auto limited = DownloadError::rateLimited(response.status, fmt::format("{} {}", activity, name));
    if (const auto seconds = HFClient::retryAfter(response))
        throw RetryPolicy::RetryAfterHint(limited, *seconds);
    throw limited;
}

void refuseHTML(const HttpResponse& response, const std::string& path) {
    const std::string type = platform::text::lowercased(response.headers.get("Content-Type").value_or(""));
    if (type.find("text/html") != type.npos)
        throw DownloadError::invalidArtifact(path, "server returned Content-Type: " + type);
}

void refuseMarkup(std::string_view start, const std::string& path) {
    if (HFClient::looksLikeHTML(start))
        throw DownloadError::invalidArtifact(path, "response body begins with HTML markup");
}

/// The file that gathers the bytes, and beside it what tells whether the hub still has the same file.
struct PartialFile {
    Path data;
    Path validatorFile = Path(data) += ".etag";

    std::int64_t size() const {
        const auto info = files::info(data);
        return info ? std::int64_t(info->size) : 0;
    }
    std::string validator() const {
        const std::string text = files::readIfPresent(validatorFile).value_or("");
        if (!platform::utf8::isValid(text)) return "";
        return std::string(platform::text::trimmed(text, platform::text::Space::blanksAndBreaks));
    }
    void saveValidator(const HttpResponse& response) const {
        auto validator = response.headers.get("ETag");
        if (!validator || validator->starts_with("W/")) validator = response.headers.get("Last-Modified");
        try {
            files::remove(validatorFile);
            if (validator) files::write(validatorFile, *validator);
        } catch (const platform::FileError&) {
            // Without it an interrupted transfer starts over, no more.
        }
    }
    void clear() const {
        files::remove(data);
        files::remove(validatorFile);
    }
};

/// One attempt at one file.
class Transfer {
public:
    Transfer(const PartialFile& partial, const std::string& path, const Options& options, std::int64_t offset)
        : partial_(partial),
          path_(path),
          options_(options),
          offset_(offset),
          watchesForStalls_(options.config.minStallBytes >= 1 && options.config.stallWindow > 0) {}

    HttpResponse run(HttpRequest request) {
        const double window = options_.config.stallWindow;
        const bool silenceIsStall = watchesForStalls_ && window <= request.silenceSeconds;
        if (silenceIsStall) request.silenceSeconds = window;
        windowStart_ = platform::clocks::steadySeconds();
        try {
            const HttpResponse response = platform::HttpClient::shared().stream(
                request, {.onResponse = [this](const auto& answer) { return takeResponse(answer); },
                          .onData = [this](std::string_view piece) { return takeData(piece); }});
            if (file_) {
                file_->flushToDisk();
                file_->close();
            }
            return response;
        } catch (const HttpError& error) {
            if (silenceIsStall && error.kind == HttpError::Case::timedOut) stalled();
            throw;
        }
    }

private:
    bool takeResponse(const HttpResponse& response) {
        if (!isSuccess(response.status)) return true;
        const auto range = response.contentRange();
        if (response.status == 206) {
            if (response.headers.get("Content-Range") && (!range || std::int64_t(range->first) != offset_)) {
                partial_.clear();
                throw DownloadError::invalidArtifact(path_, "server sent another range than asked for");
            }
            file_.emplace(partial_.data, platform::File::Mode::write);
            file_->seek(std::uint64_t(offset_));
            written_ = offset_;
        } else {
            // Emptied before the new validator is there: it must never vouch for the old bytes.
            file_.emplace(partial_.data, platform::File::Mode::create);
            partial_.saveValidator(response);
        }
        if (range && range->total)
            expected_ = std::int64_t(*range->total);
        else if (response.contentLength)
            expected_ = written_ + std::int64_t(*response.contentLength);
        return true;
    }

    bool takeData(std::string_view piece) {
        if (!file_) return true; // an error's explanation
        file_->write(piece);
        written_ += std::int64_t(piece.size());
        if (options_.onProgress) options_.onProgress(written_, expected_);
        if (watchesForStalls_) checkStall();
        return true;
    }

    void checkStall() {
        const double now = platform::clocks::steadySeconds();
        if (now - windowStart_ < options_.config.stallWindow) return;
        if (written_ - writtenAtWindowStart_ < options_.config.minStallBytes) stalled();
        windowStart_ = now;
        writtenAtWindowStart_ = written_;
    }

    [[noreturn]] void stalled() const {
        logger().warning(fmt::format("Download of {} stalled (<{} bytes in {}s); cancelling for retry.",
                                     path_, options_.config.minStallBytes, int(options_.config.stallWindow)));
        throw DownloadError::stalled(path_, options_.config.stallWindow);
    }

    const PartialFile& partial_;
    const std::string& path_;
    const Options& options_;
    const std::int64_t offset_;
    const bool watchesForStalls_;
    std::optional<platform::File> file_;
    std::int64_t written_ = 0;
    std::int64_t expected_ = -1;
    std::int64_t writtenAtWindowStart_ = 0;
    double windowStart_ = 0;
};

bool isValid(const Path& file, const std::string& path, std::int64_t expectedSize) {
    try {
        validateDownloadedArtifact(file, nullptr, path, expectedSize);
        return true;
    } catch (const DownloadError&) {
        return false;
    }
}

void receive(HttpRequest request, const PartialFile& partial, const std::string& path, const Options& options,
             int attempt) {
    std::int64_t offset = partial.size();
    const std::string validator = partial.validator();
    const bool mayBeComplete = options.expectedSize >= 1 && offset >= options.expectedSize;
    if (offset > 0 && (validator.empty() || mayBeComplete)) {
        if (!validator.empty() && isValid(partial.data, path, options.expectedSize)) return;
        partial.clear();
        offset = 0;
    }
    if (offset > 0) {
        request.headers.set("Range", fmt::format("bytes={}-", offset));
        request.headers.set("If-Range", validator);
        logger().info(fmt::format("Resuming {} from byte {} (attempt {})", path, offset, attempt));
    }

    const HttpResponse response = Transfer(partial, path, options, offset).run(std::move(request));
    if (response.status == 416) {
        partial.clear();
        throw DownloadError::invalidArtifact(path, "server rejected resume range (416)");
    }
    requireSuccess(response, "downloading", path);
    try {
        validateDownloadedArtifact(partial.data, &response, path, options.expectedSize);
    } catch (const DownloadError&) {
        partial.clear();
        throw;
    }
}

} // namespace

Path download(const HttpRequest& request, const std::string& path, const Options& options) {
    const PartialFile partial{options.partialFile
                                  ? *options.partialFile
                                  : platform::folders::temporary() / (platform::uuid() + ".partial")};
    return RetryPolicy::withRetry(path, options.maxAttempts, options.minBackoff, logger(), [&](int attempt) {
        requireNetwork("download", path);
        receive(request, partial, path, options, attempt);
        files::remove(partial.validatorFile);
        return partial.data;
    });
}

std::string fetchData(const std::string& url, const std::string& description, int maxAttempts,
                      double minBackoff) {
    return RetryPolicy::withRetry(description, maxAttempts, minBackoff, logger(), [&](int) {
        requireNetwork("fetchFile", description);
        HttpResponse response = platform::HttpClient::shared().send(HFClient::request(url));
        requireSuccess(response, "fetching", description);
        refuseHTML(response, description);
        if (response.body.empty()) throw DownloadError::invalidArtifact(description, "empty file");
        refuseMarkup(response.body, description);
        return std::move(response.body);
    });
}

void validateDownloadedArtifact(const Path& file, const HttpResponse* response, const std::string& path,
                                std::int64_t expectedSize) {
    if (response) refuseHTML(*response, path);
    const auto info = files::info(file);
    if (!info || info->size == 0) throw DownloadError::invalidArtifact(path, "empty file");
    char start[512];
    const std::size_t size = platform::File(file, platform::File::Mode::read).read(start, sizeof start);
    refuseMarkup({start, size}, path);
    if (expectedSize >= 1 && info->size != std::uint64_t(expectedSize))
        throw DownloadError::invalidArtifact(
            path, fmt::format("size mismatch (expected {} bytes, got {})", expectedSize, info->size));
}

} // namespace vantor::FileDownloader
