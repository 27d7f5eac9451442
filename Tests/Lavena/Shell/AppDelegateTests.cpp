#include "Lavena/Shell/AppDelegate.h"

#include "Lavena/Shell/MenuContent.h"
#include "Lavena/Texts/L.h"
#include "LavenaCore/Storage/Database.h"
#include "Tests/Lavena/Window/ScriptedWindow.h"

#include <QAction>
#include <QFileDialog>

using namespace lavena;
using testing::ElementsAre;

namespace {

class AppDelegateTests : public ScriptedWindow {
protected:
    /// Returns the entries of the open menu: "-" is a separator, "x" marks a disabled entry.
    static std::vector<std::string> entries(QMenu& menu) {
        emit menu.aboutToShow();
        std::vector<std::string> entries;
        for (const QAction* action : menu.actions())
            if (action->isVisible())
                entries.push_back(action->isSeparator()
                                      ? "-"
                                      : (action->isEnabled() ? "" : "x ") + action->text().toStdString());
        return entries;
    }
};

TEST_F(AppDelegateTests, ClosingTheWindowQuitsWithoutATray) {
    AppDelegate delegate(services);
    delegate.launch(true);
    EXPECT_EQ(delegate.window(), nullptr) << "the panel may still be on its way";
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

TEST_F(AppDelegateTests, OnlyTheUserIsAskedBeforeARecordingEnds) {
    AppDelegate delegate(services);
    delegate.model().prepareModel();
    waitFor([&] { return !delegate.model().isBusy(); });
    delegate.model().startMeeting();
    waitFor([&] { return delegate.model().state().recording.isRecording(); });
    delegate.openPanel();
    EXPECT_TRUE(answering([](QDialog& dialog) { dialog.reject(); },
                          [&] {
                              for (auto* each : delegate.window()->findChildren<QAction*>())
                                  if (each->text().toStdString() == L::quit()) each->trigger();
                              loop.runDue();
                          }));
    EXPECT_FALSE(delegate.isQuitting());
    QEvent end(QEvent::Quit); // from a session manager that waits for no answer
    EXPECT_FALSE(answering([](QDialog& dialog) { dialog.reject(); },
                           [&] {
                               QApplication::sendEvent(qApp, &end);
                               loop.runDue();
                               QApplication::processEvents();
                           }));
    EXPECT_TRUE(delegate.isQuitting());
    waitFor([&] { return delegate.model().state().recording.isIdle(); });
}

TEST_F(AppDelegateTests, QuitDialogWarnsOfUnsavedUtterances) {
    AppDelegate delegate(services);
    AppModel& model = delegate.model();
    model.prepareModel();
    waitFor([&] { return !model.isBusy(); });
    model.startMeeting();
    waitFor([&] { return model.state().recording.isRecording(); });
    const auto question = [&] {
        std::string text;
        answering(
            [&](QDialog& dialog) {
                text = dialog.accessibleDescription().toStdString();
                dialog.reject();
            },
            [&] { delegate.quit(Quitting::By::user); });
        return text;
    };
    EXPECT_EQ(question(), L::quitWhileRecordingBody());
    Database(services.databasePath, false)
        .execute("CREATE TRIGGER full BEFORE INSERT ON segments BEGIN SELECT RAISE(FAIL, 'full'); END");
    microphone->speak();
    waitFor([&] { return !model.state().unsavedReason.empty(); });
    EXPECT_THAT(question(),
                testing::MatchesRegex("If you quit now, the latest utterances will be lost. .*full"));
    model.stopMeeting(AppModel::StopReason::manual);
    waitFor([&] { return model.state().recording.isIdle(); });
    EXPECT_THAT(question(), testing::HasSubstr("will be lost."));
    EXPECT_FALSE(delegate.isQuitting());
}

TEST_F(AppDelegateTests, MenuShowsTheStatus) {
    services.audioActivity = [] {
        return std::vector<AudioClientActivity>{{"talk", "org.example.Talk", "Tom & Co", {}, true, true}};
    };
    start();
    Quitting quitting(
        *model, loop, [] { return true; }, [] {});
    MenuContent menu(
        *model, quitting, [] {}, [] { return nullptr; });
    EXPECT_THAT(entries(menu),
                ElementsAre("Open panel", "Open transcripts folder", "-", "Start transcription",
                            "Automatic call transcription", "-", "Setup…", "Quit Lavena"));

    platform::Stream<bool> mayRecognise;
    recogniser->before = [&] { mayRecognise.next(); };
    record();
    microphone->speak();
    microphone->speak();
    EXPECT_THAT(entries(menu)[0], testing::StartsWith("x ● Transcribing · 00:0"));
    for (QAction* action : menu.actions())
        if (action->text() == "Stop transcription") action->trigger();
    waitFor([&] { return state().backlog.begin()->second == 2; });
    EXPECT_EQ(entries(menu)[3], "x Finishing transcription… · Waiting for recognition: 2");
    EXPECT_EQ(entries(menu)[4], "Start transcription");
    mayRecognise.finish();
    settle();

    for (QAction* action : menu.actions())
        if (action->isCheckable()) action->trigger();
    model->update([](LavenaSettings& settings) { settings.autoApps = {"org.example.Talk"}; });
    pass(4);
    stop(); // the call goes on
    EXPECT_THAT(entries(menu)[0], testing::HasSubstr("Tom && Co")) << "a single one would mark a key";
}

TEST_F(AppDelegateTests, ExportIsNamedAfterItsMeeting) {
    const auto id = store("Plan \"Alfa\"", {"Hello."});
    AppDelegate delegate(services);
    delegate.launch(false);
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
