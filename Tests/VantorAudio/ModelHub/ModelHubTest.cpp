#include "VantorAudio/ModelHub/ModelHub.h"

#include "Platform/Net/Http.h"
#include "Platform/Tasks/Task.h"
#include "Tests/Support/Failure.h"
#include "Tests/Support/FolderContents.h"
#include "Tests/Support/Resources.h"
#include "Tests/VantorAudio/ModelHub/HubTest.h"
#include "VantorAudio/ModelHub/DownloadError.h"
#include "VantorAudio/ModelHub/ModelNames.h"
#include "VantorAudio/VoiceActivity/FsmnVadManager.h"

#include <gmock/gmock.h>

#include <cerrno>

using namespace vantor;
using platform::Path;
using testing::ElementsAre;
using testing::UnorderedElementsAre;
namespace files = platform::files;

namespace {

constexpr auto repository = "VantorInference/speaker-diarization-coreml";
/// Most tests open only these two of the diarizer's four models. But all of them are downloaded.
const std::vector<std::string> openedModels{"PldaRho.mlmodelc", "FBank.mlmodelc"};

/// The demonstration networks, as files on the hub.
std::map<std::string, std::string> diarizerFiles() {
    return test::contentsOf(test::resources() / "voices-mini/speaker-diarization");
}

} // namespace

class ModelHubTest : public HubTest {
protected:
    const Path folder = root / "speaker-diarization";
    std::vector<double> fractions;
    ModelHub::Request request{
        .repo = Repo::diarizer,
        .directory = root.path(),
        .variant = "offline",
        .progressHandler = [this](const auto& step) { fractions.push_back(step.fractionCompleted); }};

    /// Copies all models to their folder, without a download.
    void install() { files::copy(test::resources() / "voices-mini/speaker-diarization", folder); }
};

TEST_F(ModelHubTest, FetchesModelsOnceAndOpensThem) {
    server.add(repository, diarizerFiles());
    const auto models = ModelHub::loadModels(request, openedModels);
    EXPECT_EQ(models.size(), 2u);
    EXPECT_TRUE(
        models.at("PldaRho.mlmodelc").modelDescription().inputDescriptionsByName.contains("embeddings"));
    EXPECT_TRUE(std::is_sorted(fractions.begin(), fractions.end()));
    const std::size_t requestCount = server.hub.requests().size();
    EXPECT_GT(requestCount, 0u);

    fractions.clear();
    ModelHub::loadModels(request, {"PldaRho.mlmodelc", "FBank.mlmodelc", "Embedding.mlmodelc"});
    EXPECT_EQ(server.hub.requests().size(), requestCount);
    // The first half is for the download, which isn't necessary now. The second half has three steps, one for
    // each model.
    EXPECT_THAT(fractions, ElementsAre(0.5, 0.5, testing::DoubleNear(0.5 + 0.5 / 3, 1e-4),
                                       testing::DoubleNear(0.5 + 1.0 / 3, 1e-4), 1));
    EXPECT_TRUE(logged("Found speaker-diarization locally, no download needed"));
}

TEST_F(ModelHubTest, AFailedDownloadLeavesTheOtherModelsAlone) {
    install();
    files::remove(folder / "FBank.mlmodelc");
    const std::string list = std::string("/api/models/") + repository + "/tree/main";
    const struct {
        test::HttpServer::Answer answer;
        const char* what;
    } cases[] = {
        {{.body = "<html>Please sign in</html>"}, "a page"},
        {{.status = 404, .body = "{}"}, "not found"},
        {{.sendsNothing = true}, "no answer"},
    };
    for (const auto& c : cases) {
        server.hub.on(list, c.answer);
        EXPECT_THROW(ModelHub::loadModels(request, openedModels), platform::Error) << c.what;
        for (const char* name : {"PldaRho.mlmodelc", "Embedding.mlmodelc", "Segmentation.mlmodelc"})
            EXPECT_TRUE(files::exists(folder / name / "model.mil")) << c.what;
    }
}

TEST_F(ModelHubTest, KeepsModelsThatCannotBeRepaired) {
    install(); // but the hub has no such repository
    files::write(folder / "FBank.mlmodelc/model.mil", "damaged");
    EXPECT_THROW(ModelHub::loadModels(request, openedModels), platform::MLModelError);
    EXPECT_THROW(ModelHub::loadWithRecovery(request, {"PldaRho.mlmodelc"},
                                            [](const Path&) { throw std::runtime_error("damaged"); }),
                 std::runtime_error);
    EXPECT_TRUE(files::exists(folder / "PldaRho.mlmodelc/model.mil"));
}

