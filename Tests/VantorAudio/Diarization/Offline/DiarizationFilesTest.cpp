#include "Platform/Net/Http.h"
#include "Platform/Tasks/Task.h"
#include "Tests/Support/FolderContents.h"
#include "Tests/Support/Resources.h"
#include "Tests/VantorAudio/ModelHub/HubTest.h"
#include "VantorAudio/Diarization/Offline/OfflineDiarizerManager.h"
#include "VantorAudio/ModelHub/ModelHub.h"

using namespace vantor;
using platform::Path;
namespace files = platform::files;

/// The diarizer's own files are downloaded and repaired.
class DiarizerFiles : public HubTest {
protected:
    static constexpr auto repository = "VantorInference/speaker-diarization-coreml";
    const Path voices = test::resources() / "voices-mini";
    const Path folder = root / "speaker-diarization";

    void publish() { server.add(repository, test::contentsOf(voices / "speaker-diarization")); }
    void install() { files::copy(voices / "speaker-diarization", folder); }
};

TEST_F(DiarizerFiles, AreDownloadedAndProcessAnAudioFile) {
    publish();
    OfflineDiarizerManager manager;
    manager.prepareModels(root.path());
    EXPECT_EQ(transfers(), 17u);
    const auto result = manager.process(voices / "meetings" / "meeting1.flac");
    EXPECT_GT(result.segments.size(), 1u);
    EXPECT_GT(result.timings->audioLoadingSeconds, 0);
    EXPECT_THROW(manager.process(root / "none.wav"), platform::Error);
}

TEST_F(DiarizerFiles, DamagedParametersAreDownloadedAgain) {
    publish();
    install();
    files::write(folder / "plda-parameters.json", "{");
    OfflineDiarizerManager().prepareModels(root.path());
    EXPECT_EQ(transfers(), 1u);
    EXPECT_EQ(files::read(folder / "plda-parameters.json"),
              files::read(voices / "speaker-diarization/plda-parameters.json"));
}

TEST_F(DiarizerFiles, UnreadableParametersAreDownloadedAgain) {
    publish();
    install();
    files::remove(folder / "plda-parameters.json");
    files::createFolder(folder / "plda-parameters.json");
    OfflineDiarizerManager().prepareModels(root.path());
    EXPECT_TRUE(logged("Fetching what is damaged anew…"));
}

TEST_F(DiarizerFiles, StayWhileAnotherProgramHoldsTheLock) {
    publish();
    install();
    const ModelHub::Lock held({.repo = Repo::diarizer, .directory = root.path()});
    const platform::Task<> reload([&] { OfflineDiarizerManager().prepareModels(root.path(), {}, true); });
    EXPECT_FALSE(reload.waitFor(0.3));
    EXPECT_TRUE(files::exists(folder / "FBank.mlmodelc"));
    reload.cancel();
    EXPECT_THROW(reload.value(), platform::CancellationError);
}

TEST_F(DiarizerFiles, StayWhenTheyCannotBeReplaced) {
    const std::string list = std::string("/api/models/") + repository + "/tree/main";
    const auto expectKept = [&](const char* what, std::size_t requests) {
        const std::size_t before = server.hub.requests().size();
        EXPECT_THROW(OfflineDiarizerManager().prepareModels(root.path()), platform::Error) << what;
        EXPECT_TRUE(files::exists(folder / "Segmentation.mlmodelc/model.mil")) << what;
        EXPECT_EQ(server.hub.requests().size() - before, requests) << what;
    };
    install();
    files::remove(folder / "FBank.mlmodelc");
    server.hub.on(list, {.sendsNothing = true});
    expectKept("the connection is lost", 4);
    server.hub.on(list, {.body = "[{\"type\":"});
    expectKept("the hub's answer is cut", 2);
    {
        const platform::Cancellation cancellation;
        cancellation.cancel();
        const platform::CancellationScope scope(cancellation);
        expectKept("cancelled", 0);
    }
    ModelHub::setOfflineMode(true);
    expectKept("offline", 0);
    files::copy(voices / "speaker-diarization/FBank.mlmodelc", folder / "FBank.mlmodelc");
    const std::string parameters = files::read(folder / "plda-parameters.json");
    files::write(folder / "plda-parameters.json", "{");
    expectKept("offline, damaged", 0);
    ModelHub::setOfflineMode(false);
    server.hub.on(list, {.status = 500, .body = "{}"});
    expectKept("the hub is out of order, damaged", 2);

    files::write(folder / "plda-parameters.json", parameters);
    OfflineDiarizerManager().prepareModels(root.path(), {}, /*forceRedownload=*/true);
    EXPECT_TRUE(logged("Failed to purge diarizer cache during forced reload"));
}
