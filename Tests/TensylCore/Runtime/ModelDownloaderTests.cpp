#include "TensylCore/Runtime/ModelDownloader.h"

#include "Platform/System/Files.h"
#include "TensylCore/Hub/HubErrors.h"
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
    EXPECT_EQ(anyVersion.findBaseFolder("/r/encoder/x/encoder/beta/A.mlmodelc"), "/r/encoder/x");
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
    const Path modelInMirror = folder / "hub/models/o/n/encoder/beta/small/A.mlmodelc";
    std::vector<ModelState> states;

    void SetUp() override {
        server.add("o/n", {{"encoder/beta/small/A.mlmodelc/model.mil", "text"},
                           {"encoder/beta/small/A.mlmodelc/weight.bin", "weights"},
                           {"other", "x"}});
    }

    /// Returns the path, or the error message.
    std::string resolve(const std::string& name, bool download,
                        const ModelDownloader::OptionalPath& modelFolder = {}) {
        states.clear();
        try {
            return downloader
                .resolveModel(name, info, modelFolder, {}, download,
                              [&](ModelState state) { states.push_back(state); })
                .string();
        } catch (const ModelDownloaderError& error) {
            return error.what();
        }
    }
    std::string resolveRepo(const std::vector<std::string>& patterns, bool download) {
        try {
            return downloader.resolveRepo(patterns, {}, download).string();
        } catch (const ModelDownloaderError& error) {
            return error.what();
        }
    }
};

} // namespace

TEST_F(ModelDownloaderTest, SearchesTheFolderThenTheMirrorThenTheHub) {
    EXPECT_EQ(resolve("A", false), "No model found for A (download disabled)");
    EXPECT_THAT(states, ElementsAre());
    EXPECT_EQ(resolve("A", true), modelInMirror);
    EXPECT_THAT(states, ElementsAre(ModelState::downloading, ModelState::downloaded));
    EXPECT_FALSE(files::exists(folder / "hub/models/o/n/other"));
    EXPECT_EQ(resolve("A", true), modelInMirror);
    EXPECT_THAT(states, ElementsAre(ModelState::downloaded));
    EXPECT_EQ(resolve("B", true), "No model found for B");

    const Path own = folder / "own/encoder/beta/small/A.mlmodelc";
    EXPECT_EQ(resolve("A", false, folder / "own"), modelInMirror);
    files::createFolder(own);
    const auto asked = server.hub.requests().size();
    EXPECT_EQ(resolve("A", false, folder / "own"), own);
    EXPECT_THAT(states, ElementsAre());
    EXPECT_EQ(server.hub.requests().size(), asked);
}

TEST_F(ModelDownloaderTest, ValidatesAMirrorThatLooksComplete) {
    const std::string refusal = "No valid local models found for repo 'o/n' and download is disabled.";
    const Path mirror = folder / "hub/models/o/n";
    EXPECT_EQ(resolveRepo({"encoder/*"}, false), refusal);
    EXPECT_EQ(resolveRepo({"encoder/*"}, true), mirror);
    EXPECT_EQ(resolveRepo({"encoder/*/*"}, false), mirror);
    EXPECT_EQ(resolveRepo({"*/beta/*"}, false), refusal) << "the folder can't be told from the pattern";
    files::write(modelInMirror / "model.mil", "Text");
    EXPECT_EQ(resolveRepo({"encoder/*"}, false), refusal);
}

TEST_F(ModelDownloaderTest, DownloadsDamagedAndDeletedFilesAgain) {
    resolve("A", true);
    const Path damaged = modelInMirror / "model.mil", deleted = modelInMirror / "weight.bin";
    for (const bool wholeRepository : {false, true})
        for (const auto& [isDamaged, isDeleted] : {std::pair(true, false), {false, true}, {true, true}}) {
            const auto time = std::filesystem::last_write_time(damaged);
            if (isDamaged) files::write(damaged, "TEXT");
            std::filesystem::last_write_time(damaged, time);
            if (isDeleted) files::remove(deleted);
            wholeRepository ? resolveRepo({"encoder/*"}, true) : resolve("A", true);
            EXPECT_EQ(files::read(damaged), "text");
            EXPECT_TRUE(files::exists(deleted));
        }
}

TEST_F(ModelDownloaderTest, AsksTheHubEvenInOfflineMode) {
    try {
        downloader.downloadModel({.name = "missing"}, {}, true);
        ADD_FAILURE();
    } catch (const ModelDownloaderError& error) {
        EXPECT_STREQ(error.what(), "No models found matching \"missing/*/*/*\" in o/n");
    }
    EXPECT_THROW(downloader.downloadModel(info, {}, true), EnvironmentError);
}
