#include "VantorAudio/ModelHub/ModelCache.h"

#include "Platform/Models/MLModelError.h"
#include "Platform/System/Digest.h"
#include "Platform/System/Files.h"
#include "Tests/Support/Failure.h"
#include "Tests/Support/FolderContents.h"
#include "VantorAudio/ModelHub/DownloadError.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace vantor;
using platform::Path;
using testing::ElementsAre;
using testing::IsEmpty;
namespace files = platform::files;

class ModelCacheTest : public testing::Test {
protected:
    platform::TemporaryFolder root;
    const Path folder = root / "repo";

    void write(const std::string& name, const std::string& content) {
        files::createFolder((folder / name).parent_path());
        files::write(folder / name, content);
    }
    std::vector<std::string> names() const {
        std::vector<std::string> found;
        for (const auto& [name, content] : test::contentsOf(folder)) found.push_back(name);
        return found;
    }
    // The hub identifies the content of a file by its SHA-256 or by its git hash.
    static RemoteFile withSha256(const std::string& path, const std::string& content) {
        return {path, std::int64_t(content.size()),
                platform::ContentID{platform::ContentID::Kind::sha256,
                                    platform::Digest::hex(platform::Digest::Kind::sha256, content)}};
    }
    static RemoteFile withGitHash(const std::string& path, std::int64_t size, const std::string& hash) {
        return {path, size, platform::ContentID{platform::ContentID::Kind::gitBlob, hash}};
    }
};

TEST_F(ModelCacheTest, AFolderOfAnotherRevisionIsEmptied) {
    const struct {
        std::optional<std::string> record; ///< content of the file with the folder's revision
        std::string wanted;
        bool keepsFiles;
        std::optional<std::string> recordAfter;
    } cases[] = {
        {.record = "B\n", .wanted = "B", .keepsFiles = true, .recordAfter = "B\n"},
        {.record = "A", .wanted = "B", .keepsFiles = false, .recordAfter = "B\n"},
        // Without a record, the revision is "main".
        {.record = std::nullopt, .wanted = "main", .keepsFiles = true, .recordAfter = std::nullopt},
        {.record = std::nullopt, .wanted = "B", .keepsFiles = false, .recordAfter = "B\n"},
        {.record = "A", .wanted = "main", .keepsFiles = false, .recordAfter = std::nullopt},
        {.record = "\xff", .wanted = "main", .keepsFiles = false, .recordAfter = std::nullopt},
    };
    for (const auto& c : cases) {
        files::remove(folder);
        write("model.bin", "1");
        if (c.record) write(".vantoraudio-revision", *c.record);
        EXPECT_EQ(ModelCache::hasRevision(folder, c.wanted), c.keepsFiles);
        ModelCache::prepareForDownload(folder, c.wanted);
        EXPECT_EQ(files::exists(folder / "model.bin"), c.keepsFiles);
        EXPECT_EQ(files::readIfPresent(folder / ".vantoraudio-revision"), c.recordAfter);
    }
}

TEST_F(ModelCacheTest, AdoptsFilesThatMatchTheHub) {
    write("same.txt", "hello\n");
    write("same.txt.partial", "he");
    write("raw.txt", "hello\n");
    write("unlisted.txt", "x");
    write("Good.mlmodelc/coremldata.bin", "good");
    write("Changed.mlmodelc/a", "a");
    write("Changed.mlmodelc/b", "old");
    write("Unlisted.mlmodelc/a", "a");
    const std::vector<RemoteFile> listed{
        withGitHash("sub/same.txt", 6, "CE013625030BA8DBA906F756967F9E9CA394464A"), // of "hello\n"
        // This isn't its git hash, which includes the length.
        withGitHash("sub/raw.txt", 6, platform::Digest::hex(platform::Digest::Kind::sha1, "hello\n")),
        withSha256("sub/Good.mlmodelc/coremldata.bin", "good"),
        withSha256("sub/Changed.mlmodelc/a", "a"),
        withSha256("sub/Changed.mlmodelc/b", "new"),
    };
    ModelCache::adoptLegacyCache(folder, "main", {}, /*hubFolder=*/std::nullopt);
    EXPECT_EQ(names().size(), 8u) << "without a record, the revision is \"main\", so all files stay";
    ModelCache::adoptLegacyCache(folder, "B", listed, /*hubFolder=*/"sub");
    EXPECT_THAT(names(), ElementsAre(".vantoraudio-revision", "Good.mlmodelc/coremldata.bin", "same.txt"));
    ModelCache::prepareForDownload(folder, "B");
    EXPECT_EQ(names().size(), 3u) << "now it has the revision B";
}

