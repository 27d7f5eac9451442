#include "TensylCore/Hub/Downloader.h"

#include "Platform/Net/Http.h"
#include "Platform/System/Files.h"
#include "Platform/Tasks/Task.h"
#include "TensylCore/Hub/HubErrors.h"
#include "Tests/Support/HttpServer.h"
#include "Tests/Support/Server.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace tensyl;
using platform::HttpError;
using test::HttpServer;
using testing::DoubleEq;
using testing::ElementsAre;
namespace files = platform::files;

namespace {

constexpr std::size_t mebibyte = 1024 * 1024;

/// Returns bytes without repetitions, so that a misplaced piece is noticed.
std::string content(std::size_t size) {
    std::string bytes(size, '\0');
    std::uint32_t state = 1;
    for (char& byte : bytes) byte = char((state = state * 1664525 + 1013904223) >> 24);
    return bytes;
}

class DownloaderTest : public testing::Test {
protected:
    Downloader downloader(std::optional<std::uint64_t> size) {
        return {.source = server.url("/file"),
                .destination = folder / "new/file",
                .incompleteDestination = partialFile,
                .expectedSize = size,
                .timeoutSeconds = 600}; // the machine may be busy
    }
    /// Downloads the file and records the progress reports.
    void run(const Downloader& downloader) {
        fractions.clear();
        reportsWithSpeed = 0;
        downloader.download([&](double fraction, std::optional<double> speed) {
            fractions.push_back(fraction);
            reportsWithSpeed += speed > 0;
        });
    }
    std::string result() const { return files::read(folder / "new/file"); }
    std::vector<std::string> requestedRanges() const {
        std::vector<std::string> ranges;
        for (const auto& request : server.requests()) ranges.push_back(request.header("range"));
        return ranges;
    }

    platform::TemporaryFolder folder;
    platform::Path partialFile = folder / "partial";
    HttpServer server;
    std::vector<double> fractions;
    int reportsWithSpeed = 0;
};

} // namespace

TEST_F(DownloaderTest, ReportsEachChunkAndMovesTheCompleteFile) {
    const std::string bytes = content(25 * mebibyte);
    server.on("/file", {.body = bytes});
    auto download = downloader(bytes.size());
    download.authToken = "secret";
    run(download);
    EXPECT_TRUE(result() == bytes);
    EXPECT_THAT(fractions, ElementsAre(0, DoubleEq(10.0 / 25), DoubleEq(20.0 / 25))) << "after every 10 MiB";
    EXPECT_EQ(reportsWithSpeed, 2);
    EXPECT_FALSE(files::exists(partialFile));
    EXPECT_EQ(server.requests().at(0).header("authorization"), "Bearer secret");

    // Without a known size no progress can be measured. An existing file is replaced.
    server.on("/file", {.body = "other"});
    run(downloader(std::nullopt));
    EXPECT_EQ(result(), "other");
    EXPECT_THAT(fractions, ElementsAre(0));
}

TEST_F(DownloaderTest, ResumesAndRetriesFromTheLastByteWritten) {
    const std::string bytes = content(30 * mebibyte);
    server.onSequence("/file",
                      {{.body = bytes, .cutAfter = 15 * mebibyte}, {.status = 502}, {.body = bytes}});
    files::write(partialFile, bytes.substr(0, 3 * mebibyte));
    run(downloader(bytes.size()));
    EXPECT_TRUE(result() == bytes);
    const auto from = [](std::size_t first) { return "bytes=" + std::to_string(first) + "-"; };
    EXPECT_THAT(requestedRanges(), ElementsAre(from(3 * mebibyte), from(18 * mebibyte), from(18 * mebibyte)));
    // There is a report after every 10 MiB, even if the transfer is interrupted in between.
    EXPECT_THAT(fractions, ElementsAre(DoubleEq(3.0 / 30), DoubleEq(13.0 / 30), DoubleEq(23.0 / 30)));
}