TEST_F(ModelHubTest, DownloadsDamagedModelsAgain) {
    server.add(repository, diarizerFiles());
    install();
    files::write(folder / "PldaRho.mlmodelc/model.mil", "damaged");
    EXPECT_EQ(ModelHub::loadModels(request, openedModels).size(), 2u);
    EXPECT_EQ(transfers(), 1u); // the damaged file

    // Now the hub's file has the same damage, so another download can't help.
    auto damaged = diarizerFiles();
    damaged["PldaRho.mlmodelc/model.mil"] = "damaged";
    server.add(repository, damaged);
    files::write(folder / "PldaRho.mlmodelc/model.mil", "damaged");
    EXPECT_THROW(ModelHub::loadModels(request, openedModels), platform::MLModelError);
    EXPECT_TRUE(logged("Load still failing but all 17 required speaker-diarization files match"));
}

TEST_F(ModelHubTest, DownloadsAFileAgainWhoseLossOnlyShowsWhenLoading) {
    // Publishes two of the demonstration networks under the names of a voice detector.
    std::map<std::string, std::string> published;
    for (const auto& [name, bytes] : diarizerFiles())
        for (const auto& [from, to] :
             {std::pair("FBank.", "FsmnVadPreprocessor."), std::pair("PldaRho.", "FsmnVad.")})
            if (name.starts_with(from)) published[to + name.substr(std::string(from).size())] = bytes;
    server.add("VantorInference/fsmn-vad-coreml", published);
    const test::ScopedEnvironment home("XDG_DATA_HOME", root.path().string());
    FsmnVadModels::downloadAndLoad();
    const Path lost = FsmnVadModels::download() / "FsmnVad.mlmodelc/model.mil";
    files::remove(lost); // looks like a download that an older version left unfinished
    FsmnVadModels::downloadAndLoad();
    EXPECT_TRUE(files::exists(lost));
}

TEST_F(ModelHubTest, ReportsTheLoadErrorOnAReadOnlyDisk) {
    server.add(repository, diarizerFiles());
    install();
    files::write(folder / "PldaRho.mlmodelc/model.mil", "damaged");
    // Nobody can create this file, as on a read-only disk. So the lock can't be acquired.
    std::filesystem::create_symlink("/sys/none", root / ".speaker-diarization.lock");
    EXPECT_THROW(ModelHub::loadModels(request, openedModels), platform::MLModelError);
}

TEST_F(ModelHubTest, ConcurrentProgramsRepairAModelOnce) {
    server.add(repository, diarizerFiles());
    install();
    request.progressHandler = {};
    const Path damaged = folder / "PldaRho.mlmodelc/model.mil";
    files::write(damaged, "damaged");
    platform::TaskGroup<std::string> programs;
    for (int i = 0; i < 4; ++i)
        programs.add([&] {
            return ModelHub::loadWithRecovery(request, {}, [&](const Path&) {
                const std::string text = files::read(damaged);
                platform::sleepSeconds(0.05); // time for another program to repair the file
                if (text == "damaged") throw std::runtime_error(text);
                EXPECT_EQ(files::read(damaged), text) << "nobody replaces a repaired file";
                return text;
            });
        });
    for (const std::string& text : programs.results()) EXPECT_NE(text, "damaged");
    EXPECT_EQ(transfers(), 1u);
}

TEST_F(ModelHubTest, DownloadsUnusableFilesOncePerRelease) {
    auto published = diarizerFiles();
    const std::size_t fileCount = published.size();
    int loads = 0;
    const auto load = [&](const Path& from) {
        ++loads;
        if (files::read(from / "plda-parameters.json") == "unusable") throw std::runtime_error("not for us");
    };
    published["plda-parameters.json"] = "unusable";
    server.add(repository, published, std::string(40, 'b'));
    for (int i = 0; i < 3; ++i)
        EXPECT_THROW(ModelHub::loadWithRecovery(request, {}, load), std::runtime_error);
    EXPECT_EQ(loads, 3);
    EXPECT_EQ(transfers(), fileCount);
    EXPECT_TRUE(logged("not downloading them again"));

    published["plda-parameters.json"] = "usable";
    server.add(repository, published, std::string(40, 'c'));
    ModelHub::loadWithRecovery(request, {}, load);
    EXPECT_EQ(transfers(), fileCount + 1);
    request.forceDownload = true;
    ModelHub::loadWithRecovery(request, {}, load);
    EXPECT_EQ(transfers(), fileCount + 1 + fileCount);
}

