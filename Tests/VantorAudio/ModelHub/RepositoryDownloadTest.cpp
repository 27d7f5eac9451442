#include "VantorAudio/ModelHub/RepositoryDownload.h"

#include "Platform/Net/Http.h"
#include "Platform/Tasks/Task.h"
#include "Tests/Support/FolderContents.h"
#include "Tests/Support/Namespaces.h"
#include "Tests/VantorAudio/ModelHub/HubTest.h"
#include "VantorAudio/ModelHub/DownloadError.h"
#include "VantorAudio/ModelHub/HFClient.h"
#include "VantorAudio/ModelHub/ModelCache.h"
#include "VantorAudio/ModelHub/ModelRegistry.h"

#include <gmock/gmock.h>

using namespace vantor;
using ModelHub::Names;
using testing::ElementsAre;
using testing::IsEmpty;
namespace files = platform::files;

namespace {

constexpr auto eouRepository = "VantorInference/parakeet-eou-streaming-coreml";

using Files = std::map<std::string, std::string>;
const Files eouFiles{
    {"160ms/streaming_encoder.mlmodelc/coremldata.bin", "1"},
    {"160ms/streaming_encoder.mlmodelc/weights/weight.bin", "22"},
    {"160ms/decoder.mlmodelc/coremldata.bin", "333"},
    {"160ms/decoder.mlmodelc/empty.txt", ""},
    {"160ms/joint_decision.mlmodelc/coremldata.bin", "4444"},
    {"160ms/other.mlmodelc/coremldata.bin", "5"},
    {"160ms/notes.txt", "6"},
    {"160ms/config.json", "7"},
    {"320ms/decoder.mlmodelc/coremldata.bin", "8"},
    {"vocab.json", "a vocabulary for all"},
    {"README.md", "9"},
};

/// The hub's releases are identified by commits.
const std::string firstCommit(40, 'a'), secondCommit(40, 'b'), thirdCommit(40, 'c');

} // namespace

class RepositoryDownloadTest : public HubTest {
protected:
    const platform::Path folder = root / "parakeet-eou-streaming/160ms";
    std::vector<DownloadProgress> progress;
    ModelHub::Request request{.repo = Repo::parakeetEou160,
                              .directory = root.path(),
                              .progressHandler = [this](const auto& step) { progress.push_back(step); }};

    /// Returns the paths of all files below a folder, relative to it.
    std::vector<std::string> names(const platform::Path& below) const {
        std::vector<std::string> found;
        for (const auto& [name, content] : test::contentsOf(below)) found.push_back(name);
        return found;
    }
    /// Lets the download of a file fail, although the hub lists it.
    void withhold(const std::string& path, const std::string& commit = firstCommit,
                  const std::string& repository = eouRepository) {
        server.hub.on("/" + repository + "/resolve/" + commit + "/" + path, {.status = 404});
    }
};

TEST_F(RepositoryDownloadTest, IncludeRuleAcceptsWantedFilesAndTheirFolders) {
    using RepositoryDownload::repoIncludeRule;
    // Each requested file or folder is followed by a "/".
    const std::vector<std::string> wanted{"160ms/decoder.mlmodelc/", "160ms/vocab.json/"};
    constexpr bool includesTextFiles = true; // adds .json and .txt files if the models are in the root
    const auto inFolder = repoIncludeRule("160ms", wanted, includesTextFiles);
    const auto atRoot = repoIncludeRule({}, {"Encoder.mlmodelc/", "vocab.json/"}, includesTextFiles);
    const auto withoutTextFiles = repoIncludeRule({}, {"Encoder.mlmodelc/"}, !includesTextFiles);
    const struct {
        const HFTreeLister::IncludeRule& rule;
        std::vector<std::string> included, excluded; // folders end with a "/"
    } cases[] = {
        {.rule = inFolder,
         .included = {"160ms/", "160ms/decoder.mlmodelc/", "160ms/decoder.mlmodelc/weights/",
                      "160ms/decoder.mlmodelc/weights/weight.bin", "160ms/vocab.json"},
         .excluded = {"320ms/", "160ms/other.mlmodelc/", "160ms/notes.txt", "vocab.json"}},
        {.rule = atRoot,
         .included = {"Encoder.mlmodelc/weights/", "vocab.json", "README.txt"},
         .excluded = {"Other.mlmodelc/", "README.md"}},
        {.rule = withoutTextFiles, .included = {}, .excluded = {"README.txt"}},
    };
    const auto includes = [](const HFTreeLister::IncludeRule& rule, const std::string& path) {
        const bool isFolder = path.ends_with('/');
        return rule(isFolder ? path.substr(0, path.size() - 1) : path, isFolder);
    };
    for (const auto& c : cases) {
        for (const std::string& path : c.included) EXPECT_TRUE(includes(c.rule, path)) << path;
        for (const std::string& path : c.excluded) EXPECT_FALSE(includes(c.rule, path)) << path;
    }
}

