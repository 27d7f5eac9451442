#include "Lavena/Controls/Switch.h"
#include "Lavena/Controls/TextField.h"
#include "Lavena/Setup/SetupView.h"
#include "Lavena/Texts/L.h"
#include "Lavena/Window/Banners.h"
#include "Lavena/Window/ChatView.h"
#include "Lavena/Window/Onboarding.h"
#include "Lavena/Window/RecordButton.h"
#include "Lavena/Window/Sidebar.h"
#include "Lavena/Window/StartFlow.h"
#include "Lavena/Window/TranscriptView.h"
#include "LavenaCore/Assistant/QuickAction.h"
#include "Platform/Text/Languages.h"
#include "Tests/Lavena/Window/ScriptedWindow.h"

#include <QAccessible>
#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QMenuBar>
#include <QPushButton>
#include <QRadioButton>
#include <QScreen>

using namespace lavena;
using testing::IsEmpty;
using testing::SizeIs;

namespace {

class MainWindowTests : public ScriptedWindow {
protected:
    QAbstractButton* stopInBanner() const {
        auto* banner = find<RecordingBanner>();
        return find<QAbstractButton>([&](QAbstractButton& button) {
            return banner && banner->isAncestorOf(&button) && button.text().toStdString() == L::stopMeeting();
        });
    }
};

TEST_F(MainWindowTests, BannerAppearsWhileTheRecordingIsOffScreen) {
    const auto other = store("Plan", {"Hello."});
    open();
    model->setSelection({});
    pump();
    EXPECT_TRUE(find<SetupView>());
    EXPECT_FALSE(find<TranscriptView>());
    EXPECT_FALSE(find<RecordingBanner>());

    record();
    pump();
    const auto live = state().recording.meeting;
    EXPECT_TRUE(find<TranscriptView>());
    EXPECT_FALSE(find<RecordingBanner>());
    for (const auto& elsewhere : {std::optional<SidebarItem>(), std::optional(SidebarItem::setup()),
                                  std::optional(SidebarItem{other})}) {
        model->setSelection(elsewhere);
        pump();
        ASSERT_TRUE(find<RecordingBanner>());
        EXPECT_TRUE(stopInBanner());
        button(L::show())->click();
        pump();
        EXPECT_EQ(state().selection, SidebarItem{live});
        EXPECT_FALSE(find<RecordingBanner>());
    }

    // While the recording is still being transcribed, it can be shown but no longer stopped.
    platform::Stream<bool> slow;
    recogniser->before = [&] { slow.next(); };
    microphone->speak();
    microphone->speak();
    model->setSelection(SidebarItem::setup());
    model->stopMeeting(AppModel::StopReason::manual);
    waitFor([&] { return state().backlog.at(live) == 2; });
    loop.runDue();
    QApplication::processEvents();
    ASSERT_TRUE(find<RecordingBanner>());
    EXPECT_TRUE(find<QLabel>([](QLabel& label) {
        return label.text().toStdString().ends_with(" · " + L::backlog(2));
    })) << "who waits sees how long";
    EXPECT_FALSE(stopInBanner());
    EXPECT_TRUE(button(L::startMeeting())) << "the next meeting doesn't wait";
    slow.finish();
    pump();
    EXPECT_FALSE(find<RecordingBanner>());
    EXPECT_TRUE(button(L::startMeeting()));
}

TEST_F(MainWindowTests, EveryControlHasANameAndIsReachedByTheKeyboard) {
    const auto meeting = store("Plan", std::vector<std::string>(60, "Something."));
    open();
    model->showError("Something is wrong.");
    const auto check = [this] {
        pump();
        std::set<QWidget*> reached;
        window->setFocus();
        for (int i = 0; i < 200; ++i) {
            QWidget* current = window->focusWidget();
            if (current != window.get() && !reached.insert(current).second) break;
            QApplication::processEvents();
            const QImage withKeyboard = current->grab().toImage();
            press(current, Qt::Key_Tab);
            if (current != window.get()) {
                EXPECT_NE(current->grab().toImage(), withKeyboard) << typeid(*current).name();
            }
        }
        for (QWidget* each : window->findChildren<QWidget*>()) {
            if (!each->isVisible() || !each->isEnabled() || !(each->focusPolicy() & Qt::TabFocus)) continue;
            const auto* accessible = QAccessible::queryAccessibleInterface(each);
            SCOPED_TRACE(accessible->text(QAccessible::Name).toStdString() + " " + typeid(*each).name());
            EXPECT_NE(accessible->text(QAccessible::Name), "");
            EXPECT_FALSE(accessible->text(QAccessible::Description).contains('<'));
            if (dynamic_cast<QComboBox*>(each)) { // its name is the current choice
                EXPECT_FALSE(accessible->relations(QAccessible::Label).isEmpty());
            }
            EXPECT_TRUE(reached.contains(each));
        }
        EXPECT_GT(reached.size(), 2u);
        std::set<QWidget*> backwards;
        while (backwards.insert(window->focusWidget()).second)
            press(window->focusWidget(), Qt::Key_Backtab, Qt::ShiftModifier);
        EXPECT_EQ(backwards, reached);
    };
    model->setSelection(SidebarItem{meeting});
    check();
    model->setSelection(SidebarItem::setup());
    for (int pane = 0; pane < int(SetupPane::count); ++pane) {
        model->setSetupPane(SetupPane(pane));
        check();
    }
    change([](LavenaSettings& settings) { settings.onboardingDone = false; });
    open();
    check();
}

/// Quitting may take up to a minute, and the message appears on every page.
TEST_F(MainWindowTests, ShowsWhatQuittingWaitsFor) {
    open();
    model->setQuitting(true);
    pump();
    EXPECT_TRUE(
        find<QLabel>([](QLabel& label) { return label.text().toStdString() == L::identifyingSpeakers(); }));
}

TEST_F(MainWindowTests, FocusesTheSidebarFirst) {
    open();
    EXPECT_EQ(window->focusWidget(), find<Sidebar>());
    window.reset();
    model.reset();
    change([](LavenaSettings& settings) { settings.onboardingDone = false; });
    open();
    button(L::continueSetup())->click();
    pump();
    EXPECT_EQ(window->focusWidget(), find<Sidebar>());
}

TEST_F(MainWindowTests, RecordButtonNeverInheritsTheFocus) {
    const auto meeting = store("Plan", {"Something."});
    open();
    model->setSelection(SidebarItem::setup());
    model->setSetupPane(SetupPane::recording);
    pump();
    find<TextField>()->setFocus();
    model->setSelection(SidebarItem{meeting}); // as when a call begins
    pump();
    EXPECT_EQ(window->focusWidget(), find<Sidebar>());

    find<TextField>()->setPlainText("When?");
    auto* last = button(L::send());
    last->setFocus();
    ASSERT_TRUE(last->hasFocus());
    const auto check = [this] {
        EXPECT_TRUE(QApplication::focusWidget());
        EXPECT_FALSE(find<RecordButton>()->isAncestorOf(QApplication::focusWidget()));
    };
    last->hide();
    check();

    model->setSelection(SidebarItem::setup());
    model->setSetupPane(SetupPane::recording);
    pump();
    find<TextField>()->setFocus();
    window->hide(); // also hides the setup
    QWidget other;
    other.show();
    pump();
    window->show();
    pump();
    check();
}

TEST_F(MainWindowTests, EachMenuHasItsOwnMnemonic) {
    for (const char* language : {"en", "pl"}) {
        platform::languages::setPreferredForTesting(std::vector<std::string>{language});
        open();
        std::set<QKeySequence> keys;
        for (const QAction* menu : find<QMenuBar>()->actions())
            keys.insert(QKeySequence::mnemonic(menu->text()));
        EXPECT_THAT(keys, SizeIs(3));
        EXPECT_FALSE(keys.contains(QKeySequence()));
    }
    platform::languages::setPreferredForTesting({});
}

/// Some fonts are a quarter wider than others of the same height.
TEST_F(MainWindowTests, WideFontsFitInASmallWindow) {
    const auto meeting = store("Plan", {"Something."});
    const QFont before = QApplication::font();
    for (const int percent : {100, 130})
        for (const char* language : {"en", "pl"}) {
            SCOPED_TRACE(std::string(language) + " " + std::to_string(percent));
            platform::languages::setPreferredForTesting(std::vector<std::string>{language});
            QFont wide = before;
            wide.setLetterSpacing(QFont::PercentageSpacing, percent);
            QApplication::setFont(wide);
            change([](LavenaSettings& settings) { settings.onboardingDone = false; });
            window.reset();
            open();
            window->resize(960, 580);
            pump();
            for (const auto* choice : find<Onboarding>()->findChildren<QRadioButton*>())
                EXPECT_GE(choice->width(), choice->sizeHint().width()) << choice->text().toStdString();
            button(L::continueSetup())->click();
            model->setSelection(SidebarItem{meeting});
            pump();
            for (const QuickAction action : allQuickActions) {
                const auto* ask = button(L::quickAction(rawValue(action)));
                EXPECT_GE(ask->width(), ask->sizeHint().width()) << ask->text().toStdString();
            }
            const std::string line =
                L::shortDate(state().meeting->startedAt) + " · " + L::segmentsCount(1000);
            EXPECT_GT(find<Sidebar>()->viewport()->width(),
                      QFontMetrics(Style::caption()).horizontalAdvance(QString::fromStdString(line)) +
                          Style::step(7));
        }
    QApplication::setFont(before);
    platform::languages::setPreferredForTesting({});
}

TEST_F(MainWindowTests, LeavesRoomForATitleBarAndCanBeMadeSmaller) {
    open();
    const QSize screen = window->screen()->availableSize();
    EXPECT_LE(window->width(), screen.width());
    EXPECT_LE(window->height() + 3 * QFontMetrics(Style::body()).height(), screen.height());
    EXPECT_LT(window->minimumWidth(), window->width());
    EXPECT_LT(window->minimumHeight(), window->height());
}

TEST_F(MainWindowTests, TranscriptAndChatFitSideBySideOnASmallScreen) {
    const auto meeting = store("Plan", {"Something."});
    open();
    model->setSelection(SidebarItem{meeting});
    pump();
    ASSERT_LT(window->width(), 960);
    const auto right = [](QWidget* part) { return part->mapToGlobal(part->rect().topRight()).x(); };
    EXPECT_LT(right(find<TranscriptView>()), find<ChatView>()->mapToGlobal(QPoint()).x());
    EXPECT_LE(right(find<ChatView>()), right(window.get()));
}

TEST_F(MainWindowTests, MessagesStayUntilTheyAreClosed) {
    open();
    EXPECT_FALSE(find<MessageBanner>());
    const std::string message = "<b>No</b> & " + std::string(500, 'x');
    model->showError(message);
    pump();
    EXPECT_TRUE(find<QLabel>([&](QLabel& label) {
        return label.text().toStdString() == message && label.textFormat() == Qt::PlainText;
    }));
    button(L::dismiss())->click();
    pump();
    EXPECT_FALSE(find<MessageBanner>());
}

TEST_F(MainWindowTests, SecondClickOnStopStartsNothing) {
    platform::Stream<bool> slow;
    open();
    record();
    pump();
    recogniser->before = [&] { slow.next(); };
    microphone->speak();
    QAbstractButton* stop = button(L::stopMeeting());
    const QPoint place = stop->mapTo(window.get(), stop->rect().center());
    EXPECT_EQ(window->childAt(place), stop);
    stop->click();
    loop.runDue();
    QApplication::processEvents();
    EXPECT_TRUE(button(L::startMeeting()));
    EXPECT_FALSE(dynamic_cast<QAbstractButton*>(window->childAt(place)));
    slow.finish();
    pump();
}

TEST_F(MainWindowTests, DoubleClickCountsOnce) {
    change([](LavenaSettings& settings) { settings.consentReminder = false; });
    open();
    for (const bool isStart : {true, false}) {
        for (const auto type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease,
                                QEvent::MouseButtonDblClick, QEvent::MouseButtonRelease}) {
            QWidget* under = button(state().recording.isRecording() ? L::stopMeeting() : L::startMeeting());
            const QPointF middle = under->rect().center();
            QMouseEvent event(type, middle, under->mapToGlobal(middle), Qt::LeftButton, Qt::LeftButton, {});
            QApplication::sendEvent(under, &event);
            pump();
        }
        EXPECT_EQ(state().recording.isRecording(), isStart);
    }
}

