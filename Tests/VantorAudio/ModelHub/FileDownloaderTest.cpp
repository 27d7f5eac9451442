#include "VantorAudio/ModelHub/FileDownloader.h"
#include "Tests/VantorAudio/ModelHub/HubTest.h"
#include "VantorAudio/ModelHub/DownloadError.h"
#include "VantorAudio/ModelHub/HFClient.h"
#include "VantorAudio/ModelHub/ModelHub.h"

#include <gmock/gmock.h>

#include <algorithm>

using namespace vantor;
using testing::HasSubstr;
namespace files = platform::files;

class FileDownloader : public HubTest {
protected:
    const std::string bytes = [] {
        std::string text;
        for (int i = 0; i < 1000; ++i) text += char('a' + i % 23);
        return text;
    }();
    const platform::Path partial = root / "model.bin.partial", validator = root / "model.bin.partial.etag";
    vantor::FileDownloader::Options options{
        .expectedSize = 1000, .partialFile = partial, .maxAttempts = 2, .minBackoff = 0.001};
    std::vector<test::HttpServer::Request> requests;

    std::string download() {
        const std::size_t before = server.hub.requests().size();
        const auto request = HFClient::request(server.hub.url("/model.bin"));
        const auto remember = [&] {
            requests = server.hub.requests();
            requests.erase(requests.begin(), requests.begin() + std::ptrdiff_t(before));
        };
        try {
            const std::string text =
                files::read(vantor::FileDownloader::download(request, "model.bin", options));
            remember();
            return text;
        } catch (const DownloadError& error) {
            remember();
            return error.what();
        }
    }
    void writePartial(const std::string& content, const std::string& tag) {
        files::write(partial, content);
        files::write(validator, tag);
    }
};

TEST_F(FileDownloader, ResumesAfterAnInterruption) {
    const std::vector<std::pair<std::string, std::string>> tag{{"ETag", "\"v1\""}};
    server.hub.onSequence(
        "/model.bin", {{.headers = tag, .body = bytes, .cutAfter = 500}, {.headers = tag, .body = bytes}});
    std::vector<std::int64_t> progress;
    options.onProgress = [&](std::int64_t written) { progress.push_back(written); };
    EXPECT_EQ(download(), bytes);
    ASSERT_EQ(requests.size(), 2u);
    EXPECT_EQ(requests[1].header("range"), "bytes=500-");
    EXPECT_EQ(requests[1].header("if-range"), "\"v1\"");
    EXPECT_EQ(progress.back(), 1000);
    EXPECT_TRUE(std::is_sorted(progress.begin(), progress.end()));
    EXPECT_FALSE(files::exists(validator));
}

TEST_F(FileDownloader, StartsOverIfTheFileHasChanged) {
    writePartial(std::string(500, 'x'), "\"old\"");
    server.hub.on("/model.bin", {.headers = {{"ETag", "\"new\""}}, .body = bytes});
    EXPECT_EQ(download(), bytes);
    EXPECT_EQ(requests.size(), 1u);

    // Without a validator, nobody knows what the partial file belongs to.
    files::write(partial, std::string(500, 'x'));
    EXPECT_EQ(download(), bytes);
    EXPECT_EQ(requests.at(0).header("range"), "");
}

TEST_F(FileDownloader, ACompletePartialFileNeedsNoRequest) {
    writePartial(bytes, "\"v1\"");
    EXPECT_EQ(download(), bytes);
    EXPECT_TRUE(requests.empty());
    writePartial(bytes + "more", "\"v1\"");
    server.hub.on("/model.bin", {.body = bytes});
    EXPECT_EQ(download(), bytes);
    EXPECT_EQ(requests.at(0).header("range"), "");
}

TEST_F(FileDownloader, RejectsWrongRanges) {
    options.expectedSize = 0; // no size to reveal the mistake
    const test::HttpServer::Answer wrongPart{
        .status = 206, .headers = {{"Content-Range", "bytes 400-999/1000"}}, .body = bytes.substr(400)};
    for (const auto& refused : {wrongPart, test::HttpServer::Answer{.status = 416}}) {
        writePartial(bytes.substr(0, 500), "\"v1\"");
        server.hub.onSequence("/model.bin", {refused, {.body = bytes}});
        EXPECT_EQ(download(), bytes);
        EXPECT_EQ(requests.at(0).header("range"), "bytes=500-");
        EXPECT_EQ(requests.at(1).header("range"), "");
    }
}

TEST_F(FileDownloader, AnInterruptionNeverLeavesOldBytesUnderANewValidator) {
    writePartial(std::string(700, 'x'), "\"old\"");
    server.hub.on("/model.bin", {.headers = {{"ETag", "\"new\""}}, .body = bytes, .cutAfter = 300});
    options.maxAttempts = 1;
    EXPECT_THROW(download(), platform::HttpError);
    EXPECT_EQ(files::read(partial), bytes.substr(0, 300));
    EXPECT_EQ(files::read(validator), "\"new\"");
}

TEST_F(FileDownloader, IgnoresWeakETags) {
    options.maxAttempts = 1;
    server.hub.on(
        "/model.bin",
        {.headers = {{"ETag", "W/\"v1\""}, {"Last-Modified", "yesterday"}}, .body = bytes, .cutAfter = 300});
    EXPECT_THROW(download(), platform::HttpError);
    EXPECT_EQ(files::read(validator), "yesterday");
}

TEST_F(FileDownloader, RejectsInvalidContent) {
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
        EXPECT_THAT(download(), HasSubstr(c.reason));
        EXPECT_FALSE(files::exists(partial));
        EXPECT_EQ(requests.size(), c.answer.status == 404 ? 1u : 2u);
    }
}

TEST_F(FileDownloader, AbortsStalledAndSlowTransfers) {
    options.config.stallWindow = 0.2;
    options.config.minStallBytes = 600;
    const std::vector<std::pair<std::string, std::string>> tag{{"ETag", "\"v1\""}};
    server.hub.onSequence("/model.bin",
                          {{.headers = tag, .body = bytes, .stallAfter = 100},
                           {.headers = tag, .body = bytes, .pieceBytes = 1, .pauseSeconds = 0.01},
                           {.headers = tag, .body = bytes}});
    options.maxAttempts = 20; // a busy machine may be as slow as a stalled server
    EXPECT_EQ(download(), bytes);
    ASSERT_GE(requests.size(), 3u);
    EXPECT_EQ(requests[1].header("range"), "bytes=100-");
    EXPECT_TRUE(logged("Download of model.bin stalled (<600 bytes in 0s); cancelling for retry."));
}

TEST_F(FileDownloader, DownloadsSmallFilesIntoMemory) {
    server.hub.onSequence("/vocab.json", {{.status = 500}, {.body = "{}"}});
    EXPECT_EQ(ModelHub::fetchFile(server.hub.url("/vocab.json"), "vocabulary", 2, 0.001), "{}");
    EXPECT_EQ(server.hub.requests().at(0).header("authorization"), "Bearer secret");
    HFClient::setOfflineMode(true);
    EXPECT_THROW(ModelHub::fetchFile(server.hub.url("/vocab.json"), "vocabulary"), DownloadError);
    EXPECT_THAT(download(), HasSubstr("offline mode: download(model.bin) blocked"));
    HFClient::setOfflineMode(false);
    EXPECT_TRUE(requests.empty());
}