TEST_F(ModelCacheTest, AdoptionRejectsNamesOutsideTheFolder) {
    write("old.txt", "x");
    files::write(root / "precious", "x");
    for (const std::string name : {"../precious", "", "/precious"}) {
        const std::vector<RemoteFile> listed{{.path = "a"}, {.path = name}};
        EXPECT_THROW(ModelCache::adoptLegacyCache(folder, "B", listed, /*hubFolder=*/std::nullopt),
                     DownloadError);
    }
    EXPECT_THAT(names(), ElementsAre("old.txt"));
    EXPECT_TRUE(files::exists(root / "precious"));
}

TEST_F(ModelCacheTest, AModelIsCompleteWhenItsLastFileArrived) {
    const std::set<std::string> wanted{"A.mlmodelc", "voices", "vocab.json"};
    const Path data = folder / "A.mlmodelc/coremldata.bin", weights = folder / "A.mlmodelc/weights/w.bin",
               voice = folder / "voices/1.bin";
    const std::vector<Path> destinations{data, weights, voice, folder / "vocab.json"};
    { // this download is interrupted at the end of the block
        ModelCache::PendingModels interrupted(folder, destinations, wanted);
        write("A.mlmodelc/coremldata.bin", "1");
        interrupted.markComplete(data);
        write("voices/1.bin", "1");
        interrupted.markComplete(voice);
        write("vocab.json", "1"); // single files have no mark to remove
    }
    EXPECT_THAT(ModelCache::incompleteFiles(folder, wanted), ElementsAre("A.mlmodelc"));
    ModelCache::PendingModels next(folder, destinations, wanted);
    write("A.mlmodelc/weights/w.bin", "1");
    next.markComplete(weights);
    EXPECT_THAT(ModelCache::incompleteFiles(folder, wanted), IsEmpty());
}

TEST_F(ModelCacheTest, ADownloadRemovesPartialFilesThatItDoesNotNeed) {
    write("A.mlmodelc/coremldata.bin", "1");
    write("A.mlmodelc/x.partial", "1"); // "x" is no longer on the hub
    EXPECT_THAT(ModelCache::incompleteFiles(folder, {"A.mlmodelc"}), ElementsAre("A.mlmodelc"));
    const ModelCache::PendingModels download(folder, {folder / "A.mlmodelc/coremldata.bin"}, {"A.mlmodelc"});
    EXPECT_THAT(ModelCache::incompleteFiles(folder, {"A.mlmodelc"}), IsEmpty());
}

TEST_F(ModelCacheTest, AUsableModelStaysUsableWhileAFileIsAdded) {
    write("A.mlmodelc/coremldata.bin", "1");
    const ModelCache::PendingModels download(folder, {folder / "A.mlmodelc/weights/w.bin"}, {"A.mlmodelc"});
    EXPECT_THAT(ModelCache::incompleteFiles(folder, {"A.mlmodelc"}), IsEmpty());
}

TEST_F(ModelCacheTest, ChecksTheLayoutOfCompiledModels) {
    write("Empty.mlmodelc/model.mil", "1");
    write("File.mlmodelc", "1");
    for (const auto& [name, text] : std::map<std::string, std::string>{
             {"None.mlmodelc", "Model file not found: None.mlmodelc"},
             {"File.mlmodelc", "Model path is not a directory: File.mlmodelc"},
             {"Empty.mlmodelc", "Missing coremldata.bin in model: Empty.mlmodelc"}}) {
        const auto validate = [&, name = name] {
            ModelCache::validateCompiledModelLayout(folder / name, name);
        };
        EXPECT_EQ(test::failure<platform::MLModelError>(validate), text);
    }
    const std::vector<RemoteFile> listed{
        {.path = "File.mlmodelc", .size = 2}, {.path = "gone", .size = 3}, {.path = "empty", .size = 0}};
    EXPECT_THAT(ModelCache::undersizedFiles(listed, folder, /*hubFolder=*/std::nullopt),
                ElementsAre("File.mlmodelc (1/2 bytes)", "gone (0/3 bytes)"));
}

TEST_F(ModelCacheTest, ReplacesAFileThatBlocksAFolder) {
    write("a", "a file in the way");
    ModelCache::createDirectoryRobustly(folder / "a/b/c");
    EXPECT_TRUE(files::isFolder(folder / "a/b/c"));
}
