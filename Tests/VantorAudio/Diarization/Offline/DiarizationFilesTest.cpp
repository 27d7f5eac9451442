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

/// The diarizer downloads and repairs its files.
class DiarizerFiles : public HubTest {
protected:
    static constexpr auto repository = "VantorInference/speaker-diarization-coreml";
    const Path voices = test::resources() / "voices-mini";
    const Path folder = root / "speaker-diarization";

    void publish() { server.add(repository, test::contentsOf(voices / "speaker-diarization")); }
    void install() { files::copy(voices / "speaker-diarization", folder); }

    /// Expects that preparing the files fails, but keeps them, and sends `requests` requests to the hub.
    void expectKept(const char* why, std::size_t requests) {
        const std::size_t before = server.hub.requests().size();
        EXPECT_THROW(OfflineDiarizerManager().prepareModels(root.path()), platform::Error) << why;
        EXPECT_TRUE(files::exists(folder / "Segmentation.mlmodelc/model.mil")) << why;
        EXPECT_EQ(server.hub.requests().size() - before, requests) << why;
    }
    /// How many requests ask the hub for its latest commit, and then for the list of its files.
    static constexpr std::size_t requestsForCommit = 1, requestsForList = 1;
    const std::string listAddress = std::string("/api/models/") + repository + "/tree/main";
};

TEST_F(DiarizerFiles, AreDownloadedAndProcessAnAudioFile) {
    publish();
    OfflineDiarizerManager manager;
    manager.prepareModels(root.path());
    EXPECT_EQ(transfers(), 17u) << "one for each file";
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

TEST_F(DiarizerFiles, AFolderInPlaceOfAFileIsReplaced) {
    publish();
    install();
    files::remove(folder / "plda-parameters.json");
    files::createFolder(folder / "plda-parameters.json");
    OfflineDiarizerManager().prepareModels(root.path());
    EXPECT_TRUE(logged("Downloading the corrupt files again…"));
}

TEST_F(DiarizerFiles, StayWhileAnotherProgramHoldsTheLock) {
    publish();
    install();
    const ModelHub::Lock held({.repo = Repo::diarizer, .directory = root.path()});
    const platform::Task<> reload(
        [&] { OfflineDiarizerManager().prepareModels(root.path(), {}, /*forceRedownload=*/true); });
    EXPECT_FALSE(reload.waitFor(0.3));
    EXPECT_TRUE(files::exists(folder / "FBank.mlmodelc"));
    reload.cancel();
    EXPECT_THROW(reload.value(), platform::CancellationError);
}

TEST_F(DiarizerFiles, StayWhenAMissingOneCannotBeDownloaded) {
    install();
    files::remove(folder / "FBank.mlmodelc");
    server.hub.on(listAddress, {.sendsNothing = true}); // hangs up without an answer
    expectKept("the connection is lost, so it is tried three times", requestsForCommit + 3 * requestsForList);
    server.hub.on(listAddress, {.body = "[{\"type\":"});
    expectKept("the hub's answer is cut", requestsForCommit + requestsForList);
    {
        const platform::Cancellation cancellation;
        cancellation.cancel();
        const platform::CancellationScope scope(cancellation);
        expectKept("cancelled", 0);
    }
    ModelHub::setOfflineMode(true);
    expectKept("offline", 0);
    ModelHub::setOfflineMode(false);
}

TEST_F(DiarizerFiles, StayWhenADamagedOneCannotBeReplaced) {
    install();
    files::write(folder / "plda-parameters.json", "{");
    ModelHub::setOfflineMode(true);
    expectKept("offline", 0);
    ModelHub::setOfflineMode(false);
    server.hub.on(listAddress, {.status = 500, .body = "{}"});
    expectKept("the hub is out of order", requestsForCommit + requestsForList);
}

TEST_F(DiarizerFiles, AreUsedWhenAForcedDownloadFails) {
    install();
    server.hub.on(listAddress, {.status = 500, .body = "{}"});
    OfflineDiarizerManager().prepareModels(root.path(), {}, /*forceRedownload=*/true);
    // This is what the log says when a forced download fails.
    EXPECT_TRUE(logged("Failed to purge diarizer cache during forced reload"));
}
