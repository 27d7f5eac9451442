#include "Platform/Net/Download.h"

#include "Platform/Net/TransferLock.h"
#include "Platform/System/Files.h"
#include "Platform/Tasks/Stream.h"
#include "Platform/Tasks/Task.h"
#include "Tests/Support/HttpServer.h"
#include "Tests/Support/Namespaces.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace platform;
using test::HttpServer;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

class DownloadTest : public testing::Test {
protected:
    const std::string bytes = [] {
        std::string text;
        for (int i = 0; i < 1000; ++i) text += char('a' + i % 23);
        return text;
    }();
    const TemporaryFolder folder;
    const Path partial = folder / "part", validator = folder / "part.etag";
    HttpServer server;
    const std::pair<std::string, std::string> tag{"ETag", "\"v1\""};
    Download download{.request = {.url = server.url("/file")}, .partialFile = partial, .expectedSize = 1000};

    /// Returns the final content of the partial file, or the error message.
    std::string run() {
        try {
            download.run();
            return files::read(partial);
        } catch (const platform::Error& error) {
            return error.what();
        }
    }
    /// Returns the range that each request asked for, and its condition, if any: "bytes=400- if "v1"".
    std::vector<std::string> ranges() const {
        std::vector<std::string> ranges;
        for (const auto& request : server.requests()) {
            const auto condition = request.header("if-range");
            ranges.push_back(request.header("range") + (condition.empty() ? "" : " if " + condition));
        }
        return ranges;
    }
};

} // namespace

TEST_F(DownloadTest, ResumesOnlyTheSameVersion) {
    server.onSequence(
        "/file", {{.headers = {tag}, .body = bytes, .cutAfter = 400}, {.headers = {tag}, .body = bytes}});
    EXPECT_THAT(run(), HasSubstr("connection was lost"));
    EXPECT_EQ(run(), bytes);
    EXPECT_FALSE(files::exists(validator));

    files::write(partial, std::string(300, 'x'));
    files::write(validator, "\"v0\"");
    EXPECT_EQ(run(), bytes) << "the partial file belongs to an older version";
    files::write(partial, std::string(300, 'x'));
    EXPECT_EQ(run(), bytes) << "the partial file has no version";
    download.isVersionInFileName = true;
    files::write(partial, bytes.substr(0, 300));
    EXPECT_EQ(run(), bytes);
    EXPECT_THAT(ranges(), ElementsAre("", "bytes=400- if \"v1\"", "bytes=300- if \"v0\"", "", "bytes=300-"));
}

TEST_F(DownloadTest, WrongResponseKeepsThePartialFile) {
    const std::pair<const char*, HttpServer::Answer> cases[] = {
        {"HTTP error 404", {.status = 404, .body = "gone"}},
        {"Content-Type: text/html",
         {.headers = {{"Content-Type", "text/HTML"}}, .body = bytes, .ranges = false}},
        {"expected 1000 bytes, got 20", {.body = std::string(20, 'x'), .ranges = false}},
        {"expected 1000 bytes, got 2000", {.body = bytes + bytes, .ranges = false}},
        {"expected 1000 bytes, got 2000", {.headers = {tag}, .body = bytes + bytes}}, // sends only the rest
    };
    download.refusesWebPages = true;
    for (const auto& [reason, answer] : cases) {
        files::write(partial, bytes.substr(0, 400));
        files::write(validator, "\"v1\"");
        server.on("/file", answer);
        EXPECT_THAT(run(), HasSubstr(reason));
        EXPECT_EQ(files::read(partial), bytes.substr(0, 400)) << reason;
    }
    // A web page without a length is refused in any case.
    download.refusesWebPages = false;
    server.on("/file", {.headers = {{"Content-Type", "text/html"}}, .body = bytes, .chunked = true});
    files::write(partial, bytes.substr(0, 400));
    EXPECT_THAT(run(), HasSubstr("Content-Type: text/html"));
    EXPECT_EQ(files::read(partial), bytes.substr(0, 400));
    // Without a length, a wrong size shows only during the transfer.
    download.refusesWebPages = true;
    server.on("/file", {.body = bytes + bytes, .ranges = false, .chunked = true, .pieceBytes = 400});
    EXPECT_THAT(run(), HasSubstr("size mismatch"));
    EXPECT_FALSE(files::exists(partial)) << "its first 1000 bytes would seem to be the whole file";
    server.on("/file", {.headers = {tag}, .body = bytes});
    EXPECT_EQ(run(), bytes);
}

