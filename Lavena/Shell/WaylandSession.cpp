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
        SmProp property{const_cast<char*>(name), const_cast<char*>(type), 1, &content}, *all = &property;
        SmcSetProperties(connection, 1, &all);
    };
    std::string entry(desktopEntry); // otherwise GNOME's logout dialog omits Lavena
    char restart = SmRestartNever;   // the user decides in the setup whether Lavena starts at login
    setProperty(SmProgram, SmARRAY8, entry.data(), entry.size());
    setProperty(SmRestartStyleHint, SmCARD8, &restart, 1);
}

} // namespace

WaylandSession::WaylandSession(platform::MainLoop& loop, std::function<bool()> isAllSaved,
                               std::function<bool()> mayEnd)
    : isAllSaved_(std::move(isAllSaved)), mayEnd_(std::move(mayEnd)), background_(loop) {
    if (QGuiApplication::platformName() == "xcb") return;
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
    SmcCallbacks calls{};
    calls.save_yourself = {[](SmcConn, SmPointer session, int, Bool isEnd, int style, Bool) {
                               static_cast<WaylandSession*>(session)->prepareEnd(isEnd &&
                                                                                 style == SmInteractStyleAny);
                           },
                           self};
    calls.die = {[](SmcConn, SmPointer) { QCoreApplication::postEvent(qApp, new QEvent(QEvent::Quit)); },
                 self};
    calls.save_complete = {[](SmcConn, SmPointer) {}, self};
    calls.shutdown_cancelled = {
        [](SmcConn, SmPointer session) { static_cast<WaylandSession*>(session)->handleCancelledLogout(); },
        self};
    char* id = nullptr;
    const Connection connection(SmcOpenConnection(nullptr, nullptr, SmProtoMajor, SmProtoMinor,
                                                  SmcSaveYourselfProcMask | SmcDieProcMask |
                                                      SmcSaveCompleteProcMask | SmcShutdownCancelledProcMask,
                                                  &calls, nullptr, &id, 0, nullptr),
                                [](SmcConn each) {
                                    if (each) SmcCloseConnection(each, 0, nullptr);
                                });
    std::free(id);
    return connection;
}

void WaylandSession::listen(Connection connection) {
    if (!connection) return;
    connection_ = std::move(connection);
    setClientProperties(connection_.get());
    const IceConn messages = SmcGetIceConnection(connection_.get());
    notifier_ = std::make_unique<QSocketNotifier>(IceConnectionNumber(messages), QSocketNotifier::Read);
    QObject::connect(notifier_.get(), &QSocketNotifier::activated, [this, messages] {
        if (IceProcessMessages(messages, nullptr, nullptr) != IceProcessMessagesSuccess)
            notifier_->setEnabled(false);
    });
}

/// The session manager calls this before it ends or saves the session. Either allows that at once, or asks to
/// show the user a question first. `mayAsk` is false if questions aren't allowed.
void WaylandSession::prepareEnd(bool mayAsk) {
    const auto ask = [](SmcConn, SmPointer session) {
        auto* self = static_cast<WaylandSession*>(session);
        self->background_.mailbox->post([self] { self->ask(); });
    };
    isAnswerPending_ =
        mayAsk && !isAllSaved_() && SmcInteractRequest(connection_.get(), SmDialogNormal, ask, this);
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
void WaylandSession::ask() {
    const bool mayEnd = mayEnd_();
    if (!std::exchange(isAnswerPending_, false)) return;
    SmcInteractDone(connection_.get(), !mayEnd);
    SmcSaveYourselfDone(connection_.get(), mayEnd);
}

} // namespace lavena
