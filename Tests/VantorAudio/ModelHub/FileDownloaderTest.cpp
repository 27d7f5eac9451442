#include "VantorAudio/ModelHub/FileDownloader.h"
#include "Tests/Support/Failure.h"
#include "Tests/VantorAudio/ModelHub/HubTest.h"
#include "VantorAudio/ModelHub/DownloadError.h"
#include "VantorAudio/ModelHub/HFClient.h"
#include "VantorAudio/ModelHub/ModelHub.h"

#include <gmock/gmock.h>

#include <algorithm>

using namespace vantor;
using testing::HasSubstr;
namespace files = platform::files;

class FileDownloaderTest : public HubTest {
protected:
    const std::string bytes = [] { // the content of the file
        std::string text;
        for (int i = 0; i < 1000; ++i) text += char('a' + i % 23);
        return text;
    }();
    const platform::Path partial = root / "model.bin.partial";
    const platform::Path validator = root / "model.bin.partial.etag"; ///< version of the partial file
    FileDownloader::Options options{
        .expectedSize = 1000, .partialFile = partial, .maxAttempts = 2, .minBackoff = 0.001};

    /// Returns the file's content.
    std::string download() {
        earlierRequests_ = server.hub.requests().size();
        const auto request = HFClient::request(server.hub.url("/model.bin"));
        return files::read(FileDownloader::download(request, "model.bin", options));
    }
    /// Returns the requests of the latest download, without those of earlier ones.
    std::vector<test::HttpServer::Request> latestRequests() const {
        const auto all = server.hub.requests();
        return {all.begin() + std::ptrdiff_t(earlierRequests_), all.end()};
    }
    void writePartial(const std::string& content, const std::string& etag) {
        files::write(partial, content);
        files::write(validator, etag);
    }

private:
    std::size_t earlierRequests_ = 0;
};

constexpr auto failure = test::failure<DownloadError>;

TEST_F(FileDownloaderTest, ResumesAfterAnInterruption) {
    const std::vector<std::pair<std::string, std::string>> etag{{"ETag", "\"v1\""}};
    server.hub.onSequence(
        "/model.bin", {{.headers = etag, .body = bytes, .cutAfter = 500}, {.headers = etag, .body = bytes}});
    std::vector<std::int64_t> progress;
    options.onProgress = [&](std::int64_t written) { progress.push_back(written); };
    EXPECT_EQ(download(), bytes);
    ASSERT_EQ(latestRequests().size(), 2u);
    EXPECT_EQ(latestRequests()[1].header("range"), "bytes=500-");
    EXPECT_EQ(latestRequests()[1].header("if-range"), "\"v1\"");
    EXPECT_EQ(progress.back(), 1000);
    EXPECT_TRUE(std::is_sorted(progress.begin(), progress.end()));
    EXPECT_FALSE(files::exists(validator));
}

TEST_F(FileDownloaderTest, StartsOverIfTheFileHasChanged) {
    writePartial(std::string(500, 'x'), "\"old\"");
    server.hub.on("/model.bin", {.headers = {{"ETag", "\"new\""}}, .body = bytes});
    EXPECT_EQ(download(), bytes);
    EXPECT_EQ(latestRequests().size(), 1u);

    // Without a validator, nobody knows what the partial file belongs to.
    files::write(partial, std::string(500, 'x'));
    EXPECT_EQ(download(), bytes);
    EXPECT_EQ(latestRequests().at(0).header("range"), "") << "asks for the whole file";
}

TEST_F(FileDownloaderTest, APartialFileWithAllBytesNeedsNoRequest) {
    writePartial(bytes, "\"v1\"");
    EXPECT_EQ(download(), bytes);
    EXPECT_TRUE(latestRequests().empty());
    // A file that is too long is damaged, so the download starts over.
    writePartial(bytes + "more", "\"v1\"");
    server.hub.on("/model.bin", {.body = bytes});
    EXPECT_EQ(download(), bytes);
    EXPECT_EQ(latestRequests().at(0).header("range"), "");
}

TEST_F(FileDownloaderTest, RejectsWrongRanges) {
    options.expectedSize = 0; // unknown, so the size can't reveal the mistake
    const test::HttpServer::Answer wrongPart{
        .status = 206, .headers = {{"Content-Range", "bytes 400-999/1000"}}, .body = bytes.substr(400)};
    for (const auto& refused : {wrongPart, test::HttpServer::Answer{.status = 416}}) {
        writePartial(bytes.substr(0, 500), "\"v1\"");
        server.hub.onSequence("/model.bin", {refused, {.body = bytes}});
        EXPECT_EQ(download(), bytes);
        EXPECT_EQ(latestRequests().at(0).header("range"), "bytes=500-");
        EXPECT_EQ(latestRequests().at(1).header("range"), "");
    }
}

