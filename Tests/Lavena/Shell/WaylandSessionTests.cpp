#include "Lavena/Shell/AppDelegate.h"

#include "Tests/Lavena/Window/ScriptedWindow.h"
#include "Tests/Support/PrivateSessionManager.h"
#include "Tests/Support/Server.h"

using namespace lavena;
using testing::ElementsAre;

namespace {

/// The real application with a session manager that asks it to end.
class WaylandSessionTests : public ScriptedWindow {
protected:
    WaylandSessionTests() { keepLoopRunning(); }

    /// Waits for this many new notes, and returns all new ones.
    std::vector<std::string> notes(std::size_t count) {
        waitFor([&] { return manager.notes().size() >= read_ + count; });
        auto all = manager.notes();
        all.erase(all.begin(), all.begin() + long(read_));
        read_ += all.size();
        return all;
    }
    void launch() {
        delegate = std::make_unique<AppDelegate>(services);
        EXPECT_THAT(notes(2), ElementsAre("is there", "won't be restored"));
    }
    void launchAndRecord() {
        launch();
        delegate->model().prepareModel();
        waitFor([&] { return !delegate->model().isBusy(); });
        delegate->model().startMeeting();
        waitFor([&] { return isRecording(); });
    }
    bool isRecording() { return delegate->model().state().recording.isRecording(); }
    static void waitFor(const std::function<bool()>& condition) {
        test::waitUntil("the application or the manager", [&] {
            QApplication::processEvents();
            return condition();
        });
    }

    test::PrivateSessionManager manager;
    std::unique_ptr<AppDelegate> delegate;

private:
    /// Keeps the loop running while the application asks or waits.
    void keepLoopRunning() {
        QTimer::singleShot(1, &context_, [this] {
            keepLoopRunning();
            loop.runDue();
        });
    }

    std::size_t read_ = 0;
    QObject context_;
};

TEST_F(WaylandSessionTests, EndsAtOnceIfNothingWouldBeLost) {
    launch();
    manager.send("end");
    EXPECT_THAT(notes(2), ElementsAre("end", "is ready"));
    EXPECT_FALSE(delegate->isQuitting()) << "another program may still keep the session";
    manager.send("die");
    EXPECT_EQ(QApplication::exec(), 0);
}

TEST_F(WaylandSessionTests, DuringARecordingTheUserDecides) {
    launchAndRecord();
    manager.send("save");
    EXPECT_THAT(notes(2), ElementsAre("save", "is ready"));

    EXPECT_TRUE(answering([](QDialog& dialog) { dialog.reject(); },
                          [&] {
                              manager.send("end");
                              EXPECT_THAT(notes(4), ElementsAre("end", "asks", "stays", "is ready"));
                          }));
    EXPECT_TRUE(isRecording());

    platform::Stream<bool> mayRecognise;
    recogniser->before = [&] { mayRecognise.next(); };
    microphone->speak();
    QTimer timer;
    QObject::connect(&timer, &QTimer::timeout, [&] {
        if (!delegate->isQuitting()) return;
        timer.stop();
        manager.send("wait");
        EXPECT_THAT(notes(3), ElementsAre("end", "asks", "wait")) << "the last words are still to come";
        mayRecognise.finish();
    });
    timer.start(1);
    manager.send("end");
    EXPECT_TRUE(answering([](QDialog& dialog) { dialog.accept(); }, [] { QApplication::exec(); }));
    EXPECT_THAT(notes(2), ElementsAre("agrees", "is ready"));
    EXPECT_TRUE(delegate->model().state().isAllSaved());
}

TEST_F(WaylandSessionTests, NeedsNoAnswerOnceEverythingIsSaved) {
    launchAndRecord();
    manager.send("end");
    const auto endCall = [&](QDialog&) { delegate->model().stopMeeting(AppModel::StopReason::callEnded); };
    EXPECT_TRUE(answering(endCall, [] { QApplication::exec(); }));
    EXPECT_THAT(notes(4), ElementsAre("end", "asks", "agrees", "is ready"));
}

TEST_F(WaylandSessionTests, ManagerMayCancelOrExitBeforeTheAnswer) {
    launchAndRecord();
    bool isOver = false;
    EXPECT_TRUE(answering(
        [&](QDialog& dialog) {
            manager.send("cancel"); // the user has cancelled the logout
            waitFor([&] { return !dialog.isVisible(); });
            isOver = true;
        },
        [&] {
            manager.send("end");
            waitFor([&] { return isOver; });
        }));
    EXPECT_THAT(notes(4), ElementsAre("end", "asks", "cancel", "is ready"));

    isOver = false;
    EXPECT_TRUE(answering(
        [&](QDialog& dialog) {
            manager.exit();
            dialog.reject();
            isOver = true;
        },
        [&] {
            manager.send("end");
            waitFor([&] { return isOver; });
        }));
    EXPECT_TRUE(isRecording());
}

TEST_F(WaylandSessionTests, SystemEndsARecordingWithoutAsking) {
    launchAndRecord();
    manager.send("die");
    EXPECT_FALSE(answering([](QDialog& dialog) { dialog.reject(); }, [] { QApplication::exec(); }));
    EXPECT_TRUE(delegate->model().state().isAllSaved());
}

/// SESSION_MANAGER may be outdated, or name a manager that hangs or refuses every program.
TEST_F(WaylandSessionTests, StartsWithoutAManager) {
    const auto starts = [this] {
        AppDelegate application(services);
        application.model().prepareModel();
        waitFor([&] { return !application.model().isBusy(); });
    };
    manager.suspend();
    starts();
    manager.exit();
    starts();
    const test::PrivateSessionManager wary(test::PrivateSessionManager::Welcome::nobody);
    starts();
}

} // namespace
