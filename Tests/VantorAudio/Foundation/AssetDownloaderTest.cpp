#include "VantorAudio/Foundation/AssetDownloader.h"

#include "Platform/Net/Http.h"
#include "Platform/System/Files.h"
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
    for (const auto& mode : {std::variant<AssetDownloader::DataTransfer, AssetDownloader::FileTransfer>(),
                             {AssetDownloader::FileTransfer()}}) {
        server.onSequence("/a", {{.body = "one"}, {.status = 404, .body = "no"}, {.body = "two"}});
        AssetDownloader::Descriptor asset{"a list", server.url("/a"), folder / "sub/a", true, mode};
        const auto content = [&] { return files::read(AssetDownloader::ensure(asset, client, logger)); };
        EXPECT_EQ(content(), "one");
        const std::size_t requests = server.requests().size();
        EXPECT_EQ(content(), "one");
        EXPECT_EQ(server.requests().size(), requests);

        asset.skipIfExists = false;
        try {
            content();
            ADD_FAILURE();
        } catch (const AssetDownloader::Error& error) {
            EXPECT_STREQ(error.what(), "Unexpected response (status 404) while downloading a list");
        }
        EXPECT_EQ(files::read(asset.destination), "one");
        EXPECT_EQ(content(), "two");
        files::remove(asset.destination);
    }
    // A bare name is a file in the working folder.
    const platform::Path here = "AssetDownloaderTest.txt";
    AssetDownloader::ensure({"a list", server.url("/a"), here, false}, client, logger);
    EXPECT_EQ(files::read(here), "two");
    files::remove(here);
    // A failed move keeps the existing file.
    files::write(folder / "b", "x");
    EXPECT_THROW(AssetDownloader::defaultFileMover(folder / "missing", folder / "b"), platform::FileError);
    EXPECT_EQ(files::read(folder / "b"), "x");
    EXPECT_EQ(AssetDownloader::fetchData(server.url("/a"), "a list", client, logger), "two");
}
