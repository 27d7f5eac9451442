#include "LavenaCore/Storage/Database.h"
#include "Tests/Lavena/Model/ScriptedApplication.h"

#include <dlfcn.h>
#include <sys/stat.h>

using namespace lavena;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

/// Every access to this folder hangs, as on a network disk that has gone.
struct HangingFolder {
    std::string path;
    std::function<void()> hang;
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
    /// Returns a function that hangs until the end of the test.
    template<class Result>
    std::function<Result()> hanging(Result result) {
        return [this, result] {
            hang();
            return result;
        };
    }
    void hang() {
        expectNotTheLoopThread();
        ++hung;
        while (std::this_thread::get_id() != loopThread && mayContinue.next()) {
        }
    }

    const std::thread::id loopThread = std::this_thread::get_id();
    std::atomic<int> hung = 0;
    platform::Stream<bool> mayContinue;
};

TEST_F(MainLoopTests, StaysResponsiveWhileEverythingHangs) {
    struct Desktop : test::Keyring, test::Opener {
        explicit Desktop(std::function<void()> wait) : hang(std::move(wait)) {}
        bool has(const Name&) override { return hang(), false; }
        void open(const platform::Path&) override { hang(); }
        std::function<void()> hang;
    };
    const auto desktop = std::make_shared<Desktop>([this] { hang(); });
    services.keyring = desktop;
    services.opener = desktop;
    services.installedApplications = hanging(std::set<std::string>());
    services.audioActivity = hanging(std::vector<AudioClientActivity>());
    services.requestMicrophone = hanging(PermissionState::granted);
    services.findProgram = [this](ChatEngine) { return hang(), std::nullopt; };
    services.updateTransport = [this](const platform::HttpRequest&) {
        return hang(), platform::HttpResponse();
    };
    recogniser->load = [this](const auto&) { hang(); };
    change([](LavenaSettings& settings) { settings.autoRecord = true; });

    model = std::make_unique<Model>(services);
    model->prepareModel();
    model->showTranscriptFolder();
    model->requestMicrophone();
    model->checkForUpdates(true);
    model->setAPIKey("key");
    waitFor([&] { return hung == 8; });
    loop.advance(3600);
    model->showError("still here");
    loop.runDue();
    EXPECT_TRUE(model->isBusy());
    mayContinue.finish();
    settle();
}

TEST_F(MainLoopTests, StaysResponsiveWhileTheTranscriptFolderHangs) {
    {
        TranscriptStore store(services.databasePath); // left by a crash
        store.append({store.createMeeting("Plan", loop.start - 60).id, 1, 2, Speaker::me, "Hello.", {}});
    }
    platform::Path start;
    services.askForFolder = [&](const platform::Path& path, const auto&) { start = path; };
    const HangingFolder hanging{(folder / "transcripts").string(), [this] {
                                    const platform::CancellationScope uncancelled{platform::Cancellation()};
                                    hang();
                                }};
    hangingFolder = &hanging;
    model = std::make_unique<Model>(services);
    model->prepareModel();
    waitFor([&] { return state().modelStatus.kind == ModelStatus::Case::ready && hung > 0; });
    waitFor([&] { return state().meetings.front().endedAt.has_value(); });

    model->startMeeting();
    waitFor([&] { return state().recording.isRecording(); });
    const auto id = state().recording.meeting;
    microphone->speak();
    model->stopMeeting(Model::StopReason::manual);
    waitFor([&] { return state().recording.isIdle(); });
    model->renameMeeting(id, "Budget");
    waitFor([&] { return state().meetings.front().title == "Budget"; });
    std::optional<bool> hasFile;
    model->findTranscriptFile(id, [&](const auto& file) { hasFile = file.has_value(); });
    model->chooseTranscriptFolder();
    loop.advance(1);
    EXPECT_EQ(hasFile, false);
    EXPECT_EQ(start, folder.path()); // the user's home

    mayContinue.finish();
    settle();
    hangingFolder = nullptr;
    std::vector<std::string> files;
    for (const auto& file : platform::files::list(folder / "transcripts")) files.push_back(file.filename());
    EXPECT_THAT(files, ElementsAre(testing::EndsWith(" Plan.md"), testing::EndsWith(" Budget.md")));
}

TEST_F(MainLoopTests, DoesNotWaitForOtherWriters) {
    const auto id = TranscriptStore(services.databasePath).createMeeting("Plan", loop.start).id;
    start();
    Database other(services.databasePath, false);
    other.execute("BEGIN IMMEDIATE");
    model->deleteMeeting(id);
    EXPECT_FALSE(state().banner); // it would already be there if the loop had waited
    settle();
    EXPECT_TRUE(state().banner);
    EXPECT_THAT(titles(), ElementsAre("Plan"));
    other.execute("ROLLBACK");
    model->deleteMeeting(id);
    settle();
    EXPECT_THAT(titles(), IsEmpty());
}

TEST_F(MainLoopTests, NotifiesObserversOncePerTurn) {
    struct Watcher : AppObserver {
        Watcher(Model& watched, AppObserver* gone) : model(watched), other(gone) { model.addObserver(*this); }
        ~Watcher() override { model.removeObserver(*this); }
        void changed(Changes changes) override {
            ++turns;
            all |= changes;
            if (other) model.removeObserver(*other);
        }
        Model& model;
        AppObserver* other;
        int turns = 0;
        Changes all;
    };
    start();
    Watcher last(*model, nullptr);
    {
        Watcher first(*model, &last);
        for (int error = 0; error < 100; ++error) model->showError("again");
        model->setSetupPane(SetupPane::files);
        EXPECT_EQ(last.turns, 0);
        loop.runDue();
        EXPECT_EQ(last.turns, 1);
        EXPECT_EQ(first.turns, 1);
        EXPECT_TRUE(first.all.has(Change::banner) && first.all.has(Change::selection));
    }
    model->showError("nobody hears it");
    loop.runDue();
    EXPECT_EQ(last.turns, 1);
}

} // namespace