TEST_F(FileDownloaderTest, AnInterruptionNeverLeavesOldBytesUnderANewValidator) {
    writePartial(std::string(700, 'x'), "\"old\"");
    server.hub.on("/model.bin", {.headers = {{"ETag", "\"new\""}}, .body = bytes, .cutAfter = 300});
    options.maxAttempts = 1;
    EXPECT_THROW(download(), platform::HttpError);
    EXPECT_EQ(files::read(partial), bytes.substr(0, 300));
    EXPECT_EQ(files::read(validator), "\"new\"");
}

TEST_F(FileDownloaderTest, IgnoresWeakETags) {
    options.maxAttempts = 1;
    server.hub.on(
        "/model.bin",
        {.headers = {{"ETag", "W/\"v1\""}, {"Last-Modified", "yesterday"}}, .body = bytes, .cutAfter = 300});
    EXPECT_THROW(download(), platform::HttpError);
    EXPECT_EQ(files::read(validator), "yesterday");
}

TEST_F(FileDownloaderTest, RejectsInvalidContent) {
    const struct {
        test::HttpServer::Answer answer;
        std::string reason;
    } cases[] = {
        {{.headers = {{"Content-Type", "Text/HTML; charset=utf-8"}}, .body = bytes},
         "server returned Content-Type: text/html; charset=utf-8"},
        {{.body = " \n<!DOCTYPE html>" + bytes}, "response body begins with HTML markup"},
        {{.body = bytes.substr(1)}, "size mismatch (expected 1000 bytes, got 999)"},
        {{.body = ""}, "empty file"},
        {{.status = 503, .headers = {{"Retry-After", "0"}}},
         "Rate limited while downloading model.bin (HTTP 503)"},
        {{.status = 404}, "Failed to download model.bin: HTTP error 404"},
    };
    for (const auto& c : cases) {
        server.hub.on("/model.bin", c.answer);
        EXPECT_THAT(failure([&] { download(); }), HasSubstr(c.reason));
        EXPECT_FALSE(files::exists(partial));
        EXPECT_EQ(latestRequests().size(), c.answer.status == 404 ? 1u : 2u)
            << "only 404 isn't worth a retry";
    }
}

TEST_F(FileDownloaderTest, AbortsStalledAndSlowTransfers) {
    options.config.stallWindow = 0.2;
    options.config.minStallBytes = 600; // fewer bytes in 0.2 s count as a stall
    const std::vector<std::pair<std::string, std::string>> etag{{"ETag", "\"v1\""}};
    server.hub.onSequence("/model.bin",
                          {{.headers = etag, .body = bytes, .stallAfter = 100},
                           {.headers = etag, .body = bytes, .pieceBytes = 1, .pauseSeconds = 0.01},
                           {.headers = etag, .body = bytes}});
    options.maxAttempts = 20; // a busy machine may be as slow as a stalled server
    EXPECT_EQ(download(), bytes);
    ASSERT_GE(latestRequests().size(), 3u);
    EXPECT_EQ(latestRequests()[1].header("range"), "bytes=100-");
    EXPECT_TRUE(logged("Download of model.bin stalled (<600 bytes in 0s); cancelling for retry."));
}

TEST_F(FileDownloaderTest, DownloadsSmallFilesIntoMemory) {
    server.hub.onSequence("/vocab.json", {{.status = 500}, {.body = "{}"}});
    EXPECT_EQ(ModelHub::fetchFile(server.hub.url("/vocab.json"), "vocabulary", /*maxAttempts=*/2,
                                  /*minBackoff=*/0.001),
              "{}");
    EXPECT_EQ(server.hub.requests().at(0).header("authorization"), "Bearer secret");
    HFClient::setOfflineMode(true);
    EXPECT_THROW(ModelHub::fetchFile(server.hub.url("/vocab.json"), "vocabulary"), DownloadError);
    EXPECT_THAT(failure([&] { download(); }), HasSubstr("offline mode: download(model.bin) blocked"));
    HFClient::setOfflineMode(false);
    EXPECT_TRUE(latestRequests().empty()) << "the blocked download sent none";
}
