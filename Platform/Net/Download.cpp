#include "Platform/Net/Download.h"

#include "Platform/System/Date.h"
#include "Platform/System/Files.h"
#include "Platform/Tasks/Cancellation.h"

#include <algorithm>
#include <utility>

namespace platform {

namespace {

using Case = DownloadFailure::Case;

std::string lowercased(std::string text) {
    for (char& c : text)
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    return text;
}

/// Throws the error for an empty file, or for a web page instead of the file.
[[noreturn]] void throwNotAFile(std::string_view start) {
    throw DownloadFailure(Case::invalid,
                          start.empty() ? "empty file" : "response body begins with HTML markup");
}

/// The partial file and, in a file next to it, the version that it belongs to.
class PartialFile {
public:
    explicit PartialFile(const Download& download)
        : path_(download.partialFile),
          validatorFile_(Path(path_) += ".etag"),
          isVersionInFileName_(download.isVersionInFileName) {}

    std::uint64_t size() const {
        const auto info = files::info(path_);
        return info ? info->size : 0;
    }
    /// Returns what identifies the version of the remote file to which the partial file belongs: the server's
    /// tag for it, or its date. Empty if unknown.
    std::string validator() const {
        if (isVersionInFileName_) return "";
        std::string text = files::readIfPresent(validatorFile_).value_or("");
        text.erase(text.find_last_not_of(" \t\r\n") + 1);
        // Text that is invalid in a header wasn't written by this program.
        const bool isValid =
            std::all_of(text.begin(), text.end(), [](unsigned char c) { return c >= ' ' && c != 0x7f; });
        return isValid ? text : "";
    }
    void saveValidator(const HttpResponse& response) const {
        if (isVersionInFileName_) return;
        auto validator = response.headers.get("ETag");
        // A tag that begins with "W/" is weak: versions with slightly different bytes may share it.
        if (!validator || validator->starts_with("W/")) validator = response.headers.get("Last-Modified");
        try {
            files::remove(validatorFile_);
            if (validator) files::write(validatorFile_, *validator);
        } catch (const FileError&) {
            // Without the validator, an interrupted download just starts over.
        }
    }
    void clear() const {
        files::remove(path_);
        files::remove(validatorFile_);
    }
    void complete() const { files::remove(validatorFile_); }

private:
    const Path& path_;
    const Path validatorFile_;
    const bool isVersionInFileName_;
};

/// One request and its answer.
class Transfer {
public:
    Transfer(const Download& download, const PartialFile& partial, std::uint64_t offset)
        : download_(download),
          partial_(partial),
          offset_(offset),
          watchesForStalls_(download.minStallBytes > 0 && download.stallWindow > 0) {}

    void run(HttpRequest request) {
        // If no data arrives at all, checkStall() isn't called. The request's own timeout has to notice that.
        const bool timeoutIsStall = watchesForStalls_ && download_.stallWindow <= request.idleTimeoutSeconds;
        if (timeoutIsStall) request.idleTimeoutSeconds = download_.stallWindow;
        windowStart_ = clocks::steadySeconds();
        HttpClient::Receiver receiver;
        receiver.onResponse = [this](const HttpResponse& answer) {
            handleResponse(answer);
            return true;
        };
        receiver.onData = [this](std::string_view piece) {
            handleData(piece);
            return true;
        };
        try {
            HttpClient::shared().stream(request, receiver);
        } catch (const HttpError& error) {
            if (timeoutIsStall && error.kind == HttpError::Case::timedOut) throwStalled();
            throw;
        }
        if (hasWrongSize()) throwWrongSize(/*bodyStart=*/""); // handleData() throws only if there is a body
        file_->flushToDisk();
        file_->close();
        // Without an announced length, the end looks the same as a lost connection.
        if (download_.expectedSize && written_ != *download_.expectedSize)
            throw HttpError(HttpError::Case::connectionLost, "too short");
    }

private:
    void handleResponse(const HttpResponse& answer) {
        if (answer.status == 416) {
            partial_.clear();
            throw DownloadFailure(Case::invalid, "server rejected resume range (416)");
        }
        if (answer.status < 200 || answer.status > 299)
            throw DownloadFailure(Case::status, "HTTP error " + std::to_string(answer.status), answer);
        // A public Wi-Fi that wants a sign-in answers with its own page, which mustn't replace the partial
        // file. If a length is announced, hasWrongSize() notices it, too.
        const std::string type = lowercased(answer.headers.get("Content-Type").value_or(""));
        if ((download_.refusesWebPages || !answer.contentLength) && type.find("text/html") != type.npos)
            throw DownloadFailure(Case::invalid, "server returned Content-Type: " + type);

        // With the status 206, the answer is only the requested part. Otherwise, it's the whole file.
        if (answer.status == 206) {
            const auto range = answer.contentRange();
            if (!range || range->first != offset_) {
                partial_.clear();
                throw DownloadFailure(Case::invalid, "server sent a different range than requested");
            }
            if (answer.contentLength) announcedSize_ = offset_ + *answer.contentLength;
            if (range->total) announcedSize_ = range->total;
            if (hasWrongSize()) return; // handleData() throws
            file_.emplace(download_.partialFile, File::Mode::write);
            file_->seek(offset_);
            written_ = offset_;
        } else {
            announcedSize_ = answer.contentLength;
            if (hasWrongSize()) return; // handleData() throws
            // Truncate the file before saving the new validator, which must never vouch for the old bytes.
            file_.emplace(download_.partialFile, File::Mode::create);
            partial_.saveValidator(answer);
        }
        writtenAtWindowStart_ = written_;
        if (download_.onProgress) download_.onProgress(written_);
    }

