#include "VantorAudio/ModelHub/ModelCache.h"

#include "Platform/Models/MLModelError.h"
#include "Platform/System/Digest.h"
#include "Platform/System/Files.h"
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
        files::walk(folder, [&](const Path& path, const files::Info& info) {
            if (info.isFile) found.push_back(path.lexically_relative(folder).string());
            return files::Walk::into;
        });
        return found;
    }
    static RemoteFile large(const std::string& path, const std::string& content) {
        return {path, std::int64_t(content.size()),
                platform::ContentID{platform::ContentID::Kind::sha256,
                                    platform::Digest::hex(platform::Digest::Kind::sha256, content)}};
    }
    static RemoteFile small(const std::string& path, std::int64_t size, const std::string& digest) {
        return {path, size, platform::ContentID{platform::ContentID::Kind::gitBlob, digest}};
    }
};

TEST_F(ModelCacheTest, AFolderOfAnotherRevisionIsEmptied) {
    const struct {
        std::optional<std::string> revision;
        std::string wanted;
        bool keeps;
        std::optional<std::string> revisionAfter;
    } cases[] = {
        {"B\n", "B", true, "B\n"},
        {"A", "B", false, "B\n"},
        {std::nullopt, "main", true, std::nullopt},
        {std::nullopt, "B", false, "B\n"},
        {"A", "main", false, std::nullopt},
        {"\xff", "main", false, std::nullopt},
    };
    for (const auto& c : cases) {
        files::remove(folder);
        write("model.bin", "1");
        if (c.revision) write(".vantoraudio-revision", *c.revision);
        EXPECT_EQ(ModelCache::hasRevision(folder, c.wanted), c.keeps);
        ModelCache::prepareForDownload(folder, c.wanted);
        EXPECT_EQ(files::exists(folder / "model.bin"), c.keeps);
        EXPECT_EQ(files::readIfPresent(folder / ".vantoraudio-revision"), c.revisionAfter);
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
        small("sub/same.txt", 6, "CE013625030BA8DBA906F756967F9E9CA394464A"),
        // The hash of the bytes alone isn't a git id.
        small("sub/raw.txt", 6, platform::Digest::hex(platform::Digest::Kind::sha1, "hello\n")),
        large("sub/Good.mlmodelc/coremldata.bin", "good"),
        large("sub/Changed.mlmodelc/a", "a"),
        large("sub/Changed.mlmodelc/b", "new"),
    };
    ModelCache::adoptLegacyCache(folder, "main", {}, std::nullopt);
    EXPECT_EQ(names().size(), 8u);
    ModelCache::adoptLegacyCache(folder, "B", listed, "sub");
    EXPECT_THAT(names(), ElementsAre(".vantoraudio-revision", "Good.mlmodelc/coremldata.bin", "same.txt"));
    ModelCache::prepareForDownload(folder, "B");
    EXPECT_EQ(names().size(), 3u);
}

TEST_F(ModelCacheTest, AdoptionRejectsNamesOutsideTheFolder) {
    write("old.txt", "x");
    files::write(root / "precious", "x");
    for (const std::string name : {"../precious", "", "/precious"})
        EXPECT_THROW(ModelCache::adoptLegacyCache(folder, "B", {{"a"}, {name}}, std::nullopt), DownloadError);
    EXPECT_THAT(names(), ElementsAre("old.txt"));
    EXPECT_TRUE(files::exists(root / "precious"));
}

TEST_F(ModelCacheTest, AModelIsCompleteWhenItsLastFileArrived) {
    const std::set<std::string> wanted{"A.mlmodelc", "voices", "vocab.json"};
    const std::vector<Path> destinations{folder / "A.mlmodelc/coremldata.bin",
                                         folder / "A.mlmodelc/weights/w.bin", folder / "voices/1.bin",
                                         folder / "vocab.json"};
    {
        ModelCache::PendingModels pending(folder, destinations, wanted);
        write("A.mlmodelc/coremldata.bin", "1");
        pending.markComplete(destinations[0]);
        write("voices/1.bin", "1");
        pending.markComplete(destinations[2]);
        write("vocab.json", "1");
    }
    EXPECT_THAT(ModelCache::incompleteFiles(folder, wanted), ElementsAre("A.mlmodelc"));
    ModelCache::PendingModels pending(folder, destinations, wanted);
    write("A.mlmodelc/weights/w.bin", "1");
    pending.markComplete(destinations[1]);
    EXPECT_THAT(ModelCache::incompleteFiles(folder, wanted), IsEmpty());
    write("A.mlmodelc/x.partial", "1"); // of a file that is no longer on the hub
    EXPECT_THAT(ModelCache::incompleteFiles(folder, wanted), ElementsAre("A.mlmodelc"));
    ModelCache::PendingModels(folder, destinations, wanted);
    EXPECT_THAT(ModelCache::incompleteFiles(folder, wanted), IsEmpty());
    // A model may lack a file. It stays usable while a repair fetches it, even if the repair is interrupted.
    files::remove(destinations[1]);
    ModelCache::PendingModels(folder, {destinations[1]}, wanted);
    EXPECT_THAT(ModelCache::incompleteFiles(folder, wanted), IsEmpty());
}

TEST_F(ModelCacheTest, ChecksTheLayoutOfCompiledModels) {
    write("Empty.mlmodelc/model.mil", "1");
    write("File.mlmodelc", "1");
    for (const auto& [name, text] : std::map<std::string, std::string>{
             {"None.mlmodelc", "Model file not found: None.mlmodelc"},
             {"File.mlmodelc", "Model path is not a directory: File.mlmodelc"},
             {"Empty.mlmodelc", "Missing coremldata.bin in model: Empty.mlmodelc"}}) {
        try {
            ModelCache::validateCompiledModelLayout(folder / name, name);
            ADD_FAILURE() << name;
        } catch (const platform::MLModelError& error) {
            EXPECT_EQ(error.what(), text);
        }
    }
    EXPECT_THAT(ModelCache::undersizedFiles({{"File.mlmodelc", 2}, {"gone", 3}, {"empty", 0}}, folder, {}),
                ElementsAre("File.mlmodelc (1/2 bytes)", "gone (0/3 bytes)"));
}

TEST_F(ModelCacheTest, ReplacesAFileThatBlocksAFolder) {
    write("a", "a file in the way");
    ModelCache::createDirectoryRobustly(folder / "a/b/c");
    EXPECT_TRUE(files::isFolder(folder / "a/b/c"));
}