TEST_F(DownloadTest, DiscardsAPartialFileThatCannotBeResumed) {
    const HttpServer::Answer refusals[] = {
        {.status = 416},
        {.status = 206, .headers = {{"Content-Range", "bytes 300-999/1000"}}, .body = bytes.substr(300)},
        {.status = 206, .body = bytes.substr(400)}}; // doesn't say which part it is
    for (const auto& refusal : refusals) {
        files::write(partial, bytes.substr(0, 400));
        files::write(validator, "\"v1\"");
        server.onSequence("/file", {refusal, {.body = bytes}});
        EXPECT_THAT(run(), HasSubstr("server ")); // "server rejected …" or "server sent …"
        EXPECT_EQ(run(), bytes);
    }
}

TEST_F(DownloadTest, VerifiesTheContent) {
    download.content = ContentID{ContentID::Kind::sha256, Digest::hex(Digest::Kind::sha256, bytes)};
    const std::string wrong(1000, 'x');
    // Continues a partial file. All answers after the first have the right content. Returns how many requests
    // it takes to get the file.
    const auto requestsFor = [&](const std::string& partialContent, const HttpServer::Answer& firstAnswer) {
        files::write(partial, partialContent);
        files::write(validator, "\"v1\"");
        server.onSequence("/file", {firstAnswer, {.headers = {tag}, .body = bytes}});
        const std::size_t before = server.requests().size();
        EXPECT_EQ(run(), bytes);
        return server.requests().size() - before;
    };
    EXPECT_EQ(requestsFor(bytes, {}), 0u);
    EXPECT_EQ(requestsFor(wrong, {.body = bytes}), 1u);
    EXPECT_EQ(requestsFor(wrong, {.body = wrong}), 2u);
    EXPECT_EQ(requestsFor(wrong.substr(0, 400), {.headers = {tag}, .body = bytes}), 2u)
        << "the first answer only continues the wrong beginning";
    server.on("/file", {.body = wrong});
    EXPECT_EQ(run(), bytes) << "the last run has left the complete file there, so there is no request";
    files::remove(partial);
    EXPECT_THAT(run(), HasSubstr("checksum mismatch"));
    EXPECT_FALSE(files::exists(partial));
}

TEST_F(DownloadTest, RemovesThePartialFileOnAFullDisk) {
    const std::string large(1 << 20, 'x');
    server.on("/file", {.body = large});
    download.expectedSize = large.size();
    test::runInNamespace(CLONE_NEWNS, [&] {
        test::mountDisk(folder.path(), large.size() / 2);
        EXPECT_THAT(run(), HasSubstr("No space left"));
        EXPECT_THAT(files::list(folder.path()), testing::IsEmpty());
        files::write(folder / "other", std::string(large.size() / 4, 'x')); // there is room again
    });
}

TEST_F(DownloadTest, AcceptsEmptyFiles) {
    download.expectedSize = 0;
    EXPECT_EQ(run(), "");
    EXPECT_TRUE(files::exists(partial));
    EXPECT_TRUE(server.requests().empty());
    download.refusesWebPages = true; // refuses empty files, too
    EXPECT_EQ(run(), "empty file");
}

TEST_F(DownloadTest, AbortsStalledTransfers) {
    download.stallWindow = 0.2;
    download.minStallBytes = 600; // fewer within 0.2 s count as a stall
    for (const auto& answer : {HttpServer::Answer{.body = bytes, .pieceBytes = 1, .pauseSeconds = 0.01},
                               HttpServer::Answer{.body = bytes, .stallAfter = 100}}) {
        server.on("/file", answer);
        EXPECT_EQ(run(), "no meaningful progress");
    }
}

TEST(TransferLock, ReportsProgressToWaitingTasks) {
    const TemporaryFolder folder;
    Stream<std::optional<double>> seen;
    Task<> second;
    {
        const TransferLock first(folder / "lock");
        second = Task<>([&] {
            const TransferLock lock(folder / "lock", [&](auto fraction) { seen.push(fraction); });
            lock.report(1); // writes into the file, which the third lock must empty
        });
        EXPECT_EQ(seen.next().value(), std::nullopt);
        first.report(0.371);
        first.report(0.379); // the same percentage, so it's no change
        EXPECT_EQ(seen.next().value(), 0.37);
    }
    second.value();
    EXPECT_EQ(seen.pendingCount(), 0u);
    const TransferLock third(folder / "lock");
    EXPECT_EQ(files::read(folder / "lock"), "") << "still has the progress of the previous holder";
}