TEST_F(RepositoryDownloadTest, DownloadsTheFilesOfTheVariantOnce) {
    server.add(eouRepository, eouFiles);
    ModelHub::download(request);
    EXPECT_THAT(names(folder),
                ElementsAre(".vantoraudio-commit", "config.json", "decoder.mlmodelc/coremldata.bin",
                            "decoder.mlmodelc/empty.txt", "joint_decision.mlmodelc/coremldata.bin",
                            "streaming_encoder.mlmodelc/coremldata.bin",
                            "streaming_encoder.mlmodelc/weights/weight.bin", "vocab.json"));
    EXPECT_EQ(files::read(folder / "vocab.json"), "a vocabulary for all");
    EXPECT_EQ(transfers(), 6u) << "7 files, one of them empty";
    EXPECT_EQ(progress.front(), (DownloadProgress{0, downloadPhase::Listing{}}));
    // The second half of the progress is for opening the models.
    EXPECT_EQ(progress.back(), (DownloadProgress{0.5, downloadPhase::Downloading{7, 7}}));

    ModelHub::download(request);
    EXPECT_EQ(transfers(), 6u) << "nothing is downloaded again";
    for (const auto& transfer : server.content.requests())
        EXPECT_EQ(transfer.header("authorization"), "") << "only the hub itself gets the token";
}

TEST_F(RepositoryDownloadTest, InterruptedDownloadLeavesTheModelIncomplete) {
    server.add(eouRepository, eouFiles);
    withhold("160ms/streaming_encoder.mlmodelc/weights/weight.bin");
    EXPECT_THROW(ModelHub::download(request), DownloadError);
    EXPECT_TRUE(files::exists(folder / "streaming_encoder.mlmodelc/coremldata.bin"));
    EXPECT_THAT(ModelCache::incompleteFiles(folder, {"decoder.mlmodelc", "streaming_encoder.mlmodelc"}),
                ElementsAre("streaming_encoder.mlmodelc"));
    server.add(eouRepository, eouFiles); // now with the weights
    ModelHub::download(request);
    EXPECT_THAT(ModelCache::incompleteFiles(folder, {"streaming_encoder.mlmodelc"}), IsEmpty());
}

TEST_F(RepositoryDownloadTest, InterruptedUpdateKeepsTheOldModel) {
    const std::string repository = "VantorInference/fsmn-vad-coreml",
                      metadata = "FsmnVad.mlmodelc/metadata.json";
    server.add(repository, {{"FsmnVadPreprocessor.mlmodelc/model.mil", "x"},
                            {"FsmnVad.mlmodelc/model.mil", "x"},
                            {metadata, "x"}});
    request.repo = Repo::fsmnVad;
    const platform::Path present = ModelHub::ensureFiles(request);
    // The model is usable without this file. But the update needs to download it, which fails.
    files::remove(present / metadata);
    withhold(metadata, firstCommit, repository);
    request.forceDownload = true;
    EXPECT_THROW(ModelHub::ensureFiles(request), DownloadError);
    EXPECT_EQ(ModelHub::findFiles(request), present);
}