TEST_F(MainWindowTests, ManualStartReportsWhatIsMissing) {
    open();
    services.microphone = PermissionState::denied;
    window.reset();
    model = std::make_unique<Model>(services);
    window = std::make_unique<MainWindow>(*model);
    window->show();
    model->setSetupPane(SetupPane::files);
    EXPECT_FALSE(
        answering([](QDialog& dialog) { dialog.reject(); }, [this] { button(L::startMeeting())->click(); }));
    EXPECT_EQ(state().banner->message, L::blockedPermissions());
    EXPECT_EQ(state().selection, SidebarItem::setup());
    EXPECT_EQ(state().setupPane, SetupPane::general);
    EXPECT_TRUE(state().recording.isIdle());
}

TEST_F(MainWindowTests, ManualStartRemindsOfConsent) {
    open();
    const auto start = [&](bool isAccepted) {
        return answering(
            [&](QDialog& dialog) {
                EXPECT_EQ(dialog.parentWidget(), window.get()); // it opens over the window
                dialog.findChild<QCheckBox*>()->setChecked(true);
                isAccepted ? dialog.accept() : dialog.reject();
            },
            [this] { button(L::startMeeting())->click(); });
    };
    EXPECT_TRUE(start(false));
    EXPECT_TRUE(state().recording.isIdle());
    EXPECT_TRUE(answering(
        [this](QDialog& dialog) {
            StartFlow::run(*model, nullptr, [] {}); // from the tray
            EXPECT_EQ(QApplication::activeModalWidget(), &dialog);
            dialog.reject();
        },
        [this] { button(L::startMeeting())->click(); }));
    EXPECT_TRUE(state().recording.isIdle());
    EXPECT_TRUE(answering(
        [](QDialog& dialog) {
            for (auto* each : dialog.findChildren<QPushButton*>())
                if (each->text().toStdString() == L::cancel()) press(each, Qt::Key_Return);
        },
        [this] { button(L::startMeeting())->click(); }));
    EXPECT_TRUE(state().recording.isIdle()) << "Return on Cancel started it";
    EXPECT_TRUE(state().settings.consentReminder); // the check box only counts with consent
    EXPECT_TRUE(start(true));
    EXPECT_FALSE(state().settings.consentReminder);
    EXPECT_EQ(state().recording.kind, RecordingState::Case::starting);
    pump();
    button(L::stopMeeting())->click();
    pump();
    EXPECT_THAT(notifications->posted(), IsEmpty());

    EXPECT_FALSE(start(true));
    pump();
    EXPECT_TRUE(state().recording.isRecording());
    ASSERT_THAT(notifications->posted(), SizeIs(1));
    EXPECT_EQ(notifications->posted().front().title, L::consentTitle());
}

