#include "Lavena/Shell/AppDelegate.h"

#include "Lavena/Shell/MenuContent.h"
#include "Lavena/Texts/L.h"
#include "Tests/Lavena/Window/ScriptedWindow.h"

#include <QAction>
#include <QFileDialog>

using namespace lavena;
using testing::ElementsAre;

namespace {

class AppDelegateTests : public ScriptedWindow {
protected:
    /// Opens the menu and returns its entries. "-" is a separator.
    static std::vector<std::string> entries(QMenu& menu) {
        emit menu.aboutToShow();
        std::vector<std::string> entries;
        for (const QAction* action : menu.actions())
            if (action->isVisible())
                entries.push_back(action->isSeparator() ? "-"
                                                        : (action->isEnabled() ? "" : "disabled: ") +
                                                              action->text().toStdString());
        return entries;
    }
    static void choose(const std::string& title, const QMenu& menu) {
        for (QAction* action : menu.actions())
            if (action->text().toStdString() == title) action->trigger();
    }
};

TEST_F(AppDelegateTests, ClosingTheWindowQuitsWithoutATray) {
    AppDelegate delegate(services);
    delegate.launch(/*isAtLogin=*/true);
    EXPECT_EQ(delegate.window(), nullptr) << "the desktop's tray may appear a moment later";
    loop.advance(15);
    ASSERT_NE(delegate.window(), nullptr);
    EXPECT_TRUE(delegate.window()->isVisible());

    QTimer timer;
    QObject::connect(&timer, &QTimer::timeout, [&] {
        delegate.window()->close();
        loop.runDue();
    });
    timer.start(1);
    EXPECT_EQ(QApplication::exec(), 0);
    EXPECT_TRUE(delegate.isQuitting());
}

TEST_F(AppDelegateTests, DuringARecordingAsksBeforeQuittingButNotAtTheEndOfTheSession) {
    AppDelegate delegate(services);
    delegate.model().prepareModel();
    waitFor([&] { return !delegate.model().isBusy(); });
    delegate.model().startMeeting();
    waitFor([&] { return delegate.model().state().recording.isRecording(); });
    delegate.openPanel();
    const auto quitInMenu = [&] {
        for (auto* each : delegate.window()->findChildren<QAction*>())
            if (each->text().toStdString() == L::quit()) each->trigger();
        loop.runDue();
    };
    EXPECT_TRUE(asksUser(quitInMenu, reject));
    EXPECT_FALSE(delegate.isQuitting());
    const auto endSession = [&] { // like a session manager that waits for no answer
        QEvent end(QEvent::Quit);
        QApplication::sendEvent(qApp, &end);
        updateWindowWithoutWaiting();
    };
    EXPECT_FALSE(asksUser(endSession, reject));
    EXPECT_TRUE(delegate.isQuitting());
    waitFor([&] { return delegate.model().state().recording.isIdle(); });
}

TEST_F(AppDelegateTests, QuitDialogWarnsOfUnsavedUtterances) {
    AppDelegate delegate(services);
    AppModel& app = delegate.model();
    app.prepareModel();
    waitFor([&] { return !app.isBusy(); });
    app.startMeeting();
    waitFor([&] { return app.state().recording.isRecording(); });
    const auto question = [&] {
        std::string text;
        asksUser([&] { delegate.quit(Quitting::Reason::user); },
                 [&](QDialog& dialog) {
                     text = dialog.accessibleDescription().toStdString();
                     dialog.reject();
                 });
        return text;
    };
    EXPECT_EQ(question(), L::quitWhileRecordingBody());
    refuseUtterances();
    microphone->speak();
    waitFor([&] { return !app.state().unsavedReason.empty(); });
    EXPECT_THAT(question(),
                testing::MatchesRegex("If you quit now, the latest utterances will be lost. .*full"));
    app.stopMeeting(AppModel::StopReason::manual);
    waitFor([&] { return app.state().recording.isIdle(); });
    EXPECT_THAT(question(), testing::HasSubstr("will be lost."));
    EXPECT_FALSE(delegate.isQuitting());
}

TEST_F(AppDelegateTests, MenuShowsTheStatusOfARecording) {
    start();
    Quitting quitting(*app, loop, /*confirm=*/nullptr, /*end=*/nullptr);
    MenuContent menu(*app, quitting, /*openPanel=*/nullptr, /*visibleWindow=*/nullptr);
    EXPECT_THAT(entries(menu),
                ElementsAre("Open panel", "Open transcripts folder", "-", "Start transcription",
                            "Automatic call transcription", "-", "Setup…", "Quit Lavena"));

    Gate recognitionGate;
    recogniser->beforeEach = [&] { recognitionGate.wait(); };
    record();
    const auto recorded = state().recording.meeting;
    microphone->speak();
    microphone->speak();
    EXPECT_THAT(entries(menu)[0], testing::MatchesRegex("disabled: ● Transcribing · 00:0[0-9].*"));
    choose("Stop transcription", menu);
    waitFor([&] { return state().backlog.at(recorded) == 2; });
    EXPECT_EQ(entries(menu)[3], "disabled: Finishing transcription… · Waiting for recognition: 2");
    EXPECT_EQ(entries(menu)[4], "Start transcription");
    recognitionGate.open();
    settle();
}

TEST_F(AppDelegateTests, MenuStillNamesTheCallWhenItsRecordingHasBeenStopped) {
    services.audioActivity = [] { // a call
        return std::vector<AudioClientActivity>{{.bundleID = "talk",
                                                 .appBundleID = "org.example.Talk",
                                                 .appName = "Tom & Co",
                                                 .input = true,
                                                 .output = true}};
    };
    change([](LavenaSettings& settings) { settings.autoApps = {"org.example.Talk"}; });
    start();
    Quitting quitting(*app, loop, /*confirm=*/nullptr, /*end=*/nullptr);
    MenuContent menu(*app, quitting, /*openPanel=*/nullptr, /*visibleWindow=*/nullptr);
    emit menu.aboutToShow();
    choose("Automatic call transcription", menu);
    letTimePass(4); // until the recording begins
    stop();
    EXPECT_THAT(entries(menu)[0], testing::HasSubstr("Tom && Co")) << "a single \"&\" would mark a shortcut";
}

TEST_F(AppDelegateTests, ExportIsNamedAfterItsMeeting) {
    const auto id = storeMeeting("Plan \"Alfa\"", {"Hello."});
    AppDelegate delegate(services);
    delegate.launch(/*isAtLogin=*/false);
    delegate.model().setSelection(SidebarItem{id});
    waitFor([&] { return delegate.model().state().meeting.has_value(); });
    delegate.model().exportMarkdown();
    QFileDialog* dialog = nullptr;
    waitFor([&] { return (dialog = delegate.window()->findChild<QFileDialog*>()) != nullptr; });
    QMetaObject::invokeMethod(dialog, "accept");
    waitFor([&] { return !delegate.model().isBusy(); });
    EXPECT_TRUE(platform::files::exists(folder / "Plan 'Alfa'.md"));
}

} // namespace