TEST_F(RepositoryDownloadTest, CompletesAFolderFromItsOwnRelease) {
    // Publishes files that contain the release's name. Only the settings are the same in each release.
    const auto publish = [&](const std::string& release, const std::string& commit) {
        Files published = eouFiles;
        for (auto& [name, content] : published)
            if (name != "160ms/config.json") content = release;
        server.add(eouRepository, published, commit);
    };
    const auto downloadWithoutWeights = [&](const std::string& commit) {
        files::remove(folder);
        files::createFolder(folder);
        files::write(folder / ".lavena-0123456789ab", ""); // the temporary file of an interrupted write
        withhold("160ms/streaming_encoder.mlmodelc/weights/weight.bin", commit);
        EXPECT_THROW(ModelHub::ensureFiles(request), DownloadError);
    };
    const auto releasesOfDecoderAndWeights = [&] {
        const platform::Path present = ModelHub::ensureFiles(request);
        return std::vector{files::read(present / "decoder.mlmodelc/coremldata.bin"),
                           files::read(present / "streaming_encoder.mlmodelc/weights/weight.bin")};
    };
    publish("first", firstCommit);
    downloadWithoutWeights(firstCommit);
    publish("first", firstCommit); // now with the weights
    publish("second", secondCommit);
    EXPECT_THAT(releasesOfDecoderAndWeights(), ElementsAre("first", "first"));

    downloadWithoutWeights(secondCommit);
    publish("third", thirdCommit);
    server.hub.interceptAnswers([](const auto& asked, auto& answer) { // the hub loses the second release
        if (asked.path.find(secondCommit) != asked.path.npos) answer = {.status = 404, .body = "{}"};
    });
    const std::size_t before = transfers();
    EXPECT_THAT(releasesOfDecoderAndWeights(), ElementsAre("third", "third"));
    EXPECT_EQ(transfers() - before, 6u) << "all but the settings, which are already here";
}

/// Two releases that have been downloaded. The first one is in the repository's standard folder, `folder`.
class TwoReleasesTest : public RepositoryDownloadTest {
protected:
    Files published = eouFiles; ///< the newest release
    Files firstContents;        ///< of `folder`
    platform::Path second;      ///< folder of the second release
    const Names allModels{"decoder.mlmodelc", "joint_decision.mlmodelc", "streaming_encoder.mlmodelc",
                          "second.mlmodelc", "vocab.json"};

    void SetUp() override {
        server.add(eouRepository, published);
        EXPECT_EQ(ModelHub::ensureFiles(request, {"other.mlmodelc"}), folder);
        firstContents = test::contentsOf(folder);

        // The second release has a changed file and a new model, but no "other.mlmodelc".
        published["160ms/streaming_encoder.mlmodelc/coremldata.bin"] = "new";
        published["160ms/second.mlmodelc/coremldata.bin"] = "2";
        published.erase("160ms/other.mlmodelc/coremldata.bin");
        server.add(eouRepository, published, secondCommit);
        const std::size_t before = transfers();
        second = ModelHub::ensureFiles(request, {"second.mlmodelc"});
        EXPECT_EQ(transfers() - before, 2u) << "the releases share their other files";
    }
    /// Loads models, and returns the folder from which they were loaded.
    platform::Path load(const Names& names) const {
        return ModelHub::loadWithRecovery(request, names, [](auto& from) { return from; });
    }
};

TEST_F(TwoReleasesTest, HaveTheirOwnFolders) {
    EXPECT_EQ(second, root / (".releases/0001-" + secondCommit) / "parakeet-eou-streaming/160ms");
    EXPECT_EQ(files::read(second / "streaming_encoder.mlmodelc/coremldata.bin"), "new");
    EXPECT_EQ(test::contentsOf(folder), firstContents);
    EXPECT_EQ(ModelHub::ensureFiles(request), second);
    EXPECT_EQ(ModelHub::ensureFiles(request, {"other.mlmodelc"}), folder);
}