TEST_F(DownloaderTest, NeverMixesBytesOfDifferentFiles) {
    const std::string bytes = content(1000);
    const struct {
        const char* situation;
        std::string earlierBytes;
        HttpServer::Answer answer;
        std::size_t requestCount;
    } cases[] = {
        {"the server sends everything again", bytes.substr(0, 400), {.body = bytes, .ranges = false}, 1},
        {"the partial file is already complete", bytes, {.status = 416}, 0},
        {"the partial file is too long", bytes + "x", {.body = bytes}, 1},
    };
    for (const auto& [situation, earlierBytes, answer, requestCount] : cases) {
        SCOPED_TRACE(situation);
        const std::size_t earlierRequests = server.requests().size();
        server.on("/file", answer);
        files::write(partialFile, earlierBytes);
        run(downloader(bytes.size()));
        EXPECT_TRUE(result() == bytes);
        EXPECT_EQ(server.requests().size() - earlierRequests, requestCount);
    }

    // An answer with another range is refused, and the next attempt starts from the beginning.
    files::write(partialFile, bytes.substr(0, 400));
    server.onSequence(
        "/file",
        {{.status = 206, .headers = {{"Content-Range", "bytes 300-999/1000"}}, .body = bytes.substr(300)},
         {.body = bytes}});
    EXPECT_THROW(run(downloader(bytes.size())), HubClientError);
    run(downloader(bytes.size()));
    EXPECT_TRUE(result() == bytes);
    EXPECT_EQ(requestedRanges().back(), "");
}

TEST_F(DownloaderTest, WrongResponsesFailAndKeepThePartialFile) {
    const std::pair<const char*, HttpServer::Answer> cases[] = {
        {"status", {.status = 404, .body = "not found"}},
        {"too short", {.body = "abcdef"}},
        {"too long", {.body = "abcdefghijklmnop"}},
    };
    for (const auto& [fault, answer] : cases) {
        files::write(partialFile, "abc");
        server.on("/file", answer);
        try {
            run(downloader(/*size=*/10));
            ADD_FAILURE() << fault;
        } catch (const HubClientError& error) {
            EXPECT_EQ(error.kind, HubClientError::Case::unexpectedError) << fault;
        }
        EXPECT_TRUE(files::read(partialFile).starts_with("abc")) << fault;
        EXPECT_FALSE(files::exists(folder / "new/file")) << fault;
    }
}

const std::string letters = "abcdef"; // a short file

TEST_F(DownloaderTest, GivesUpAfterTheLastRetry) {
    server.on("/file", {.body = letters, .cutAfter = 1});
    auto download = downloader(letters.size());
    download.numRetries = 1;
    try {
        run(download);
        FAIL();
    } catch (const HttpError& error) {
        EXPECT_EQ(error.kind, HttpError::Case::connectionLost);
    }
    EXPECT_EQ(server.requests().size(), 2u);

    // If the server hangs up without an answer, there is no transfer to retry.
    server.on("/file", {.sendsNothing = true});
    EXPECT_THROW(run(downloader(letters.size())), HttpError);
    EXPECT_EQ(server.requests().size(), 3u);
}

TEST_F(DownloaderTest, CancellationEndsTransfersAndRetryDelays) {
    const HttpServer::Answer faults[] = {{.body = letters, .stallAfter = 3},
                                         {.body = letters, .cutAfter = 1}};
    for (const auto& answer : faults) {
        server.on("/file", answer);
        const std::size_t before = server.requests().size();
        platform::Task<> task([&] { run(downloader(letters.size())); });
        ASSERT_TRUE(server.waitForRequests(before + 1));
        test::waitUntil("the first bytes", [&] { return files::exists(partialFile); });
        task.cancel();
        EXPECT_THROW(task.value(), platform::CancellationError);
        EXPECT_EQ(server.requests().size(), before + 1);
        EXPECT_TRUE(files::exists(partialFile));
    }
}
