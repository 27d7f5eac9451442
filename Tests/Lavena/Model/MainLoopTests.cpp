#include "LavenaCore/Storage/Database.h"
#include "Tests/Lavena/Model/ScriptedApplication.h"

#include <dlfcn.h>
#include <sys/stat.h>

using namespace lavena;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

/// A folder on a network disk that has gone: every access to it has to wait.
struct HangingFolder {
    std::string path;
    std::function<void()> hang; ///< called instead of the disk; returns when the disk is back
};
std::atomic<const HangingFolder*> hangingFolder = nullptr;

} // namespace

/// Replaces the system's function, which every access to a folder calls first.
extern "C" int stat(const char* path, struct stat* data) noexcept {
    static const auto systemStat =
        reinterpret_cast<int (*)(const char*, struct stat*)>(dlsym(RTLD_NEXT, "stat"));
    const HangingFolder* hanging = hangingFolder;
    if (hanging && std::string_view(path).starts_with(hanging->path)) hanging->hang();
    return systemStat(path, data);
}

namespace {

/// Slow operations must never block the windows.
class MainLoopTests : public ScriptedApplication {
protected:
    /// Blocks a service until the test opens the gate. If the main loop's thread calls this, the test fails.
    void hang() {
        expectNotTheLoopThread();
        ++hangingCalls;
        if (std::this_thread::get_id() == loopThread) return; // the test has failed, but must still end
        gate.wait();
    }
    /// Returns a service that hangs before it returns this result, whatever its arguments are.
    template<class Result>
    auto hangingService(Result result) {
        return [this, result](const auto&...) {
            hang();
            return result;
        };
    }

    const std::thread::id loopThread = std::this_thread::get_id();
    std::atomic<int> hangingCalls = 0;
    Gate gate;
};

TEST_F(MainLoopTests, StaysResponsiveWhileEverythingHangs) {
    struct Desktop : test::Keyring, test::Opener {
        explicit Desktop(std::function<void()> hangs) : hang(std::move(hangs)) {}
        bool has(const Name&) override {
            hang();
            return false;
        }
        void open(const platform::Path&) override { hang(); }
        std::function<void()> hang;
    };
    const auto desktop = std::make_shared<Desktop>([this] { hang(); });
    services.keyring = desktop;
    services.opener = desktop;
    services.installedCallApps = hangingService(std::set<std::string>());
    services.audioActivity = hangingService(std::vector<AudioClientActivity>());
    services.requestMicrophone = hangingService(PermissionState::granted);
    services.findProgram = hangingService(std::optional<platform::Path>());
    services.updateTransport = hangingService(platform::HttpResponse());
    recogniser->load = [this](const auto&) { hang(); };
    change([](LavenaSettings& settings) { settings.autoRecord = true; });

    app = std::make_unique<AppModel>(services);
    app->prepareModel();
    app->showTranscriptFolder();
    app->requestMicrophone();
    app->checkForUpdates(/*manual=*/true);
    app->setAPIKey("key");
    waitFor([&] { return hangingCalls == 8; }); // one for each service above
    constexpr double hour = 3600;
    loop.advance(hour);
    app->showError("still here");
    loop.runDue();
    EXPECT_TRUE(app->isBusy());
    gate.open();
    settle();
}

TEST_F(MainLoopTests, StaysResponsiveWhileTheTranscriptFolderHangs) {
    { // A meeting left open by a crash needs its transcript file at the next start.
        TranscriptStore store(services.databasePath);
        store.append({store.createMeeting("Plan", loop.start - 60).id, 1, 2, Speaker::me, "Hello.", {}});
    }
    platform::Path shownFolder;
    services.askForFolder = [&](const platform::Path& start, const auto&) { shownFolder = start; };
    const auto hangUncancelled = [this] { // real disks hang even if the task is cancelled
        const platform::CancellationScope uncancelled{platform::Cancellation()};
        hang();
    };
    const HangingFolder transcripts{(folder / "transcripts").string(), hangUncancelled};
    hangingFolder = &transcripts;
    app = std::make_unique<AppModel>(services);
    app->prepareModel();
    waitFor([&] { return state().modelStatus.kind == ModelStatus::Case::ready && hangingCalls > 0; });
    waitFor([&] { return state().meetings.front().endedAt.has_value(); });

    app->startMeeting();
    waitFor([&] { return state().recording.isRecording(); });
    const auto id = state().recording.meeting;
    microphone->speak();
    app->stopMeeting(AppModel::StopReason::manual);
    waitFor([&] { return state().recording.isIdle(); });
    app->renameMeeting(id, "Budget");
    waitFor([&] { return state().meetings.front().title == "Budget"; });
    std::optional<bool> hasFile;
    app->findTranscriptFile(id, [&](const auto& file) { hasFile = file.has_value(); });
    app->chooseTranscriptFolder();
    loop.advance(1);
    EXPECT_EQ(hasFile, false) << "the folder doesn't answer in time";
    const auto& home = folder.path();
    EXPECT_EQ(shownFolder, home) << "the user's home instead of the folder that hangs";

    gate.open();
    settle();
    hangingFolder = nullptr;
    std::vector<std::string> files; // of the meeting left open by a crash, and of the one just recorded
    for (const auto& file : transcriptFiles()) files.push_back(file.filename());
    EXPECT_THAT(files, ElementsAre(testing::EndsWith(" Plan.md"), testing::EndsWith(" Budget.md")));
}

TEST_F(MainLoopTests, DoesNotWaitForOtherWriters) {
    const auto id = TranscriptStore(services.databasePath).createMeeting("Plan", loop.start).id;
    start();
    Database otherProgram(services.databasePath, /*readOnly=*/false);
    otherProgram.execute("BEGIN IMMEDIATE"); // until the ROLLBACK, nobody else can write
    app->deleteMeeting(id);
    EXPECT_FALSE(state().banner) << "the loop mustn't wait until the deletion fails";
    settle();
    EXPECT_TRUE(state().banner) << "by now it has failed";
    EXPECT_THAT(titles(), ElementsAre("Plan"));
    otherProgram.execute("ROLLBACK");
    app->deleteMeeting(id);
    settle();
    EXPECT_THAT(titles(), IsEmpty());
}

TEST_F(MainLoopTests, NotifiesObserversOncePerTurn) {
    struct Observer : AppObserver {
        explicit Observer(AppModel& observed) : app(observed) { app.addObserver(*this); }
        ~Observer() override { app.removeObserver(*this); }
        void changed(Changes changes) override {
            ++timesNotified;
            allChanges |= changes;
            if (observerToRemove) app.removeObserver(*observerToRemove);
        }
        AppModel& app;
        AppObserver* observerToRemove = nullptr;
        int timesNotified = 0;
        Changes allChanges;
    };
    start();
    Observer one(*app);
    {
        Observer another(*app);
        another.observerToRemove = &one;
        for (int error = 0; error < 100; ++error) app->showError("again");
        app->setSetupPane(SetupPane::files);
        EXPECT_EQ(one.timesNotified, 0);
        loop.runDue();
        EXPECT_EQ(one.timesNotified, 1);
        EXPECT_EQ(another.timesNotified, 1);
        EXPECT_TRUE(another.allChanges.has(Change::banner) && another.allChanges.has(Change::selection));
    }
    app->showError("nobody hears it");
    loop.runDue();
    EXPECT_EQ(one.timesNotified, 1) << "it has been removed";
}

} // namespace
