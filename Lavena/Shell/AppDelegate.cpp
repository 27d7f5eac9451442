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

QString toQString(const platform::Path& path) { return QFile::decodeName(path.c_str()); }

/// Returns a file dialog that opens in `folder`. By default, it would open in the folder used last, perhaps
/// on a hanging disk.
QFileDialog* makeDialog(QWidget* parent, std::string_view command, const QString& folder) {
    // The title is the menu command without its "…". GNOME's dialog would otherwise have none.
    return new QFileDialog(parent, plain(command).remove(u'…'), folder);
}

void ask(QFileDialog* dialog, const AppServices::PathReceiver& receive) {
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    QObject::connect(dialog, &QFileDialog::fileSelected,
                     [receive](const QString& file) { receive(QFile::encodeName(file).toStdString()); });
    dialog->open();
}

/// Returns whether a panel shows tray icons now. Qt checks that only once, and after a login the panel may
/// still be starting.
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
      session_(
          services.loop, [this] { return model_.state().isAllSaved(); },
          [this] { return quitForLogout(nullptr); }),
      menu_(std::make_unique<MenuContent>(
          model_, quitting_, [this] { openPanel(); }, [this] { return visibleWindow(); })) {
    services.notifications->setClickHandler(
        [this, mailbox = mailbox_](const auto&, const std::string& token) {
            mailbox->post([this, token] { openPanel(token); });
        });
    QApplication::setQuitOnLastWindowClosed(false);
    QCoreApplication::setQuitLockEnabled(false);
    qApp->installEventFilter(this);
    connect(qApp, &QGuiApplication::commitDataRequest, this, &AppDelegate::endSession, Qt::DirectConnection);
    // Tells the session manager not to start Lavena with the next session. Only the setup decides whether it
    // starts at login, and a restored instance would also open its window.
    connect(
        qApp, &QGuiApplication::saveStateRequest, this,
        [](QSessionManager& session) { session.setRestartHint(QSessionManager::RestartNever); },
        Qt::DirectConnection);
}

AppDelegate::~AppDelegate() { mailbox_->close(); }

AppServices AppDelegate::withDialogs(AppServices services) {
    services.askForFile = [this](const platform::Path& proposed, const AppServices::PathReceiver& receive) {
        auto* dialog = makeDialog(window_.get(), L::exportMarkdown(), toQString(proposed.parent_path()));
        dialog->setAcceptMode(QFileDialog::AcceptSave);
        dialog->setNameFilter("Markdown (*.md)");
        dialog->setDefaultSuffix("md");
        // Qt's own dialog takes text in double quotes for a whole file name.
        dialog->selectFile(plain(proposed.filename().string()).replace('"', '\''));
        ask(dialog, receive);
    };
    services.askForFolder = [this](const platform::Path& start, const AppServices::PathReceiver& receive) {
        auto* dialog = makeDialog(window_.get(), L::chooseFolder(), toQString(start));
        dialog->setFileMode(QFileDialog::Directory);
        dialog->setOption(QFileDialog::ShowDirsOnly);
        dialog->setLabelText(QFileDialog::Accept, plainForButton(L::choose()));
        ask(dialog, receive);
    };
    services.copyText = [](const std::string& text) { QApplication::clipboard()->setText(plain(text)); };
    services.relaunch = [this] { quit(Quitting::By::restart); };
    return services;
}

void AppDelegate::launch(bool isAtLogin) {
    constexpr int loginSeconds = 10;
    showTrayIcon(isAtLogin, isAtLogin ? loginSeconds : 0);
}

