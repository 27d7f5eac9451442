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
    /// Returns the banner's own button to stop the recording, or null.
    QAbstractButton* stopInBanner() const {
        auto* banner = find<RecordingBanner>();
        return find<QAbstractButton>([&](QAbstractButton& button) {
            return banner && banner->isAncestorOf(&button) && button.text().toStdString() == L::stopMeeting();
        });
    }
    void showTheSetup(SetupPane pane) {
        app->setSelection(SidebarItem::setup());
        app->setSetupPane(pane);
        updateWindow();
    }
};

TEST_F(MainWindowTests, BannerAppearsWhileTheRecordingIsOffScreen) {
    const auto other = storeMeeting("Plan", {"Hello."});
    open();
    app->setSelection({});
    updateWindow();
    EXPECT_TRUE(find<SetupView>());
    EXPECT_FALSE(find<TranscriptView>());
    EXPECT_FALSE(find<RecordingBanner>());

    record();
    updateWindow();
    const auto recorded = state().recording.meeting;
    EXPECT_TRUE(find<TranscriptView>());
    EXPECT_FALSE(find<RecordingBanner>());
    for (const auto& elsewhere : {std::optional<SidebarItem>(), std::optional(SidebarItem::setup()),
                                  std::optional(SidebarItem{other})}) {
        app->setSelection(elsewhere);
        updateWindow();
        ASSERT_TRUE(find<RecordingBanner>());
        EXPECT_TRUE(stopInBanner());
        button(L::show())->click();
        updateWindow();
        EXPECT_EQ(state().selection, SidebarItem{recorded});
        EXPECT_FALSE(find<RecordingBanner>());
    }
}

TEST_F(MainWindowTests, BannerOffersNothingToStopWhileTheRecordingIsTranscribed) {
    Gate recognitionGate;
    recogniser->beforeEach = [&] { recognitionGate.wait(); };
    open();
    record();
    const auto recorded = state().recording.meeting;
    microphone->speak();
    microphone->speak();
    app->setSelection(SidebarItem::setup());
    app->stopMeeting(AppModel::StopReason::manual);
    waitFor([&] { return state().backlog.at(recorded) == 2; });
    updateWindowWithoutWaiting();
    ASSERT_TRUE(find<RecordingBanner>());
    EXPECT_TRUE(find<QLabel>([](QLabel& label) {
        return label.text().toStdString().ends_with(" · " + L::backlog(2));
    })) << "the banner tells how much is left to do";
    EXPECT_FALSE(stopInBanner());
    EXPECT_TRUE(button(L::startMeeting())) << "the next meeting doesn't have to wait";
    recognitionGate.open();
    updateWindow();
    EXPECT_FALSE(find<RecordingBanner>());
    EXPECT_TRUE(button(L::startMeeting()));
}