TEST_F(TwoReleasesTest, AreBothFoundFromTheFolderOfEither) {
    request.directory = second.parent_path().parent_path(); // the models root of the second release
    EXPECT_EQ(ModelHub::findFiles(request, {"other.mlmodelc"}), folder);
    EXPECT_TRUE(ModelHub::hasFiles(request.repo, folder, {"second.mlmodelc"}));
}

TEST_F(TwoReleasesTest, StayIfADownloadFails) {
    published["160ms/third.mlmodelc/coremldata.bin"] = "3";
    server.add(eouRepository, published, thirdCommit);
    withhold("160ms/third.mlmodelc/coremldata.bin", thirdCommit);
    for (const char* name : {"unknown.mlmodelc", "third.mlmodelc"})
        EXPECT_THROW(ModelHub::ensureFiles(request, {name}), DownloadError) << name;
    EXPECT_EQ(ModelHub::findFiles(request, {"other.mlmodelc"}), folder);
    EXPECT_EQ(ModelHub::findFiles(request, {"second.mlmodelc"}), second);
}

TEST_F(TwoReleasesTest, TheSecondIsRemovedADayAfterTheThirdReplacedIt) {
    request.directory = second.parent_path().parent_path(); // works like `root`, which contains it
    server.add(eouRepository, published, thirdCommit);
    request.forceDownload = true;
    const std::size_t before = transfers();
    const platform::Path third = load(allModels);
    EXPECT_EQ(transfers() - before, 7u)
        << "all 8 files except an empty one: a forced download takes none from older releases";
    EXPECT_TRUE(files::exists(second)) << "a program may still be using it";

    pretendTwoDaysOfUse(third);
    request.forceDownload = false;
    EXPECT_EQ(load(allModels), third);
    EXPECT_FALSE(files::exists(second));
    EXPECT_TRUE(files::exists(third));
    EXPECT_EQ(ModelHub::findFiles(request, allModels), third) << "though `request.directory` is gone";
    EXPECT_EQ(test::contentsOf(folder), firstContents) << "only the first release has \"other.mlmodelc\"";
}

TEST_F(TwoReleasesTest, TheStandardFolderIsUpdatedInsteadOfRemoved) {
    files::remove(folder / "other.mlmodelc"); // the only model that the second release lacks
    EXPECT_EQ(load(allModels), second);
    pretendTwoDaysOfUse(second); // after a day, older releases may be removed
    EXPECT_EQ(load(allModels), second);
    EXPECT_EQ(files::read(folder / "second.mlmodelc/coremldata.bin"), "2");
    EXPECT_EQ(files::info(folder / "second.mlmodelc/coremldata.bin")->inode,
              files::info(second / "second.mlmodelc/coremldata.bin")->inode)
        << "a hard link takes up no room";

    // Now both folders have the second release, so one is enough: the standard folder.
    EXPECT_EQ(load({"decoder.mlmodelc"}), folder);
    EXPECT_TRUE(files::exists(second)) << "a program may still be using it";
    pretendTwoDaysOfUse(folder);
    EXPECT_EQ(load({"decoder.mlmodelc"}), folder);
    EXPECT_FALSE(files::exists(second));
    ModelHub::clearCache(request.repo, root.path());
    EXPECT_THAT(names(root.path()), ElementsAre("parakeet-eou-streaming/.160ms.lock"));
}

