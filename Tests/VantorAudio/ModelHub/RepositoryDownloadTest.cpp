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

#include <chrono>
#include <filesystem>

using namespace vantor;
using ModelHub::Names;
using testing::ElementsAre;
using testing::IsEmpty;
namespace files = platform::files;

namespace {

constexpr auto eouRepository = "VantorInference/parakeet-eou-streaming-coreml";

const std::map<std::string, std::string> eouFiles{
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

} // namespace

class RepositoryDownloadTest : public HubTest {
protected:
    const platform::Path folder = root / "parakeet-eou-streaming/160ms";
    std::vector<DownloadProgress> progress;
    ModelHub::Request request{.repo = Repo::parakeetEou160,
                              .directory = root.path(),
                              .progressHandler = [this](const auto& step) { progress.push_back(step); }};

    std::vector<std::string> names(const platform::Path& below) const {
        std::vector<std::string> found;
        files::walk(below, [&](const platform::Path& path, const files::Info& info) {
            if (info.isFile) found.push_back(path.lexically_relative(below).string());
            return files::Walk::into;
        });
        return found;
    }
    /// Pretends that the models in this folder were last loaded two days ago.
    static void letTwoDaysPass(const platform::Path& loaded) {
        std::filesystem::last_write_time(loaded / ".vantoraudio-loaded",
                                         std::filesystem::file_time_type::clock::now() -
                                             std::chrono::days(2));
    }
};

TEST_F(RepositoryDownloadTest, IncludeRuleAcceptsWantedFilesAndTheirFolders) {
    using RepositoryDownload::repoIncludeRule;
    const std::vector<std::string> wanted{"160ms/decoder.mlmodelc/", "160ms/vocab.json/"};
    const auto inFolder = repoIncludeRule("160ms", wanted, true);
    const auto atRoot = repoIncludeRule({}, {"Encoder.mlmodelc/", "vocab.json/"}, true);
    const auto withoutMetadata = repoIncludeRule({}, {"Encoder.mlmodelc/"}, false);
    const struct {
        const HFTreeLister::IncludeRule& rule;
        std::string path;
        bool isFolder, included;
    } cases[] = {
        {inFolder, "160ms", true, true},
        {inFolder, "320ms", true, false},
        {inFolder, "160ms/decoder.mlmodelc", true, true},
        {inFolder, "160ms/decoder.mlmodelc/weights", true, true},
        {inFolder, "160ms/other.mlmodelc", true, false},
        {inFolder, "160ms/decoder.mlmodelc/weights/weight.bin", false, true},
        {inFolder, "160ms/vocab.json", false, true},
        {inFolder, "160ms/notes.txt", false, false},
        {inFolder, "vocab.json", false, false},
        {atRoot, "Encoder.mlmodelc/weights", true, true},
        {atRoot, "Other.mlmodelc", true, false},
        {atRoot, "vocab.json", false, true},
        {atRoot, "README.txt", false, true},
        {atRoot, "README.md", false, false},
        {withoutMetadata, "README.txt", false, false},
    };
    for (const auto& c : cases) EXPECT_EQ(c.rule(c.path, c.isFolder), c.included) << c.path;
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
    EXPECT_EQ(transfers(), 6u);
    EXPECT_EQ(progress.front(), (DownloadProgress{0, downloadPhase::Listing{}}));
    EXPECT_EQ(progress.back(), (DownloadProgress{0.5, downloadPhase::Downloading{7, 7}}));

    ModelHub::download(request);
    EXPECT_EQ(transfers(), 6u);
    for (const auto& transfer : server.content.requests()) EXPECT_EQ(transfer.header("authorization"), "");
}

TEST_F(RepositoryDownloadTest, InterruptedDownloadLeavesTheModelIncomplete) {
    server.add(eouRepository, eouFiles);
    const std::string weights = std::string("/") + eouRepository + "/resolve/" + std::string(40, 'a') +
                                "/160ms/streaming_encoder.mlmodelc/weights/weight.bin";
    server.hub.on(weights, {.status = 404});
    EXPECT_THROW(ModelHub::download(request), DownloadError);
    EXPECT_TRUE(files::exists(folder / "streaming_encoder.mlmodelc/coremldata.bin"));
    EXPECT_THAT(ModelCache::incompleteFiles(folder, {"decoder.mlmodelc", "streaming_encoder.mlmodelc"}),
                ElementsAre("streaming_encoder.mlmodelc"));
    server.add(eouRepository, eouFiles);
    ModelHub::download(request);
    EXPECT_THAT(ModelCache::incompleteFiles(folder, {"streaming_encoder.mlmodelc"}), IsEmpty());
}

TEST_F(RepositoryDownloadTest, InterruptedUpdateKeepsTheOldModel) {
    // These networks have no "coremldata.bin".
    const std::string repository = "VantorInference/fsmn-vad-coreml",
                      extra = "FsmnVad.mlmodelc/metadata.json";
    server.add(
        repository,
        {{"FsmnVadPreprocessor.mlmodelc/model.mil", "x"}, {"FsmnVad.mlmodelc/model.mil", "x"}, {extra, "x"}});
    request.repo = Repo::fsmnVad;
    const platform::Path present = ModelHub::ensureFiles(request);
    files::remove(present / extra);
    server.hub.on("/" + repository + "/resolve/" + std::string(40, 'a') + "/" + extra, {.status = 404});
    request.forceDownload = true;
    EXPECT_THROW(ModelHub::ensureFiles(request), DownloadError);
    EXPECT_EQ(ModelHub::findFiles(request), present);
}

TEST_F(RepositoryDownloadTest, CompletesAFolderFromItsOwnCommit) {
    const auto release = [&](const std::string& content, char commit) {
        auto published = eouFiles;
        for (auto& [name, bytes] : published) bytes += name == "160ms/config.json" ? "" : content;
        server.add(eouRepository, published, std::string(40, commit));
    };
    const auto breakOff = [&](char commit) {
        files::remove(folder);
        files::createFolder(folder);
        files::write(folder / ".lavena-0123456789ab", ""); // left by an interrupted write
        server.hub.on("/" + std::string(eouRepository) + "/resolve/" + std::string(40, commit) +
                          "/160ms/streaming_encoder.mlmodelc/weights/weight.bin",
                      {.status = 404});
        EXPECT_THROW(ModelHub::ensureFiles(request), DownloadError);
    };
    const auto contents = [&] {
        const platform::Path present = ModelHub::ensureFiles(request);
        return files::read(present / "decoder.mlmodelc/coremldata.bin") + " " +
               files::read(present / "streaming_encoder.mlmodelc/weights/weight.bin");
    };
    release("-first", 'a');
    breakOff('a');
    release("-second", 'b');
    release("-first", 'a'); // complete again, and then just an older commit
    release("-second", 'b');
    EXPECT_EQ(contents(), "333-first 22-first");

    breakOff('b');
    release("-third", 'c');
    server.hub.interceptAnswers([](const auto& asked, auto& answer) {
        if (asked.path.find(std::string(40, 'b')) != asked.path.npos) answer = {.status = 404, .body = "{}"};
    });
    const std::size_t before = transfers();
    EXPECT_EQ(contents(), "333-third 22-third") << "the hub has lost the second";
    EXPECT_EQ(transfers() - before, 6u) << "the settings are the same";
}

TEST_F(RepositoryDownloadTest, StoresANewReleaseBesideTheOldOne) {
    auto published = eouFiles;
    server.add(eouRepository, published);
    EXPECT_EQ(ModelHub::ensureFiles(request, {"other.mlmodelc"}), folder);
    const auto before = test::contentsOf(folder);
    published["160ms/streaming_encoder.mlmodelc/coremldata.bin"] = "new";
    published["160ms/later.mlmodelc/coremldata.bin"] = "later";
    published.erase("160ms/other.mlmodelc/coremldata.bin");
    server.add(eouRepository, published, std::string(40, 'b'));
    std::size_t transferred = transfers();
    const platform::Path later = ModelHub::ensureFiles(request, {"later.mlmodelc"});
    EXPECT_EQ(later, root / (".releases/0001-" + std::string(40, 'b')) / "parakeet-eou-streaming/160ms");
    EXPECT_EQ(transfers() - transferred, 2u) << "the rest is shared";
    EXPECT_EQ(files::read(later / "streaming_encoder.mlmodelc/coremldata.bin"), "new");
    EXPECT_EQ(test::contentsOf(folder), before);
    EXPECT_EQ(ModelHub::ensureFiles(request), later);
    EXPECT_EQ(ModelHub::ensureFiles(request, {"other.mlmodelc"}), folder) << "the new release has none";

    // Even with only the new folder's path, the old one is found.
    request.directory = later.parent_path().parent_path();
    EXPECT_EQ(ModelHub::findFiles(request, {"other.mlmodelc"}), folder);
    EXPECT_TRUE(ModelHub::hasFiles(request.repo, folder, {"later.mlmodelc"}));

    // A model that doesn't exist, or whose download fails, changes nothing.
    published["160ms/last.mlmodelc/coremldata.bin"] = "last";
    server.add(eouRepository, published, std::string(40, 'c'));
    server.hub.on(std::string("/") + eouRepository + "/resolve/" + std::string(40, 'c') +
                      "/160ms/last.mlmodelc/coremldata.bin",
                  {.status = 404});
    for (const char* name : {"never.mlmodelc", "last.mlmodelc"})
        EXPECT_THROW(ModelHub::ensureFiles(request, {name}), DownloadError) << name;
    EXPECT_EQ(ModelHub::findFiles(request, {"other.mlmodelc"}), folder);
    EXPECT_EQ(ModelHub::findFiles(request, {"later.mlmodelc"}), later);

    // An older release is removed once a newer one has all of its models, and these work.
    transferred = transfers();
    request.forceDownload = true;
    Names used{"decoder.mlmodelc", "joint_decision.mlmodelc", "streaming_encoder.mlmodelc", "later.mlmodelc",
               "vocab.json"};
    const auto load = [&] {
        return ModelHub::loadWithRecovery(request, used, [](auto& from) { return from; });
    };
    const platform::Path last = load();
    EXPECT_EQ(transfers() - transferred, 7u) << "all of it";
    EXPECT_TRUE(files::exists(later)) << "a program may still be using it";
    letTwoDaysPass(last);
    request.forceDownload = false;
    EXPECT_EQ(load(), last);
    EXPECT_FALSE(files::exists(later));
    EXPECT_TRUE(files::exists(last));
    EXPECT_EQ(test::contentsOf(folder), before) << "it has something of its own";

    // Others only know the usual folder, so it is updated rather than removed, and finally used again.
    files::remove(folder / "other.mlmodelc");
    EXPECT_EQ(load(), last);
    EXPECT_EQ(files::read(folder / "later.mlmodelc/coremldata.bin"), "later");
    EXPECT_EQ(files::info(folder / "later.mlmodelc/coremldata.bin")->inode,
              files::info(last / "later.mlmodelc/coremldata.bin")->inode)
        << "it takes no room";
    used = {"decoder.mlmodelc"}; // the other models are no longer loaded
    EXPECT_EQ(load(), folder);
    EXPECT_TRUE(files::exists(last)) << "a program may still be using it";
    letTwoDaysPass(folder);
    EXPECT_EQ(load(), folder);
    EXPECT_FALSE(files::exists(last));
    ModelHub::clearCache(request.repo, root.path());
    EXPECT_THAT(names(root.path()), ElementsAre("parakeet-eou-streaming/.160ms.lock"));
}

/// On such a disk each folder takes up its own space, and inode numbers change with every connection.
TEST_F(RepositoryDownloadTest, RemovesOldReleasesOnADiskWithoutHardLinks) {
    auto published = eouFiles;
    constexpr std::size_t size = 400'000;
    const auto load = [&] {
        return ModelHub::loadWithRecovery(request, {}, [](auto& from) { return from; });
    };
    const auto weights = [&] { return files::read(folder / "decoder.mlmodelc/coremldata.bin").front(); };
    test::runInNamespace(CLONE_NEWNS, [&] {
        test::mountDisk(root.path(), size * 5 / 2);
        const platform::Path releases = root / ".releases";
        files::createFolder(releases);
        ASSERT_EQ(::mount(releases.c_str(), releases.c_str(), nullptr, MS_BIND, nullptr), 0); // blocks links
        for (const char release : {'a', 'b'}) {
            published["160ms/decoder.mlmodelc/coremldata.bin"] = std::string(size, release);
            server.add(eouRepository, published, std::string(40, release));
            request.forceDownload = release == 'b';
            load();
        }
        request.forceDownload = false;
        const platform::Path later = load();
        EXPECT_NE(later, folder);
        for (const std::string& name : names(later)) {
            if (files::info(later / name)->size == size) continue;
            files::copy(later / name, root / "copy");
            files::replace(root / "copy", later / name);
        }
        letTwoDaysPass(later);
        const auto before = names(root.path());
        EXPECT_EQ(load(), later);
        EXPECT_EQ(weights(), 'a') << "there is no room for another copy";
        EXPECT_EQ(names(root.path()), before);

        const std::string larger = "size=" + std::to_string(size * 4);
        ASSERT_EQ(::mount("none", root.path().c_str(), "tmpfs", MS_REMOUNT, larger.c_str()), 0);
        EXPECT_EQ(load(), later);
        EXPECT_EQ(weights(), 'b');
        EXPECT_EQ(load(), folder);
        letTwoDaysPass(folder);
        EXPECT_EQ(load(), folder);
        EXPECT_THAT(files::list(releases), IsEmpty());
    });
}

TEST_F(RepositoryDownloadTest, FindsRootFilesThatModelsHaveToo) {
    server.add(eouRepository, {{"160ms/decoder.mlmodelc/metadata.json", "of the decoder"},
                               {"160ms/decoder.mlmodelc/coremldata.bin", "x"},
                               {"metadata.json", "of all"}});
    EXPECT_THROW(ModelHub::download(request, {"metadata.json"}), DownloadError) << "the others are missing";
    EXPECT_EQ(files::read(folder / "metadata.json"), "of all");
}

TEST_F(RepositoryDownloadTest, RejectsNamesOutsideTheFolderBeforeAnyChange) {
    files::createFolder(folder);
    files::write(folder / ".vantoraudio-revision", "older");
    files::write(folder / "vocab.json", "old");
    files::write(root / "precious.json", "x");
    server.hub.on(std::string("/api/models/") + eouRepository + "/tree/main/160ms",
                  {.body = R"([{"type":"file","path":"160ms/a.json","size":1},
                               {"type":"file","path":"160ms/../../../precious.json","size":1}])"});
    EXPECT_THROW(ModelHub::download(request), DownloadError);
    EXPECT_THAT(names(root.path()), ElementsAre("parakeet-eou-streaming/.160ms.lock",
                                                "parakeet-eou-streaming/160ms/.vantoraudio-revision",
                                                "parakeet-eou-streaming/160ms/vocab.json", "precious.json"));
    EXPECT_EQ(transfers(), 0u);
}

TEST_F(RepositoryDownloadTest, PinnedRevisionReusesAnOlderCache) {
    server.add(eouRepository, eouFiles, std::string(40, 'a'), "f00d");
    ModelRegistry::revisionOverrides() = {{eouRepository, "f00d"}};
    files::createFolder(folder / "decoder.mlmodelc");
    files::write(folder / "decoder.mlmodelc/coremldata.bin", "333");
    files::write(folder / "decoder.mlmodelc/empty.txt", "");
    files::write(folder / "vocab.json", "a vocabulary for all");
    files::write(folder / "config.json", "stale");
    ModelHub::download(request);
    ModelRegistry::revisionOverrides().clear();
    EXPECT_EQ(transfers(), 4u);
    EXPECT_EQ(files::read(folder / "config.json"), "7");
    EXPECT_EQ(files::read(folder / ".vantoraudio-revision"), "f00d\n");
}

TEST_F(RepositoryDownloadTest, ReportsAnEmptyFileThatCannotBeCreated) {
    server.add(eouRepository, {{"160ms/decoder.mlmodelc/" + std::string(300, 'x'), ""}});
    EXPECT_THROW(ModelHub::download(request), platform::FileError);
}

TEST_F(RepositoryDownloadTest, ConcurrentDownloadsShareOneTransfer) {
    server.add(eouRepository, eouFiles);
    request.progressHandler = {};
    platform::TaskGroup<> group;
    for (int i = 0; i < 3; ++i) group.add([&] { ModelHub::download(request); });
    group.results();
    EXPECT_EQ(transfers(), 6u);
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
    EXPECT_TRUE(logged("Downloaded 5/10 latin files"));

    // The first failure ends the download, but complete files stay.
    files::remove(local / "latin");
    server.hub.on("/VantorInference/nemotron-multilingual-coreml/resolve/" + std::string(40, 'a') +
                      "/latin/a.mlmodelc/w7",
                  {.status = 404});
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