TEST_F(ModelHubTest, OfflineModeUsesLocalFiles) {
    ModelHub::setOfflineMode(true);
    EXPECT_EQ(test::failure<DownloadError>([&] { ModelHub::loadModels(request, openedModels); }),
              "VantorAudio offline mode: required models missing for speaker-diarization: "
              "Embedding.mlmodelc, FBank.mlmodelc, PldaRho.mlmodelc, Segmentation.mlmodelc, "
              "plda-parameters.json")
        << "all files of the variant are required, whichever are opened";
    install();
    EXPECT_EQ(ModelHub::loadModels(request, openedModels).size(), 2u);
    files::write(folder / "PldaRho.mlmodelc/model.mil", "damaged");
    EXPECT_THROW(ModelHub::loadModels(request, openedModels), platform::MLModelError);
    EXPECT_TRUE(files::exists(folder / "PldaRho.mlmodelc/model.mil"));
    ModelHub::setOfflineMode(false);
    EXPECT_TRUE(server.hub.requests().empty());
}

TEST_F(ModelHubTest, RetriesAFailedLoadOnlyIfTheFilesMayBeDamaged) {
    server.add(repository, diarizerFiles());
    install();
    files::write(folder / "mine", "x"); // no file of the hub, but it must stay
    const std::set<std::string> required{"PldaRho.mlmodelc", "plda-parameters.json"};

    // None of these errors is the fault of the files.
    struct DiskFull : platform::Error, ModelCachePreservingError {
        DiskFull() : Error("disk full") {}
        bool preservesModelCache() const override { return true; }
    };
    int calls = 0;
    const auto failingWith = [&](auto error) {
        return [&calls, error](const Path&) {
            ++calls;
            throw error;
        };
    };
    EXPECT_THROW(ModelHub::loadWithRecovery(request, required, failingWith(DiskFull())), DiskFull);
    const platform::FileError noSpace("write", folder, ENOSPC);
    EXPECT_THROW(ModelHub::loadWithRecovery(request, required, failingWith(noSpace)), platform::FileError);
    EXPECT_THROW(ModelHub::loadWithRecovery(request, required, failingWith(platform::CancellationError())),
                 platform::CancellationError);
    EXPECT_EQ(calls, 3) << "one for each error";
    EXPECT_TRUE(files::exists(folder / "mine"));

    files::write(folder / "plda-parameters.json", "damaged");
    const Path loaded = ModelHub::loadWithRecovery(request, required, [](const Path& from) {
        if (files::read(from / "plda-parameters.json") == "damaged")
            throw std::runtime_error("can't read this");
        return from / "PldaRho.mlmodelc";
    });
    EXPECT_TRUE(files::exists(loaded));
    EXPECT_EQ(transfers(), 1u);
    EXPECT_TRUE(files::exists(folder / "mine"));
}

TEST_F(ModelHubTest, ClearsItsFolders) {
    const test::ScopedEnvironment home("HOME", root.path().string()),
        data("XDG_DATA_HOME", (root / "data").string());
    const Path own = MLModelConfigurationUtils::defaultModelsDirectory(Repo::diarizer);
    EXPECT_EQ(own, root / "data/VantorAudio/Models/speaker-diarization");
    files::createFolder(own);
    install();
    ModelHub::clearAllCaches();
    ModelHub::clearAllCaches(); // does nothing if there are none
    EXPECT_FALSE(files::exists(own));
    EXPECT_TRUE(files::exists(folder)) << "this folder was chosen by the caller";
    ModelHub::clearCache(Repo::diarizer, root.path());
    EXPECT_THROW(ModelHub::clearCache(Repo::diarizer, root.path()), platform::FileError) << "nothing is left";
}

TEST(Repo, NamesFoldersAndAddresses) {
    const RepoInfo& diarizer = repoInfo(Repo::diarizer);
    EXPECT_EQ(diarizer.remotePath, repository);
    EXPECT_EQ(diarizer.folderName, "speaker-diarization");
    const RepoInfo& part = repoInfo(Repo::kokoroAneZh);
    EXPECT_EQ(part.remotePath, "VantorInference/kokoro-82m-coreml");
    EXPECT_EQ(part.subPath, "ANE-zh");
    EXPECT_EQ(part.folderName, "kokoro-82m-coreml/ANE-zh");
    EXPECT_EQ(repoInfo(Repo::lfm3AudioCoreAI).folderName, "lfm3-audio-2b-coreai");
    for (int i = 0; i < repoCount; ++i) {
        const std::string& fullName = repoInfo(Repo(i)).rawValue;
        EXPECT_EQ(repoNamed(fullName), Repo(i));
    }
    EXPECT_EQ(repoNamed("vantorinference/speaker-diarization-coreml"), std::nullopt);
    EXPECT_EQ(repoNamed(std::string(repository) + "/"), std::nullopt);
}

