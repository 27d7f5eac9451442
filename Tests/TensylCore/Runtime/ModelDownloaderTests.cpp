#include "TensylCore/Runtime/ModelDownloader.h"

#include "Platform/System/Files.h"
#include "TensylCore/Hub/HubErrors.h"
#include "Tests/Support/Failure.h"
#include "Tests/Support/ModelHub.h"

#include <gmock/gmock.h>

using namespace tensyl;
using platform::MLComputeUnits;
using platform::Path;
using testing::ElementsAre;
namespace files = platform::files;

TEST(ModelInfo, BuildsItsPatternAndPaths) {
    const ModelInfo anyVersion{
        .variant = "small", .name = "encoder", .computeUnits = MLComputeUnits::cpuOnly};
    EXPECT_EQ(anyVersion.downloadPattern(), "encoder/*/small/*");
    EXPECT_EQ(anyVersion.modelURL("/base"), "/base/encoder/small");
    EXPECT_EQ(anyVersion.description(), "encoder/small");
    EXPECT_EQ(anyVersion.debugDescription(),
              "ModelInfo(name: encoder, version: nil, variant: small, computeUnit: cpuOnly)");
    // The base folder contains the model's folder, "encoder". The last one with this name counts.
    EXPECT_EQ(anyVersion.findBaseFolder("/r/encoder/x/encoder/beta/Net.mlmodelc"), "/r/encoder/x");
    EXPECT_EQ(anyVersion.findBaseFolder("/r/decoder"), std::nullopt);
}

namespace {

class ModelDownloaderTest : public testing::Test {
protected:
    test::ModelHub server;
    platform::TemporaryFolder folder;
    ModelDownloader downloader{{.downloadBase = (folder / "hub").string(),
                                .modelRepo = "o/n",
                                .modelToken = "",
                                .endpoint = server.endpoint(),
                                .revision = "main"}};
    const ModelInfo info{.version = "beta", .variant = "small", .name = "encoder"};
    const Path localModel = folder / "hub/models/o/n/encoder/beta/small/Net.mlmodelc";
    std::vector<ModelState> states;

    void SetUp() override {
        server.add("o/n", {{"encoder/beta/small/Net.mlmodelc/model.mil", "text"},
                           {"encoder/beta/small/Net.mlmodelc/weight.bin", "weights"},
                           {"other", "x"}});
    }

    enum Source { onlyLocal, alsoHub };

    /// Returns the path of the model NAME.mlmodelc, or the error message. Afterwards, `states` has the states
    /// that were reported.
    std::string resolve(const std::string& name, Source source,
                        const ModelDownloader::OptionalPath& modelFolder = {}) {
        states.clear();
        try {
            return downloader
                .resolveModel(name, info, modelFolder, {}, /*download=*/source == alsoHub,
                              [&](ModelState state) { states.push_back(state); })
                .string();
        } catch (const ModelDownloaderError& error) {
            return error.what();
        }
    }
    /// Returns the folder with all files that match the patterns, or the error message.
    std::string resolveRepo(const std::vector<std::string>& patterns, Source source) {
        try {
            return downloader.resolveRepo(patterns, {}, /*download=*/source == alsoHub).string();
        } catch (const ModelDownloaderError& error) {
            return error.what();
        }
    }
};

} // namespace

TEST_F(ModelDownloaderTest, SearchesTheFolderThenTheLocalCopyThenTheHub) {
    EXPECT_EQ(resolve("Net", onlyLocal), "No model found for Net (download disabled)");
    EXPECT_THAT(states, ElementsAre());
    EXPECT_EQ(resolve("Net", alsoHub), localModel);
    EXPECT_THAT(states, ElementsAre(ModelState::downloading, ModelState::downloaded));
    EXPECT_FALSE(files::exists(folder / "hub/models/o/n/other"));
    EXPECT_EQ(resolve("Net", alsoHub), localModel);
    EXPECT_THAT(states, ElementsAre(ModelState::downloaded));
    EXPECT_EQ(resolve("Other", alsoHub), "No model found for Other");

    const Path ownModel = folder / "own/encoder/beta/small/Net.mlmodelc";
    EXPECT_EQ(resolve("Net", onlyLocal, folder / "own"), localModel);
    files::createFolder(ownModel);
    const auto earlierRequests = server.hub.requests().size();
    EXPECT_EQ(resolve("Net", onlyLocal, folder / "own"), ownModel);
    EXPECT_THAT(states, ElementsAre());
    EXPECT_EQ(server.hub.requests().size(), earlierRequests);
}

TEST_F(ModelDownloaderTest, ValidatesALocalCopyThatLooksComplete) {
    const std::string refusal = "No valid local models found for repo 'o/n' and download is disabled.";
    const Path localCopy = folder / "hub/models/o/n";
    EXPECT_EQ(resolveRepo({"encoder/*"}, onlyLocal), refusal) << "nothing has been downloaded yet";
    EXPECT_EQ(resolveRepo({"encoder/*"}, alsoHub), localCopy);
    EXPECT_EQ(resolveRepo({"encoder/*/*"}, onlyLocal), localCopy) << "the first folder in the pattern exists";
    EXPECT_EQ(resolveRepo({"*/beta/*"}, onlyLocal), refusal) << "there may be more such folders on the hub";
    files::write(localModel / "model.mil", "Text");
    EXPECT_EQ(resolveRepo({"encoder/*"}, onlyLocal), refusal) << "a damaged file";
}

TEST_F(ModelDownloaderTest, DownloadsDamagedAndDeletedFilesAgain) {
    resolve("Net", alsoHub);
    const Path damaged = localModel / "model.mil", deleted = localModel / "weight.bin";
    for (const bool usesPattern : {false, true})
        for (const auto& [isDamaged, isDeleted] : {std::pair(true, false), {false, true}, {true, true}}) {
            const auto time = std::filesystem::last_write_time(damaged);
            if (isDamaged) files::write(damaged, "TEXT");
            std::filesystem::last_write_time(damaged, time); // so that only the content reveals the damage
            if (isDeleted) files::remove(deleted);
            usesPattern ? resolveRepo({"encoder/*"}, alsoHub) : resolve("Net", alsoHub);
            EXPECT_EQ(files::read(damaged), "text");
            EXPECT_TRUE(files::exists(deleted));
        }
}

TEST_F(ModelDownloaderTest, AsksTheHubEvenInOfflineMode) {
    // The hub's list tells whether a model doesn't exist at all, or hasn't been downloaded yet.
    EXPECT_EQ(test::failure<ModelDownloaderError>(
                  [&] { downloader.downloadModel({.name = "missing"}, {}, /*useOfflineMode=*/true); }),
              "No models found matching \"missing/*/*/*\" in o/n");
    EXPECT_THROW(downloader.downloadModel(info, {}, /*useOfflineMode=*/true), EnvironmentError)
        << "exists, but hasn't been downloaded";
}
