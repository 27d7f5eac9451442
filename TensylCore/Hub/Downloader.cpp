#include "TensylCore/Hub/Downloader.h"

#include "Platform/Net/Http.h"
#include "Platform/System/Date.h"
#include "Platform/System/Files.h"
#include "Platform/Tasks/Cancellation.h"
#include "TensylCore/Hub/HubErrors.h"

#include <algorithm>
#include <string_view>

namespace tensyl {

using platform::HttpError;
using platform::HttpResponse;

namespace {

constexpr std::size_t chunkBytes = 10 * 1024 * 1024;
constexpr int retriesAfterChunk = 5;

/// Where the answer's first byte belongs in the whole file; nothing for an answer that doesn't tell.
std::optional<std::uint64_t> startOf(const HttpResponse& response) {
    if (response.status != 206) return 0;
    const auto range = response.contentRange();
    return range ? std::optional(range->first) : std::nullopt;
}

class Transfer {
public:
    Transfer(const Downloader& download, const Downloader::ProgressHandler& progressHandler)
        : download_(download),
          progressHandler_(progressHandler),
          file_(download.incompleteDestination, platform::File::Mode::write),
          written_(file_.size()) {}

    void run() {
        if (download_.expectedSize && written_ > *download_.expectedSize) startOver();
        progressHandler_(fractionDone(), std::nullopt);
        // A complete file that was never moved needs no request, and would get an error for one.
        if (written_ != download_.expectedSize) receiveWithRetries();
        if (download_.expectedSize && written_ != *download_.expectedSize) throw unexpected();
        file_.flushToDisk();
        file_.close();
    }

private:
    static HubClientError unexpected() { return HubClientError(HubClientError::Case::unexpectedError); }

    void startOver() {
        file_.truncate(0);
        written_ = 0;
    }

    double fractionDone() const {
        const std::uint64_t expected = download_.expectedSize.value_or(0);
        return expected > 0 ? double(written_) / double(expected) : 0;
    }

    void receiveWithRetries() {
        retries_ = download_.numRetries;
        while (true) {
            bool answered = false;
            try {
                return receive(answered);
            } catch (const HttpError& error) {
                if (!answered || retries_ <= 0 || error.kind == HttpError::Case::cancelled) throw;
                --retries_;
            }
            platform::sleepSeconds(1);
        }
    }

    void receive(bool& answered) {
        platform::HttpRequest request{.url = download_.source, .silenceSeconds = download_.timeoutSeconds};
        if (!download_.authToken.empty())
            request.headers.set("Authorization", "Bearer " + download_.authToken);
        if (written_ > 0) request.headers.set("Range", "bytes=" + std::to_string(written_) + "-");

        chunk_.clear();
        platform::HttpClient::shared().stream(request, {.onResponse =
                                                            [&](const HttpResponse& response) {
                                                                answered = true;
                                                                takeResponse(response);
                                                                return true;
                                                            },
                                                        .onData =
                                                            [&](std::string_view piece) {
                                                                takeData(piece);
                                                                return true;
                                                            }});
        writeChunk();
    }

    void takeResponse(const HttpResponse& response) {
        if (response.status < 200 || response.status > 299) throw unexpected();
        const auto start = startOf(response);
        if (start != written_) {
            // Not the part that was asked for. The whole file is as good, anything else is not.
            startOver();
            if (start != 0) throw unexpected();
        }
        file_.seek(written_);
        measuredFrom_ = platform::clocks::steadySeconds();
    }

    void takeData(std::string_view piece) {
        if (download_.expectedSize && piece.size() > *download_.expectedSize - written_ - chunk_.size())
            throw unexpected();
        while (!piece.empty()) {
            const std::size_t size = std::min(piece.size(), chunkBytes - chunk_.size());
            chunk_ += piece.substr(0, size);
            piece.remove_prefix(size);
            if (chunk_.size() == chunkBytes) completeChunk();
        }
    }

    void completeChunk() {
        writeChunk();
        retries_ = retriesAfterChunk;
        if (!download_.expectedSize) return;
        const double now = platform::clocks::steadySeconds();
        const double elapsed = now - measuredFrom_;
        progressHandler_(fractionDone(), elapsed > 0 ? std::optional(chunkBytes / elapsed) : std::nullopt);
        measuredFrom_ = now;
    }

    void writeChunk() {
        file_.write(chunk_);
        written_ += chunk_.size();
        chunk_.clear();
    }

    const Downloader& download_;
    const Downloader::ProgressHandler& progressHandler_;
    platform::File file_;
    std::uint64_t written_;
    std::string chunk_;
    int retries_ = 0;
    double measuredFrom_ = 0;
};

} // namespace

void Downloader::download(const ProgressHandler& progressHandler) const {
    try {
        platform::files::createFolder(incompleteDestination.parent_path());
        Transfer(*this, progressHandler).run();
        platform::checkCancellation();
        platform::files::createFolder(destination.parent_path());
        platform::files::replace(incompleteDestination, destination);
    } catch (const platform::CancellationError&) {
        throw HttpError(HttpError::Case::cancelled); // the same, whatever it waited for
    }
}

} // namespace tensyl