/// Releases usually share their equal files by hard links. On disks without hard links, each release has its
/// own copies. On some of these disks, files also get new inode numbers whenever the disk is mounted.
TEST_F(RepositoryDownloadTest, RemovesOldReleasesOnADiskWithoutHardLinks) {
    Files published = eouFiles;
    constexpr std::size_t size = 400'000; // of the decoder's data, by far the largest file
    const auto load = [&] {
        return ModelHub::loadWithRecovery(request, {}, [](auto& from) { return from; });
    };
    const auto dataInStandardFolder = [&] { return files::read(folder / "decoder.mlmodelc/coremldata.bin"); };
    const std::string firstData(size, '1'), secondData(size, '2');
    test::runInNamespace(CLONE_NEWNS, [&] {
        test::mountDisk(root.path(), 2 * size + size / 2); // room for two releases, but not for three
        // Files can't be linked to another mount, even on the same disk.
        const platform::Path releases = root / ".releases";
        files::createFolder(releases);
        ASSERT_EQ(::mount(releases.c_str(), releases.c_str(), nullptr, MS_BIND, nullptr), 0);

        published["160ms/decoder.mlmodelc/coremldata.bin"] = firstData;
        server.add(eouRepository, published, firstCommit);
        load();
        published["160ms/decoder.mlmodelc/coremldata.bin"] = secondData;
        server.add(eouRepository, published, secondCommit);
        request.forceDownload = true;
        load();
        request.forceDownload = false;
        const platform::Path second = load();
        EXPECT_NE(second, folder);
        // Gives the files other inode numbers, as if the disk had been mounted again. There is no room for a
        // copy of the largest.
        for (const std::string& name : names(second)) {
            if (files::info(second / name)->size == size) continue;
            files::copy(second / name, root / "copy");
            files::replace(root / "copy", second / name);
        }
        pretendTwoDaysOfUse(second);
        const auto before = names(root.path());
        EXPECT_EQ(load(), second);
        EXPECT_TRUE(dataInStandardFolder() == firstData) << "there is no room to update this folder";
        EXPECT_EQ(names(root.path()), before);

        const std::string larger = "size=" + std::to_string(size * 4);
        ASSERT_EQ(::mount("none", root.path().c_str(), "tmpfs", MS_REMOUNT, larger.c_str()), 0);
        EXPECT_EQ(load(), second);
        EXPECT_TRUE(dataInStandardFolder() == secondData);
        EXPECT_EQ(load(), folder) << "both folders have the second release now";
        pretendTwoDaysOfUse(folder);
        EXPECT_EQ(load(), folder);
        EXPECT_THAT(files::list(releases), IsEmpty());
    });
}

TEST_F(RepositoryDownloadTest, FindsRootFilesThatModelsHaveToo) {
    server.add(eouRepository, {{"160ms/decoder.mlmodelc/metadata.json", "of the decoder"},
                               {"160ms/decoder.mlmodelc/coremldata.bin", "x"},
                               {"metadata.json", "of all"}});
    EXPECT_THROW(ModelHub::download(request, {"metadata.json"}), DownloadError)
        << "the hub lacks most of the variant's models";
    EXPECT_EQ(files::read(folder / "metadata.json"), "of all");
}

TEST_F(RepositoryDownloadTest, RejectsNamesOutsideTheFolderBeforeAnyChange) {
    files::createFolder(folder);
    files::write(folder / ".vantoraudio-revision", "older");
    files::write(folder / "vocab.json", "old");
    files::write(root / "precious.json", "x");
    server.hub.on(std::string("/api/models/") + eouRepository + "/tree/main/160ms",
                  {.body = R"([{"type":"file","path":"160ms/a.json","size":1},
                               {"type":"file","path":"160ms/../../precious.json","size":1}])"});
    EXPECT_THROW(ModelHub::download(request), DownloadError);
    EXPECT_THAT(names(root.path()), ElementsAre("parakeet-eou-streaming/.160ms.lock",
                                                "parakeet-eou-streaming/160ms/.vantoraudio-revision",
                                                "parakeet-eou-streaming/160ms/vocab.json", "precious.json"));
    EXPECT_EQ(transfers(), 0u);
}