    void handleData(std::string_view piece) {
        if (hasWrongSize()) throwWrongSize(piece);
        if (download_.expectedSize && piece.size() > *download_.expectedSize - written_) {
            // The partial file belongs to a longer file. It may already have the expected size and would seem
            // complete.
            partial_.clear();
            throwSizeMismatch(written_ + piece.size());
        }
        file_->write(piece);
        written_ += piece.size();
        if (download_.onProgress) download_.onProgress(written_);
        if (watchesForStalls_) checkStall();
    }

    /// Returns whether the server has announced another size than expected. If so, the partial file is kept,
    /// and the error waits for the first piece of the body, which may be a web page that tells the reason.
    bool hasWrongSize() const {
        return announcedSize_ && download_.expectedSize && announcedSize_ != download_.expectedSize;
    }
    [[noreturn]] void throwWrongSize(std::string_view bodyStart) const {
        const bool isEmpty = announcedSize_ == 0u;
        if (download_.refusesWebPages && (isEmpty || looksLikeWebPage(bodyStart))) throwNotAFile(bodyStart);
        throwSizeMismatch(*announcedSize_);
    }
    [[noreturn]] void throwSizeMismatch(std::uint64_t size) const {
        throw DownloadFailure(Case::invalid, "size mismatch (expected " +
                                                 std::to_string(*download_.expectedSize) + " bytes, got " +
                                                 std::to_string(size) + ")");
    }

    void checkStall() {
        const double now = clocks::steadySeconds();
        if (now - windowStart_ < download_.stallWindow) return;
        if (written_ - writtenAtWindowStart_ < download_.minStallBytes) throwStalled();
        windowStart_ = now;
        writtenAtWindowStart_ = written_;
    }
    [[noreturn]] static void throwStalled() {
        throw DownloadFailure(Case::stalled, "no meaningful progress");
    }

    const Download& download_;
    const PartialFile& partial_;
    const std::uint64_t offset_;
    const bool watchesForStalls_;
    std::optional<File> file_;
    std::uint64_t written_ = 0;
    std::optional<std::uint64_t> announcedSize_;
    /// The current period of `Download::stallWindow` seconds, in which enough data must arrive.
    double windowStart_ = 0;
    std::uint64_t writtenAtWindowStart_ = 0;
};

/// Throws if the file is empty, or a sign-in form or an error page in HTML or XML.
void refuseWebPage(const Path& file) {
    char start[512];
    const std::size_t size = File(file, File::Mode::read).read(start, sizeof start);
    if (size == 0 || looksLikeWebPage({start, size})) throwNotAFile({start, size});
}

} // namespace

bool isBlockedByNetwork(const HttpResponse& answer) {
    // Forbidden, sign-in to the proxy required, blocked for legal reasons, sign-in to the network required.
    constexpr int statuses[] = {403, 407, 451, 511};
    return std::ranges::count(statuses, answer.status) &&
           lowercased(answer.headers.get("Content-Type").value_or("")).starts_with("text/html");
}

bool looksLikeWebPage(std::string_view start) {
    const auto first = start.find_first_not_of(" \t\r\n\v\f");
    if (first == std::string_view::npos) return false;
    const std::string text = lowercased(std::string(start.substr(first, 16)));
    return text.starts_with("<!doctype html") || text.starts_with("<html") || text.starts_with("<?xml");
}

void Download::run() const {
    const PartialFile partial(*this);
    for (bool hasRetried = false;;) {
        std::uint64_t offset = partial.size();
        const std::string validator = partial.validator();
        // The checksum in `content` will verify the whole file.
        const bool canResume = isVersionInFileName || !validator.empty() || content;
        if (offset > 0 && (!canResume || (expectedSize && offset > *expectedSize))) {
            partial.clear();
            offset = 0;
        }
        // A complete file needs no request, which would only result in an error.
        const bool wasComplete = offset > 0 && offset == expectedSize;
        if (expectedSize == 0u) {
            File(partialFile, File::Mode::create).close();
        } else if (!wasComplete) {
            HttpRequest rest = request;
            if (offset > 0) {
                rest.headers.set("Range", "bytes=" + std::to_string(offset) + "-");
                if (!validator.empty()) rest.headers.set("If-Range", validator);
            }
            try {
                Transfer(*this, partial, offset).run(std::move(rest));
            } catch (const FileError& error) {
                // Frees the full disk at once. Other data couldn't be saved either, and may be more
                // important.
                if (error.kind == FileError::Case::noSpace) partial.clear();
                throw;
            }
        }

        try {
            if (refusesWebPages) refuseWebPage(partialFile);
            if (content && !content->matches(partialFile, checkCancellation))
                throw DownloadFailure(Case::content, "checksum mismatch");
            return partial.complete();
        } catch (const DownloadFailure& failure) {
            partial.clear();
            // The file was left by an earlier attempt, so download it again.
            if (wasComplete) continue;
            if (failure.kind != Case::content || hasRetried) throw;
            hasRetried = true;
        }
    }
}

} // namespace platform
