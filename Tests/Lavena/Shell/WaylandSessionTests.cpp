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

    /// Waits until the manager's log has this many new lines, and returns all new ones: the manager's orders,
    /// as in "manager: end", and Lavena's replies.
    std::vector<std::string> newLogLines(std::size_t count) {
        waitFor([&] { return manager.notes().size() >= readLines_ + count; });
        std::vector<std::string> lines;
        for (const std::string& note : manager.notes()) {
            const auto reply = replies.find(note);
            lines.push_back(reply == replies.end() ? "manager: " + note : reply->second);
        }
        lines.erase(lines.begin(), lines.begin() + long(readLines_));
        readLines_ += lines.size();
        return lines;
    }
    static inline const std::map<std::string, std::string> replies = {
        {"is there", "Lavena has started"},
        {"won't be restored", "Lavena needn't be started at the next login"},
        {"asks", "Lavena asks the user"},
        {"stays", "Lavena wants to stay"},
        {"agrees", "Lavena agrees to end"},
        {"is ready", "Lavena is ready"},
    };

    void launch() {
        delegate = std::make_unique<AppDelegate>(services);
        EXPECT_THAT(newLogLines(2),
                    ElementsAre("Lavena has started", "Lavena needn't be started at the next login"));
    }
    void launchAndRecord() {
        launch();
        delegate->model().prepareModel();
        waitFor([&] { return !delegate->model().isBusy(); });
        delegate->model().startMeeting();
        waitFor([&] { return isRecording(); });
    }
    bool isRecording() { return delegate->model().state().recording.isRecording(); }
    static void runUntilItQuits() { QApplication::exec(); }
    static void waitFor(const std::function<bool()>& condition) {
        test::waitUntil("the application or the manager", [&] {
            QApplication::processEvents();
            return condition();
        });
    }

    test::PrivateSessionManager manager;
    std::unique_ptr<AppDelegate> delegate;

private:
    /// Keeps the application's loop running while Qt's loop runs, for example during a question.
    void keepLoopRunning() {
        QTimer::singleShot(1, &context_, [this] {
            keepLoopRunning();
            loop.runDue();
        });
    }

    std::size_t readLines_ = 0; ///< how much of the log newLogLines() has returned
    QObject context_;
};

TEST_F(WaylandSessionTests, EndsWithoutAQuestionIfNothingWouldBeLost) {
    launch();
    manager.send("end");
    EXPECT_THAT(newLogLines(2), ElementsAre("manager: end", "Lavena is ready"));
    EXPECT_FALSE(delegate->isQuitting()) << "another program may still prevent the end of the session";
    manager.send("die"); // now all programs must end
    EXPECT_EQ(QApplication::exec(), 0);
}

TEST_F(WaylandSessionTests, TheUserMayGoOnRecording) {
    launchAndRecord();
    manager.send("save");
    EXPECT_THAT(newLogLines(2), ElementsAre("manager: save", "Lavena is ready"));

    const auto endSession = [&] {
        manager.send("end");
        EXPECT_THAT(newLogLines(4), ElementsAre("manager: end", "Lavena asks the user",
                                                "Lavena wants to stay", "Lavena is ready"));
    };
    EXPECT_TRUE(asksUser(endSession, reject));
    EXPECT_TRUE(asksUser(endSession, reject)) << "each logout needs an answer of its own";
    EXPECT_TRUE(isRecording());
}

TEST_F(WaylandSessionTests, AgreesToEndOnceTheLastWordsAreTranscribed) {
    launchAndRecord();
    Gate recognitionGate;
    recogniser->beforeEach = [&] { recognitionGate.wait(); };
    microphone->speak();
    QTimer timer;
    QObject::connect(&timer, &QTimer::timeout, [&] {
        if (!delegate->isQuitting()) return;
        timer.stop();
        manager.send("any word"); // marks this moment in the log, before which Lavena mustn't have agreed
        EXPECT_THAT(newLogLines(3), ElementsAre("manager: end", "Lavena asks the user", "manager: any word"));
        recognitionGate.open();
    });
    timer.start(1);
    manager.send("end");
    EXPECT_TRUE(asksUser(runUntilItQuits, accept));
    EXPECT_THAT(newLogLines(2), ElementsAre("Lavena agrees to end", "Lavena is ready"));
    EXPECT_TRUE(delegate->model().state().isAllSaved());
}

TEST_F(WaylandSessionTests, NeedsNoAnswerOnceEverythingIsSaved) {
    launchAndRecord();
    manager.send("end");
    // The user doesn't answer. Then the recorded call ends, which closes the question.
    const auto endCall = [&](QDialog&) { delegate->model().stopMeeting(AppModel::StopReason::callEnded); };
    EXPECT_TRUE(asksUser(runUntilItQuits, endCall));
    EXPECT_THAT(newLogLines(4), ElementsAre("manager: end", "Lavena asks the user", "Lavena agrees to end",
                                            "Lavena is ready"));
}

TEST_F(WaylandSessionTests, CancelledLogoutClosesTheQuestion) {
    launchAndRecord();
    const auto logOut = [&] {
        manager.send("end");
        EXPECT_THAT(newLogLines(4), ElementsAre("manager: end", "Lavena asks the user", "manager: cancel",
                                                "Lavena is ready"));
    };
    const auto cancelLogout = [&](QDialog& question) {
        manager.send("cancel");
        waitFor([&] { return !question.isVisible(); });
    };
    EXPECT_TRUE(asksUser(logOut, cancelLogout));
    EXPECT_TRUE(asksUser(logOut, cancelLogout)) << "the next logout needs an answer again";
}

TEST_F(WaylandSessionTests, GoesOnRecordingIfTheManagerExitsBeforeTheAnswer) {
    launchAndRecord();
    bool isAnswered = false;
    const auto logOut = [&] {
        manager.send("end");
        waitFor([&] { return isAnswered; });
    };
    const auto answerTooLate = [&](QDialog& question) {
        manager.exit();
        question.reject();
        isAnswered = true;
    };
    EXPECT_TRUE(asksUser(logOut, answerTooLate));
    EXPECT_TRUE(isRecording());
}

TEST_F(WaylandSessionTests, SystemEndsARecordingWithoutAsking) {
    launchAndRecord();
    manager.send("die"); // an order, while "end" asks whether Lavena agrees
    EXPECT_FALSE(asksUser(runUntilItQuits, reject));
    EXPECT_TRUE(delegate->model().state().isAllSaved());
}

/// SESSION_MANAGER may be outdated, or name a manager that hangs or refuses every program.
TEST_F(WaylandSessionTests, StartsWithoutAManager) {
    const auto startAndWait = [this] {
        AppDelegate application(services);
        application.model().prepareModel();
        waitFor([&] { return !application.model().isBusy(); });
    };
    manager.suspend();
    startAndWait();
    manager.exit();
    startAndWait();
    const test::PrivateSessionManager refusing(test::PrivateSessionManager::Welcome::nobody);
    startAndWait();
}

} // namespace
