#include "VantorAudio/Foundation/AssetDownloader.h"

#include "Platform/Net/Http.h"
#include "Platform/System/Files.h"
#include "Tests/Support/Failure.h"
#include "Tests/Support/HttpServer.h"
#include "VantorAudio/Foundation/AppLogger.h"

#include <gtest/gtest.h>

using namespace vantor;
namespace files = platform::files;

TEST(AssetDownloader, KeepsTheOldFileUntilTheNewOneIsThere) {
    test::HttpServer server;
    platform::HttpClient client;
    const AppLogger logger("AssetDownloader");
    const platform::TemporaryFolder folder;
    using Mode = std::variant<AssetDownloader::DataTransfer, AssetDownloader::FileTransfer>;
    for (const Mode& mode : {Mode(AssetDownloader::DataTransfer()), Mode(AssetDownloader::FileTransfer())}) {
        server.onSequence("/a", {{.body = "one"}, {.status = 404, .body = "no"}, {.body = "two"}});
        AssetDownloader::Descriptor asset{.description = "a list",
                                          .remoteURL = server.url("/a"),
                                          .destination = folder / "sub/a",
                                          .transferMode = mode};
        const auto download = [&] { return files::read(AssetDownloader::ensure(asset, client, logger)); };
        EXPECT_EQ(download(), "one");
        const std::size_t requests = server.requests().size();
        EXPECT_EQ(download(), "one");
        EXPECT_EQ(server.requests().size(), requests) << "an existing file needs no request";

        asset.skipIfExists = false;
        EXPECT_EQ(test::failure<AssetDownloader::Error>(download),
                  "Unexpected response (status 404) while downloading a list");
        EXPECT_EQ(files::read(asset.destination), "one");
        EXPECT_EQ(download(), "two"); // the server's third answer
        files::remove(asset.destination);
    }
    // A bare name is a file in the working folder.
    const platform::Path here = "AssetDownloaderTest.txt";
    AssetDownloader::ensure({"a list", server.url("/a"), here, /*skipIfExists=*/false}, client, logger);
    EXPECT_EQ(files::read(here), "two");
    files::remove(here);
    EXPECT_EQ(AssetDownloader::fetchData(server.url("/a"), "a list", client, logger), "two");
}

TEST(AssetDownloader, AFailedMoveKeepsTheExistingFile) {
    const platform::TemporaryFolder folder;
    const platform::Path existing = folder / "a";
    files::write(existing, "x");
    EXPECT_THROW(AssetDownloader::defaultFileMover(folder / "missing", existing), platform::FileError);
    EXPECT_EQ(files::read(existing), "x");
}
