#include "Lavena/Shell/WaylandSession.h"

#include "Lavena/Model/DesktopEntry.h"

#include <QApplication>
#include <QEvent>
#include <QSocketNotifier>
#include <QWidget>

#include <X11/ICE/ICElib.h>
#include <X11/SM/SMlib.h>

#include <cstdlib>
#include <string>
#include <utility>

namespace lavena {

namespace {

/// Tells the session manager the program's name, and not to start it with the next session.
void setClientProperties(SmcConn connection) {
    const auto setProperty = [&](const char* name, const char* type, void* value, std::size_t length) {
        SmPropValue content{int(length), value};
        SmProp property{const_cast<char*>(name), const_cast<char*>(type), 1, &content};
        SmProp* properties[] = {&property};
        SmcSetProperties(connection, 1, properties);
    };
    std::string entry(desktopEntry); // without a name, GNOME's logout dialog omits Lavena
    char restart = SmRestartNever;   // the user decides on the setup page whether Lavena starts at login
    setProperty(SmProgram, SmARRAY8, entry.data(), entry.size());
    setProperty(SmRestartStyleHint, SmCARD8, &restart, 1);
}

} // namespace

WaylandSession::WaylandSession(platform::MainLoop& loop, std::function<bool()> isAllSaved,
                               std::function<bool()> confirmLogout)
    : isAllSaved_(std::move(isAllSaved)), confirmLogout_(std::move(confirmLogout)), background_(loop) {
    if (QGuiApplication::platformName() == "xcb") return; // on X11, Qt itself talks to the session manager
    // By default, the program would end when the session manager has gone.
    IceSetIOErrorHandler([](auto...) {});
    IceSetErrorHandler([](auto...) {});
    SmcSetErrorHandler([](auto...) {});
    // Connects in a task, because a session manager that hangs would never answer.
    background_.run([this] { return connect(this); }, [this](const auto& result) { listen(result.get()); });
}

WaylandSession::~WaylandSession() = default;

/// Connects to the session manager. Returns null if there is none. The callbacks run only after listen().
WaylandSession::Connection WaylandSession::connect(WaylandSession* self) {
    SmcCallbacks callbacks{};
    callbacks.save_yourself = {[](SmcConn, SmPointer session, int, Bool isEnd, int style, Bool) {
                                   const bool mayAsk = isEnd && style == SmInteractStyleAny;
                                   static_cast<WaylandSession*>(session)->prepareEnd(mayAsk);
                               },
                               self};
    callbacks.die = {[](SmcConn, SmPointer) { QCoreApplication::postEvent(qApp, new QEvent(QEvent::Quit)); },
                     self};
    callbacks.save_complete = {[](SmcConn, SmPointer) {}, self};
    callbacks.shutdown_cancelled = {
        [](SmcConn, SmPointer session) { static_cast<WaylandSession*>(session)->handleCancelledLogout(); },
        self};
    char* id = nullptr;
    const Connection connection(SmcOpenConnection(nullptr, nullptr, SmProtoMajor, SmProtoMinor,
                                                  SmcSaveYourselfProcMask | SmcDieProcMask |
                                                      SmcSaveCompleteProcMask | SmcShutdownCancelledProcMask,
                                                  &callbacks, nullptr, &id, 0, nullptr),
                                [](SmcConn each) {
                                    if (each) SmcCloseConnection(each, 0, nullptr);
                                });
    std::free(id);
    return connection;
}

/// Begins to answer the session manager, whose protocol comes from X11 but is used on Wayland, too.
void WaylandSession::listen(Connection connection) {
    if (!connection) return;
    connection_ = std::move(connection);
    setClientProperties(connection_.get());
    const IceConn iceConnection = SmcGetIceConnection(connection_.get());
    notifier_ = std::make_unique<QSocketNotifier>(IceConnectionNumber(iceConnection), QSocketNotifier::Read);
    QObject::connect(notifier_.get(), &QSocketNotifier::activated, [this, iceConnection] {
        if (IceProcessMessages(iceConnection, nullptr, nullptr) != IceProcessMessagesSuccess)
            notifier_->setEnabled(false);
    });
}

/// Called before the session manager ends or saves the session. Lavena either agrees at once, or requests to
/// show the user a question first. `mayAsk` is false if the session manager allows no questions.
void WaylandSession::prepareEnd(bool mayAsk) {
    const auto onPermission = [](SmcConn, SmPointer session) {
        auto* self = static_cast<WaylandSession*>(session);
        self->background_.mailbox->post([self] { self->askUser(); });
    };
    isAnswerPending_ =
        mayAsk && !isAllSaved_() && SmcInteractRequest(connection_.get(), SmDialogNormal, onPermission, this);
    if (!isAnswerPending_) SmcSaveYourselfDone(connection_.get(), True);
}

/// Called when the user has cancelled the logout elsewhere, in the desktop or in another program. Closes the
/// question.
void WaylandSession::handleCancelledLogout() {
    if (!std::exchange(isAnswerPending_, false)) return;
    SmcSaveYourselfDone(connection_.get(), False);
    if (QWidget* question = QApplication::activeModalWidget()) question->close();
}

/// Asks the user whether the session may end, and tells the session manager the answer.
void WaylandSession::askUser() {
    const bool isConfirmed = confirmLogout_();
    if (!std::exchange(isAnswerPending_, false)) return; // the logout was cancelled elsewhere
    SmcInteractDone(connection_.get(), !isConfirmed);
    SmcSaveYourselfDone(connection_.get(), isConfirmed);
}

} // namespace lavena