/// Shows the icon, and the window if necessary. At login the panel may still be starting, so this waits for
/// it, up to `retries` seconds.
void AppDelegate::showTrayIcon(bool isAtLogin, int retries) {
    if (retries > 0 && !hasTrayHost())
        return mailbox_->after(1, [this, isAtLogin, retries] { showTrayIcon(isAtLogin, retries - 1); });
    // This call blocks. So it comes before the icon exists, about which the panel would ask meanwhile.
    const bool hasTray = QSystemTrayIcon::isSystemTrayAvailable();
    label_ = std::make_unique<MenuBarLabel>(model_, *menu_, [this] { openPanel(); });
    if (!isAtLogin || model_.needsSetup() || !hasTray) openPanel();
}

void AppDelegate::openPanel(const std::string& activationToken) {
    if (!window_) {
        window_ = std::make_unique<MainWindow>(model_);
        window_->installEventFilter(this);
        window_->onQuit = [this] { quit(Quitting::By::user); };
    }
    bringForward(*window_, plain(activationToken));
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
    const auto& accept = state.recording.isIdle() ? L::quitAnyway : L::quitConfirm;
    Alert alert{
        .title = L::quitWhileRecordingTitle(), .message = L::quitWhileRecordingBody(), .accept = accept()};
    if (!state.unsavedReason.empty()) {
        alert.title = L::unsavedTitle();
        alert.message = L::quitWhileUnsaved(state.unsavedReason);
        alert.isDangerous = true;
    }
    return bool(alert.ask(visibleWindow()));
}

bool AppDelegate::eventFilter(QObject* object, QEvent* event) {
    if (object == qApp) {
        if (event->type() == QEvent::ApplicationPaletteChange && label_) label_->draw();
        if (event->type() != QEvent::Quit) return false;
    } else if (object != window_.get() || event->type() != QEvent::Close ||
               QSystemTrayIcon::isSystemTrayAvailable()) {
        return false; // the window closes, but Lavena goes on in the tray
    }
    event->ignore();
    // A request to the whole application comes from the session manager, which doesn't wait for the user's
    // answers.
    const auto by = object == qApp ? Quitting::By::system : Quitting::By::user;
    mailbox_->post([this, by] { quit(by); });
    return true;
}

void AppDelegate::quitWithoutDisplay(QtMainLoop& loop) {
    using Clock = std::chrono::steady_clock;
    constexpr std::chrono::duration<double> speakersLimit(Quitting::speakersLimitSeconds);
    quit(Quitting::By::system);
    for (auto idleSince = Clock::now(); !quitting_.isDone() && Clock::now() - idleSince < speakersLimit;) {
        loop.runPosted();
        if (!model_.state().recording.isIdle()) idleSince = Clock::now();
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
}

/// Called before a logout, which waits until this returns. Asks the user first if not everything is saved.
void AppDelegate::endSession(QSessionManager& session) {
    // If everything is saved, don't quit yet: Xfce also calls this when the user only saves the session for
    // later. If the session does end, a request to quit follows.
    if (model_.state().isAllSaved() || !session.allowsInteraction()) return;
    quitForLogout(&session) ? session.release() : session.cancel();
}

/// Quits because of a logout. Returns true once everything is saved, or false if the user wants to stay. On
/// Wayland, `session` is null.
///
/// Until this returns, the session manager believes that a question is open. It waits longer for the answer
/// than for a program that doesn't respond.
bool AppDelegate::quitForLogout(QSessionManager* session) {
    // The user may log out right after a call, before Lavena has noticed its end. Once it has, everything
    // gets saved and the question needs no answer, so it is accepted automatically. The user may also cancel
    // the logout elsewhere. Qt doesn't report that, but it no longer allows questions then.
    QTimer timer;
    connect(&timer, &QTimer::timeout, [this, session] {
        auto* question = qobject_cast<QDialog*>(QApplication::activeModalWidget());
        if (!question) return;
        if (session && !session->allowsInteraction())
            question->reject();
        else if (model_.state().isAllSaved())
            question->accept();
    });
    timer.start(1000);
    quit(Quitting::By::user);
    timer.stop();
    while (isQuitting() && !quitting_.isDone() && !model_.state().isAllSaved())
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    return isQuitting();
}

} // namespace lavena