TEST(ModelNames, VariantsChooseTheFiles) {
    using ModelNames::getRequiredModelNames;
    EXPECT_EQ(getRequiredModelNames(Repo::diarizer, "offline").size(), 4 + 1u) << "models and parameters";
    EXPECT_THAT(getRequiredModelNames(Repo::diarizer, "Offline"),
                UnorderedElementsAre("pyannote_segmentation.mlmodelc", "wespeaker_v2.mlmodelc"))
        << "an unknown variant stands for the default one";
    EXPECT_THAT(getRequiredModelNames(Repo::parakeetV3, "int8-v2"),
                UnorderedElementsAre("Preprocessor.mlmodelc", "Encoder_v2.mlmodelc", "Decoder.mlmodelc",
                                     "JointDecisionv3.mlmodelc"));
    EXPECT_THAT(getRequiredModelNames(Repo::lseendAmi, "100ms/ls_eend_ami_100ms"),
                ElementsAre("100ms/ls_eend_ami_100ms.mlmodelc"));
    EXPECT_EQ(getRequiredModelNames(Repo::lseendAmi).size(), 4 * 5u) << "all variants, with all step sizes";
    EXPECT_TRUE(getRequiredModelNames(Repo::canary1bV2).contains("EncoderInt4.mlmodelc"));
    EXPECT_TRUE(getRequiredModelNames(Repo::canary1bV2, ModelNames::Canary::rawValue(CanaryPrecision::fp16))
                    .contains("Encoder.mlmodelc"));
    EXPECT_TRUE(getRequiredModelNames(Repo::parakeetUnified, "offline-fp16")
                    .contains("parakeet_unified_encoder.mlmodelc"));
    EXPECT_EQ(getRequiredModelNames(Repo::parakeetUnified, "streaming").size(), 4u);
    EXPECT_THAT(getRequiredModelNames(Repo::localVqe, "v1.2-256ms"),
                ElementsAre("localvqe-v1.2-1.3M-256ms.mlmodelc"));
    EXPECT_EQ(getRequiredModelNames(Repo::localVqe, "v1.2-32ms").size(), 4u)
        << "unknown, so it stands for the default: all variants";
    const auto quantised = getRequiredModelNames(Repo::supertonic3, "ane-q8");
    EXPECT_TRUE(quantised.contains("VectorEstimatorVariants/VectorEstimator_v2_L256_q8.mlmodelc"));
    EXPECT_FALSE(quantised.contains("VectorEstimator_v2.mlmodelc"));
}

TEST(ModelNames, ReadVariantNames) {
    EXPECT_EQ(ModelNames::PocketTTS::placement("ane-state"), PocketTtsModelPlacement::aneState);
    EXPECT_EQ(ModelNames::PocketTTS::placement("ANE"), std::nullopt);
    EXPECT_EQ(ModelNames::LocalVQE::variant("v1.2"), LocalVqeVariant::v12);
    EXPECT_EQ(ModelNames::LocalVQE::chunk("16ms"), LocalVqeChunk::realtime16ms);
    EXPECT_EQ(ModelNames::ParakeetUnified::precision("fp16"), UnifiedEncoderPrecision::fp16);
    EXPECT_EQ(ModelNames::ParakeetUnified::rawValue(UnifiedEncoderPrecision::int8), "int8");
}

TEST(ModelNames, AnEnvironmentVariableChoosesTheVariant) {
    // Any setting but "ane" stands for "gpu". Capitals and blanks around it don't matter.
    for (const auto& [setting, folder] :
         std::map<std::string, std::string>{{" ANE\n", "ane"}, {"cpu", "gpu"}}) {
        const test::ScopedEnvironment variable("VANTORAUDIO_LUXTTS_VARIANT", setting);
        EXPECT_TRUE(ModelNames::getRequiredModelNames(Repo::luxtts).contains(folder + "/FmDecoder.mlmodelc"));
    }
}

TEST(ModelNames, SortformerVariantsFitTheirConfigurations) {
    using namespace ModelNames::Sortformer;
    for (const Variant variant : allVariants) {
        const SortformerConfig config = defaultConfiguration(variant);
        EXPECT_TRUE(isCompatible(variant, config));
        EXPECT_EQ(bundle(config), bundle(variant));
    }
    EXPECT_FALSE(isCompatible(Variant::fastV2, defaultConfiguration(Variant::balancedV2)));
    EXPECT_EQ(bundle(SortformerConfig{}), std::nullopt) << "`modelVariant` isn't set";
    EXPECT_EQ(bundle(defaultVariant), "v3/fp16/Sortformer_v2.1.mlmodelc");
}