TEST_F(RepositoryDownloadTest, PinnedRevisionReusesAnOlderCache) {
    server.add(eouRepository, eouFiles, firstCommit, /*revision=*/"f00d");
    ModelRegistry::revisionOverrides() = {{eouRepository, "f00d"}};
    files::createFolder(folder / "decoder.mlmodelc");
    for (const std::string name : {"decoder.mlmodelc/coremldata.bin", "decoder.mlmodelc/empty.txt"})
        files::write(folder / name, eouFiles.at("160ms/" + name));
    files::write(folder / "vocab.json", eouFiles.at("vocab.json"));
    files::write(folder / "config.json", "stale");
    ModelHub::download(request);
    ModelRegistry::revisionOverrides().clear();
    EXPECT_EQ(transfers(), 4u) << "all but the decoder and the vocabulary";
    EXPECT_EQ(files::read(folder / "config.json"), "7");
    EXPECT_EQ(files::read(folder / ".vantoraudio-revision"), "f00d\n");
}

TEST_F(RepositoryDownloadTest, ReportsAnEmptyFileThatCannotBeCreated) {
    server.add(eouRepository, {{"160ms/decoder.mlmodelc/" + std::string(300, 'x'), ""}});
    EXPECT_THROW(ModelHub::download(request), platform::FileError);
}

TEST_F(RepositoryDownloadTest, ConcurrentDownloadsTransferEachFileOnce) {
    server.add(eouRepository, eouFiles);
    request.progressHandler = {};
    platform::TaskGroup<> group;
    for (int i = 0; i < 3; ++i) group.add([&] { ModelHub::download(request); });
    group.results();
    EXPECT_EQ(transfers(), 6u) << "one for each file that isn't empty";
}

TEST_F(RepositoryDownloadTest, DownloadsSeveralFilesOfASubdirectoryAtOnce) {
    std::map<std::string, std::string> published{
        {"other/x", "x"}, {"latin/skip.mlpackage/x", "x"}, {"latin/a.mlmodelc/coremldata.bin", "x"}};
    for (int i = 0; i < 9; ++i) published["latin/a.mlmodelc/w" + std::to_string(i)] = std::string(10, 'x');
    server.add("VantorInference/nemotron-multilingual-coreml", published);
    request.repo = Repo::nemotronMultilingual;
    request.subdirectory = "latin";
    request.shouldSkip = [](const std::string& path) { return path.ends_with(".mlpackage"); };
    const platform::Path local = ModelHub::ensureFiles(request);
    EXPECT_EQ(local, root / "nemotron-multilingual");
    EXPECT_EQ(names(local / "latin").size(), 10u);
    EXPECT_EQ(progress.back(), (DownloadProgress{1, downloadPhase::Downloading{10, 10}}));
    EXPECT_TRUE(logged("Downloaded 5/10 latin files")) << "a message for every fifth file";

    // After a failure, neither the subdirectory nor the model counts as complete.
    files::remove(local / "latin");
    withhold("latin/a.mlmodelc/w7", firstCommit, "VantorInference/nemotron-multilingual-coreml");
    EXPECT_THROW(ModelHub::ensureFiles(request), DownloadError);
    for (const char* name : {"latin", "latin/a.mlmodelc"})
        EXPECT_FALSE(ModelHub::hasFiles(request.repo, local, {name})) << name;
    server.add("VantorInference/nemotron-multilingual-coreml", published);
    ModelHub::ensureFiles(request);
    EXPECT_TRUE(ModelHub::hasFiles(request.repo, local, {"latin", "latin/a.mlmodelc"}));
}

TEST_F(RepositoryDownloadTest, OfflineModeSendsNoRequests) {
    HFClient::setOfflineMode(true);
    for (const auto& subdirectory : {std::optional<std::string>(), std::optional<std::string>("x")}) {
        request.subdirectory = subdirectory;
        try {
            ModelHub::download(request);
            ADD_FAILURE();
        } catch (const DownloadError& error) {
            EXPECT_EQ(error.kind, DownloadError::Case::networkDisabled);
        }
    }
    HFClient::setOfflineMode(false);
    EXPECT_TRUE(server.hub.requests().empty());
    EXPECT_TRUE(progress.empty());
}
