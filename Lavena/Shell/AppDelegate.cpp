#include "Lavena/Shell/AppDelegate.h"

#include "Lavena/Controls/Alert.h"
#include "Lavena/Controls/Label.h"
#include "Lavena/Model/Background.h"
#include "Lavena/Shell/MenuBarLabel.h"
#include "Lavena/Shell/MenuContent.h"
#include "Lavena/Shell/QtMainLoop.h"
#include "Lavena/Texts/L.h"
#include "Lavena/Window/Foreground.h"
#include "Lavena/Window/MainWindow.h"
#include "Platform/Desktop/Notifications.h"

#include <QApplication>
#include <QClipboard>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusReply>
#include <QEvent>
#include <QFileDialog>
#include <QSessionManager>
#include <QTimer>

#include <chrono>
#include <thread>

namespace lavena {

namespace {

QString pathText(const platform::Path& path) { return QFile::decodeName(path.c_str()); }

/// Returns a file dialog that opens in `folder`. By default, it would open in the folder used last, perhaps
/// on a hanging disk.
QFileDialog* makeDialog(QWidget* parent, std::string_view command, const QString& folder) {
    // The title is the menu command without its "…". GNOME's dialog would otherwise have none.
    return new QFileDialog(parent, toQString(command).remove(u'…'), folder);
}

void ask(QFileDialog* dialog, const AppServices::PathReceiver& receive) {
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    QObject::connect(dialog, &QFileDialog::fileSelected,
                     [receive](const QString& file) { receive(QFile::encodeName(file).toStdString()); });
    dialog->open();
}

/// Returns whether a taskbar shows tray icons now. Qt checks that only once, and after a login the taskbar
/// may still be starting.
bool hasTrayHost() {
    constexpr const char* watcher = "org.kde.StatusNotifierWatcher";
    constexpr int limitMilliseconds = 1000;
    auto question = QDBusMessage::createMethodCall(watcher, "/StatusNotifierWatcher",
                                                   "org.freedesktop.DBus.Properties", "Get");
    question << watcher << "IsStatusNotifierHostRegistered";
    const QDBusReply<QVariant> answer =
        QDBusConnection::sessionBus().call(question, QDBus::Block, limitMilliseconds);
    return answer.isValid() && answer.value().toBool();
}

} // namespace

AppDelegate::AppDelegate(AppServices services)
    : mailbox_(std::make_shared<Mailbox>(services.loop)),
      model_(withDialogs(services)),
      quitting_(
          model_, services.loop, [this] { return confirmQuitting(); }, [] { QCoreApplication::exit(); }),
      waylandSession_(
          services.loop, [this] { return model_.state().isAllSaved(); },
          [this] { return quitForLogout(/*x11Session=*/nullptr); }),
      menu_(std::make_unique<MenuContent>(
          model_, quitting_, [this] { openPanel(); }, [this] { return visibleWindow(); })) {
    services.notifications->setClickHandler(
        [this, mailbox = mailbox_](const auto&, const std::string& token) {
            mailbox->post([this, token] { openPanel(token); });
        });
    QApplication::setQuitOnLastWindowClosed(false);
    QCoreApplication::setQuitLockEnabled(false);
    qApp->installEventFilter(this);
    connect(qApp, &QGuiApplication::commitDataRequest, this, &AppDelegate::prepareX11Logout,
            Qt::DirectConnection);
    // Tells the session manager not to start Lavena with the next session. The user decides on the setup page
    // whether Lavena starts at login, and an instance started by the session manager would open its window.
    connect(
        qApp, &QGuiApplication::saveStateRequest, this,
        [](QSessionManager& session) { session.setRestartHint(QSessionManager::RestartNever); },
        Qt::DirectConnection);
}

AppDelegate::~AppDelegate() { mailbox_->close(); }

AppServices AppDelegate::withDialogs(AppServices services) {
    services.askForFile = [this](const platform::Path& proposed, const AppServices::PathReceiver& receive) {
        auto* dialog = makeDialog(window_.get(), L::exportMarkdown(), pathText(proposed.parent_path()));
        dialog->setAcceptMode(QFileDialog::AcceptSave);
        dialog->setNameFilter("Markdown (*.md)");
        dialog->setDefaultSuffix("md");
        // Qt's own dialog takes text in double quotes for a whole file name.
        dialog->selectFile(toQString(proposed.filename().string()).replace('"', '\''));
        ask(dialog, receive);
    };
    services.askForFolder = [this](const platform::Path& start, const AppServices::PathReceiver& receive) {
        auto* dialog = makeDialog(window_.get(), L::chooseFolder(), pathText(start));
        dialog->setFileMode(QFileDialog::Directory);
        dialog->setOption(QFileDialog::ShowDirsOnly);
        dialog->setLabelText(QFileDialog::Accept, escapedForButton(L::choose()));
        ask(dialog, receive);
    };
    services.copyText = [](const std::string& text) { QApplication::clipboard()->setText(toQString(text)); };
    services.relaunch = [this] { quit(Quitting::Reason::restart); };
    return services;
}

void AppDelegate::launch(bool isAtLogin) {
    constexpr int taskbarSeconds = 10; // how long the desktop's taskbar may take to start at login
    launchWithTray(isAtLogin, isAtLogin ? taskbarSeconds : 0);
}

/// Waits for the tray, because at login the desktop's taskbar may still be starting.
void AppDelegate::launchWithTray(bool isAtLogin, int maxTraySeconds) {
    if (maxTraySeconds > 0 && !hasTrayHost())
        return mailbox_->after(
            1, [this, isAtLogin, maxTraySeconds] { launchWithTray(isAtLogin, maxTraySeconds - 1); });
    // Ask this before the icon exists. The call blocks, and the taskbar would send questions about the icon
    // that nobody answers meanwhile.
    const bool hasTray = QSystemTrayIcon::isSystemTrayAvailable();
    trayIcon_ = std::make_unique<MenuBarLabel>(model_, *menu_, [this] { openPanel(); });
    if (!isAtLogin || model_.needsSetup() || !hasTray) openPanel();
}

/// The panel is the main window.
void AppDelegate::openPanel(const std::string& activationToken) {
    if (!window_) {
        window_ = std::make_unique<MainWindow>(model_);
        window_->installEventFilter(this);
        window_->onQuit = [this] { quit(Quitting::Reason::user); };
    }
    bringForward(*window_, toQString(activationToken));
}

bool AppDelegate::reopen(const std::string& activationToken) {
    if (!quitting_.tryCancel()) return false;
    openPanel(activationToken);
    return true;
}

QWidget* AppDelegate::visibleWindow() const {
    return window_ && window_->isVisible() && !window_->isMinimized() ? window_.get() : nullptr;
}

bool AppDelegate::confirmQuitting() {
    const AppState& state = model_.state();
    Alert question;
    if (state.unsavedReason.empty()) {
        question = {.title = L::quitWhileRecordingTitle(),
                    .message = L::quitWhileRecordingBody(),
                    .accept = L::quitConfirm()};
    } else {
        const bool isIdle = state.recording.isIdle(); // then there is no recording to stop
        question = {.title = L::unsavedTitle(),
                    .message = L::quitWhileUnsaved(state.unsavedReason),
                    .accept = isIdle ? L::quitAnyway() : L::quitConfirm(),
                    .isDangerous = true};
    }
    return bool(question.ask(visibleWindow()));
}

bool AppDelegate::eventFilter(QObject* object, QEvent* event) {
    if (object == qApp && event->type() == QEvent::ApplicationPaletteChange && trayIcon_) trayIcon_->draw();
    const bool isQuitRequest = object == qApp && event->type() == QEvent::Quit;
    // With a tray, Lavena goes on there when the window is closed.
    const bool isLastWindowClosed = object == window_.get() && event->type() == QEvent::Close &&
                                    !QSystemTrayIcon::isSystemTrayAvailable();
    if (!isQuitRequest && !isLastWindowClosed) return false;
    event->ignore();
    // A request to the whole application comes from the session manager, which doesn't wait for the user's
    // answers.
    const auto reason = isQuitRequest ? Quitting::Reason::system : Quitting::Reason::user;
    mailbox_->post([this, reason] { quit(reason); });
    return true;
}

void AppDelegate::quitWithoutDisplay(QtMainLoop& loop) {
    using Clock = std::chrono::steady_clock;
    constexpr std::chrono::duration<double> maxIdentifyingTime(Quitting::maxIdentifyingSeconds);
    quit(Quitting::Reason::system);
    auto transcribedAt = Clock::now(); // moves on until only the speakers remain to be identified
    while (!quitting_.isDone() && Clock::now() - transcribedAt < maxIdentifyingTime) {
        loop.runPosted();
        if (!model_.state().recording.isIdle()) transcribedAt = Clock::now();
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
}

/// Called on X11 before a logout, which waits until this returns. If not everything is saved, asks the user
/// and quits.
void AppDelegate::prepareX11Logout(QSessionManager& session) {
    // If everything is saved, don't quit yet: Xfce also calls this when the user only saves the session for
    // later. If the session does end, a request to quit follows.
    if (model_.state().isAllSaved() || !session.allowsInteraction()) return;
    quitForLogout(&session) ? session.release() : session.cancel();
}

/// Quits because of a logout. Returns true once everything is saved, or false if the user wants to stay. On
/// Wayland, `x11Session` is null.
///
/// While this runs, the session manager believes that a question is open, so it waits longer than for a
/// program that doesn't respond.
bool AppDelegate::quitForLogout(QSessionManager* x11Session) {
    QTimer timer;
    connect(&timer, &QTimer::timeout, [this, x11Session] {
        auto* question = qobject_cast<QDialog*>(QApplication::activeModalWidget());
        if (!question) return;
        // The user may have cancelled the logout elsewhere. Qt doesn't report that, but then no longer allows
        // questions.
        if (x11Session && !x11Session->allowsInteraction()) return question->reject();
        // The user may log out right after a call. When Lavena notices the call's end, it saves everything,
        // and the question needs no answer any more.
        if (model_.state().isAllSaved()) question->accept();
    });
    timer.start(1000);
    quit(Quitting::Reason::user); // with `system`, the user wouldn't be asked
    timer.stop();
    while (isQuitting() && !quitting_.isDone() && !model_.state().isAllSaved())
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    return isQuitting();
}

} // namespace lavena