TEST_F(MainWindowTests, EveryControlHasANameAndIsReachedByTheKeyboard) {
    const auto meeting = storeMeeting("Plan", std::vector<std::string>(60, "Something."));
    open();
    app->showError("Something is wrong."); // the message has a button, too
    const auto checkEveryControl = [this] {
        updateWindow();
        std::set<QWidget*> reached;
        window->setFocus();
        for (int i = 0; i < 200; ++i) {
            QWidget* current = window->focusWidget();
            if (current != window.get() && !reached.insert(current).second) break; // once round the window
            QApplication::processEvents();
            const QImage focused = current->grab().toImage();
            press(current, Qt::Key_Tab);
            if (current != window.get()) {
                EXPECT_NE(current->grab().toImage(), focused)
                    << "the focus must be visible on " << typeid(*current).name();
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
    app->setSelection(SidebarItem{meeting});
    checkEveryControl();
    app->setSelection(SidebarItem::setup());
    for (int pane = 0; pane < int(SetupPane::count); ++pane) {
        app->setSetupPane(SetupPane(pane));
        checkEveryControl();
    }
    change([](LavenaSettings& settings) { settings.onboardingDone = false; });
    open();
    checkEveryControl();
}

/// Quitting may take up to a minute, and the message appears on every page.
TEST_F(MainWindowTests, ShowsWhatQuittingWaitsFor) {
    open();
    app->setQuitting(true);
    updateWindow();
    EXPECT_TRUE(shows(L::identifyingSpeakers()));
}

TEST_F(MainWindowTests, FocusesTheSidebarFirst) {
    open();
    EXPECT_EQ(window->focusWidget(), find<Sidebar>());
    window.reset();
    app.reset();
    change([](LavenaSettings& settings) { settings.onboardingDone = false; });
    open();
    button(L::continueSetup())->click();
    updateWindow();
    EXPECT_EQ(window->focusWidget(), find<Sidebar>());
}

/// When the control with the focus disappears, another gets it. If that were the record button, the next
/// press of the space bar would start or stop a recording.
TEST_F(MainWindowTests, RecordButtonNeverInheritsTheFocus) {
    const auto meeting = storeMeeting("Plan", {"Something."});
    open();
    showTheSetup(SetupPane::recording);
    find<TextField>()->setFocus();
    app->setSelection(SidebarItem{meeting}); // as when a call begins
    updateWindow();
    EXPECT_EQ(window->focusWidget(), find<Sidebar>());

    const auto expectFocusElsewhere = [this] {
        EXPECT_TRUE(QApplication::focusWidget());
        EXPECT_FALSE(find<RecordButton>()->isAncestorOf(QApplication::focusWidget()));
    };
    find<TextField>()->setPlainText("When?");
    auto* send = button(L::send());
    send->setFocus();
    ASSERT_TRUE(send->hasFocus());
    send->hide();
    expectFocusElsewhere();

    showTheSetup(SetupPane::recording);
    find<TextField>()->setFocus();
    window->hide(); // also hides the setup
    QWidget otherWindow;
    otherWindow.show();
    updateWindow();
    window->show();
    updateWindow();
    expectFocusElsewhere();
}

TEST_F(MainWindowTests, EachMenuHasItsOwnMnemonic) {
    for (const char* language : {"en", "pl"}) {
        platform::languages::setPreferredForTesting(std::vector<std::string>{language});
        open();
        std::set<QKeySequence> keys;
        for (const QAction* menu : find<QMenuBar>()->actions())
            keys.insert(QKeySequence::mnemonic(menu->text()));
        EXPECT_THAT(keys, SizeIs(3)) << "each of the three menus needs a key of its own";
        EXPECT_FALSE(keys.contains(QKeySequence()));
    }
    platform::languages::setPreferredForTesting({});
}

/// Some fonts are over a quarter wider than others of the same height.
TEST_F(MainWindowTests, WideFontsFitInASmallWindow) {
    const auto meeting = storeMeeting("Plan", {"Something."});
    const QFont usualFont = QApplication::font();
    for (const int percent : {100, 130})
        for (const char* language : {"en", "pl"}) {
            SCOPED_TRACE(std::string(language) + " " + std::to_string(percent));
            platform::languages::setPreferredForTesting(std::vector<std::string>{language});
            QFont wideFont = usualFont;
            wideFont.setLetterSpacing(QFont::PercentageSpacing, percent);
            QApplication::setFont(wideFont);
            change([](LavenaSettings& settings) { settings.onboardingDone = false; });
            window.reset();
            open();
            window->resize(960, 580); // the smallest size on most screens
            updateWindow();
            for (const auto* choice : find<Onboarding>()->findChildren<QRadioButton*>())
                EXPECT_GE(choice->width(), choice->sizeHint().width()) << choice->text().toStdString();
            button(L::continueSetup())->click();
            app->setSelection(SidebarItem{meeting});
            updateWindow();
            for (const QuickAction action : allQuickActions) {
                const auto* ask = button(L::quickAction(rawValue(action)));
                EXPECT_GE(ask->width(), ask->sizeHint().width()) << ask->text().toStdString();
            }
            const std::string caption =
                L::shortDate(state().meeting->startedAt) + " · " + L::segmentsCount(1000);
            const int captionWidth =
                QFontMetrics(Style::caption()).horizontalAdvance(QString::fromStdString(caption));
            const int margins = Style::layoutUnits(7); // on both sides of a meeting's caption together
            EXPECT_GT(find<Sidebar>()->viewport()->width(), captionWidth + margins);
        }
    QApplication::setFont(usualFont);
    platform::languages::setPreferredForTesting({});
}

TEST_F(MainWindowTests, LeavesRoomForATitleBarAndCanBeMadeSmaller) {
    open();
    const QSize screen = window->screen()->availableSize();
    const int roomForATitleBar = 3 * QFontMetrics(Style::body()).height(); // enough on every desktop
    EXPECT_LE(window->width(), screen.width());
    EXPECT_LE(window->height() + roomForATitleBar, screen.height());
    EXPECT_LT(window->minimumWidth(), window->width());
    EXPECT_LT(window->minimumHeight(), window->height());
}

TEST_F(MainWindowTests, TranscriptAndChatFitSideBySideOnASmallScreen) {
    const auto meeting = storeMeeting("Plan", {"Something."});
    open();
    app->setSelection(SidebarItem{meeting});
    updateWindow();
    ASSERT_LT(window->width(), 960) << "the tests' screen is smaller than the window's usual minimum";
    const auto leftOf = [](QWidget* part) { return part->mapToGlobal(QPoint()).x(); };
    const auto rightOf = [](QWidget* part) { return part->mapToGlobal(part->rect().topRight()).x(); };
    EXPECT_LT(rightOf(find<TranscriptView>()), leftOf(find<ChatView>()));
    EXPECT_LE(rightOf(find<ChatView>()), rightOf(window.get()));
}

TEST_F(MainWindowTests, MessagesStayUntilTheyAreClosed) {
    open();
    EXPECT_FALSE(find<MessageBanner>());
    const std::string message = "<b>No</b> & " + std::string(500, 'x');
    app->showError(message);
    updateWindow();
    EXPECT_TRUE(find<QLabel>([&](QLabel& label) {
        return label.text().toStdString() == message && label.textFormat() == Qt::PlainText;
    })) << "the user must read the message as it is, not as HTML";
    button(L::dismiss())->click();
    updateWindow();
    EXPECT_FALSE(find<MessageBanner>());
}

TEST_F(MainWindowTests, SecondClickOnStopStartsNothing) {
    Gate recognitionGate;
    open();
    record();
    updateWindow();
    recogniser->beforeEach = [&] { recognitionGate.wait(); };
    microphone->speak();
    QAbstractButton* stop = button(L::stopMeeting());
    const QPoint place = stop->mapTo(window.get(), stop->rect().center());
    EXPECT_EQ(window->childAt(place), stop);
    stop->click();
    updateWindowWithoutWaiting();
    EXPECT_TRUE(button(L::startMeeting()));
    EXPECT_FALSE(dynamic_cast<QAbstractButton*>(window->childAt(place))) << "no button may be in its place";
    recognitionGate.open();
    updateWindow();
}

TEST_F(MainWindowTests, DoubleClickCountsOnce) {
    change([](LavenaSettings& settings) { settings.consentReminder = false; });
    open();
    for (const bool starts : {true, false}) { // the first double click starts a recording, the second ends it
        for (const auto type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease,
                                QEvent::MouseButtonDblClick, QEvent::MouseButtonRelease}) {
            // After the first click, the other button is there.
            QWidget* shown = button(state().recording.isRecording() ? L::stopMeeting() : L::startMeeting());
            const QPointF middle = shown->rect().center();
            QMouseEvent event(type, middle, shown->mapToGlobal(middle), Qt::LeftButton, Qt::LeftButton, {});
            QApplication::sendEvent(shown, &event);
            updateWindow();
        }
        EXPECT_EQ(state().recording.isRecording(), starts);
    }
}

TEST_F(MainWindowTests, ManualStartReportsWhatIsMissing) {
    services.microphone = PermissionState::denied;
    // The speech model is missing, too, but the permission must be reported first.
    recogniser->load = [](const auto&) { throw platform::Error("no network"); };
    open();
    app->setSetupPane(SetupPane::files);
    EXPECT_FALSE(asksUser([this] { button(L::startMeeting())->click(); }, reject));
    EXPECT_EQ(state().banner->message, L::blockedPermissions());
    EXPECT_EQ(state().selection, SidebarItem::setup());
    EXPECT_EQ(state().setupPane, SetupPane::general);
    EXPECT_TRUE(state().recording.isIdle());
}

/// Before a manual recording, Lavena reminds the user to inform the others.
TEST_F(MainWindowTests, ManualStartRemindsOfConsent) {
    open();
    const auto clickOnStart = [this] { button(L::startMeeting())->click(); };
    EXPECT_TRUE(asksUser(clickOnStart, [this](QDialog& dialog) {
        EXPECT_EQ(dialog.parentWidget(), window.get()) << "the question must open over the window";
        dialog.findChild<QCheckBox*>()->setChecked(true); // "Don't show again"
        dialog.reject();
    }));
    EXPECT_TRUE(state().recording.isIdle());
    EXPECT_TRUE(state().settings.consentReminder) << "the check box only counts if the user goes on";
    EXPECT_TRUE(asksUser(clickOnStart, [this](QDialog& dialog) {
        StartFlow::run(*app, nullptr, [] {}); // the user starts it in the tray's menu as well
        EXPECT_EQ(QApplication::activeModalWidget(), &dialog) << "there must be only one question";
        dialog.reject();
    }));
    EXPECT_TRUE(state().recording.isIdle());
    EXPECT_TRUE(asksUser(clickOnStart, [](QDialog& dialog) {
        for (auto* each : dialog.findChildren<QPushButton*>())
            if (each->text().toStdString() == L::cancel()) press(each, Qt::Key_Return);
    }));
    EXPECT_TRUE(state().recording.isIdle()) << "Return must press the button with the focus, \"Cancel\"";
}

TEST_F(MainWindowTests, NotificationReplacesTheReminderIfTheUserWants) {
    open();
    const auto clickOnStart = [this] { button(L::startMeeting())->click(); };
    EXPECT_TRUE(asksUser(clickOnStart, [](QDialog& dialog) {
        dialog.findChild<QCheckBox*>()->setChecked(true); // "Don't show again"
        dialog.accept();
    }));
    EXPECT_FALSE(state().settings.consentReminder);
    EXPECT_EQ(state().recording.kind, RecordingState::Case::starting);
    updateWindow();
    button(L::stopMeeting())->click();
    updateWindow();
    EXPECT_THAT(notifications->posted(), IsEmpty());

    EXPECT_FALSE(asksUser(clickOnStart, accept));
    updateWindow();
    EXPECT_TRUE(state().recording.isRecording());
    ASSERT_THAT(notifications->posted(), SizeIs(1));
    EXPECT_EQ(notifications->posted().front().title, L::consentTitle());
}

TEST_F(MainWindowTests, OnboardingStaysUntilItIsAnswered) {
    const struct {
        std::vector<std::string> usersLanguages; ///< from the desktop's settings
        bool hasSettings;                        ///< whether Lavena has run before
        std::string proposed;
    } cases[] = {
        {{"de-DE", "en-US"}, false, "de"},
        {{"nb-NO"}, false, "no"},
        {{"xx"}, false, "auto"},
        {{"de-DE"}, true, "pl"}, // the default of Lavena's settings
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.usersLanguages.front());
        platform::languages::setPreferredForTesting(each.usersLanguages);
        window.reset();
        app.reset();
        platform::files::remove(folder / "data/settings.json");
        if (each.hasSettings) change([](LavenaSettings&) {}); // creates the file, with the defaults
        open();
        auto* questions = find<Onboarding>();
        ASSERT_TRUE(questions);
        const auto* language = questions->findChild<QComboBox*>();
        EXPECT_EQ(language->count(), 101) << "a hundred languages, and the automatic choice";
        EXPECT_EQ(language->currentData().toString().toStdString(), each.proposed);
        press(questions, Qt::Key_Escape);
        updateWindow();
        ASSERT_TRUE(find<Onboarding>());
        EXPECT_FALSE(button(L::startMeeting())->isEnabled());

        // Chooses the other answer to the question whether to record calls automatically.
        find<QRadioButton>([](QRadioButton& choice) { return !choice.isChecked(); })->click();
        window->showMinimized(); // must not lose the answer
        updateWindow();
        window->showNormal();
        raiseOnWayland(); // must not lose it, either
        press(questions, Qt::Key_Return);
        updateWindow();
        EXPECT_FALSE(find<Onboarding>());
        EXPECT_TRUE(button(L::startMeeting())->isEnabled());
        EXPECT_TRUE(state().settings.onboardingDone && state().settings.autoRecord);
        EXPECT_FALSE(state().settings.checkUpdatesAutomatically);
        EXPECT_EQ(state().settings.language, each.proposed);
    }
    platform::languages::setPreferredForTesting({});
}

} // namespace