TEST_F(MainWindowTests, OnboardingStaysUntilItIsAnswered) {
    const struct {
        std::vector<std::string> languages;
        bool isFirst;
        std::string expected;
    } cases[] = {
        {{"de-DE", "en-US"}, true, "de"},
        {{"nb-NO"}, true, "no"},
        {{"xx"}, true, "auto"},
        {{"de-DE"}, false, "pl"}, // as the settings say
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.languages.front());
        platform::languages::setPreferredForTesting(each.languages);
        window.reset();
        model.reset();
        platform::files::remove(folder / "data/settings.json");
        if (!each.isFirst) change([](LavenaSettings&) {});
        open();
        auto* questions = find<Onboarding>();
        ASSERT_TRUE(questions);
        EXPECT_EQ(questions->findChild<QComboBox*>()->count(), 101);
        EXPECT_EQ(questions->findChild<QComboBox*>()->currentData().toString().toStdString(), each.expected);
        press(questions, Qt::Key_Escape);
        pump();
        ASSERT_TRUE(find<Onboarding>());
        EXPECT_FALSE(button(L::startMeeting())->isEnabled());

        find<QRadioButton>([](QRadioButton& choice) { return !choice.isChecked(); })->click();
        window->showMinimized();
        pump();
        window->showNormal();
        window->hide(); // how a window is raised on Wayland
        window->show();
        press(questions, Qt::Key_Return);
        pump();
        EXPECT_FALSE(find<Onboarding>());
        EXPECT_TRUE(button(L::startMeeting())->isEnabled());
        EXPECT_TRUE(state().settings.onboardingDone && state().settings.autoRecord);
        EXPECT_FALSE(state().settings.checkUpdatesAutomatically);
        EXPECT_EQ(state().settings.language, each.expected);
    }
    platform::languages::setPreferredForTesting({});
}

} // namespace
