#include "Lavena/Shell/LostDisplay.h"

#include <QGuiApplication>
#include <QString>
#include <QThread>

#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <span>
#include <string_view>
#include <utility>

#include <glib.h>

#include <X11/ICE/ICElib.h>
#include <X11/Xlib.h>

namespace lavena {

namespace {

std::mutex mutex;                       ///< guards `lossHandler` and `isEnding`
std::condition_variable changed;        ///< reports that `lossHandler` or `isEnding` has changed
std::function<void()> lossHandler;      ///< the function given to whenDisplayIsLost()
bool isEnding = false;                  ///< whether `lossHandler` is now ending the program
QtMessageHandler defaultMessageHandler; ///< Qt's own, which writes the log; null until ours is installed

void callLossHandler() {
    std::unique_lock lock(mutex);
    const auto call = lossHandler;
    isEnding = bool(call);
    changed.notify_all();
    lock.unlock();
    if (call) call();
}

/// Makes the main thread call `lossHandler`, which ends the program, and waits for that. May be called on any
/// thread.
void reportLoss() {
    if (!qApp) return;
    if (QThread::currentThread() == qApp->thread()) return callLossHandler();
    QMetaObject::invokeMethod(qApp, callLossHandler, Qt::QueuedConnection);
    std::unique_lock lock(mutex);
    // On a slow computer, the main thread may be busy for some seconds. But it may also be waiting for the
    // lost display forever, so this thread waits no longer than half a minute for it to begin.
    constexpr std::chrono::seconds timeout(30);
    changed.wait_for(lock, timeout, [] { return isEnding || !lossHandler; });
    // Once it has begun, wait for as long as it takes, because it ends the program.
    changed.wait(lock, [] { return !isEnding; });
}

/// Handles Qt's log messages, on any thread. If the display is lost, Qt reports that only in a message, and
/// then ends the program.
void handleQtMessage(QtMsgType type, const QMessageLogContext& context, const QString& text) {
    defaultMessageHandler(type, context, text);
    if (text.contains("connection broke")) reportLoss();
}

/// Handles GTK's log messages. On GNOME, Qt loads GTK. On Wayland, GTK reports the loss of the display in a
/// message, too, often before Qt notices.
GLogWriterOutput handleGtkMessage(GLogLevelFlags level, const GLogField* fields, gsize count, void*) {
    const auto output = g_log_writer_default(level, fields, count, nullptr);
    std::string_view domain, text;
    for (const GLogField& field : std::span(fields, count)) {
        if (field.length >= 0) continue; // only -1 means that the text ends with a zero
        if (!std::strcmp(field.key, "GLIB_DOMAIN")) domain = static_cast<const char*>(field.value);
        if (!std::strcmp(field.key, "MESSAGE")) text = static_cast<const char*>(field.value);
    }
    const bool isLoss = text.starts_with("Lost connection") ||
                        (text.starts_with("Error ") && text.find(" display") != text.npos);
    if (domain == "Gdk" && isLoss) reportLoss();
    return output;
}

/// Called by Xlib when a connection to an X11 display is lost. GTK, from which Qt takes the look of GNOME,
/// has a connection of its own. When that is lost, Xlib ends the program, perhaps before Qt notices.
int handleX11Loss(Display*) {
    callLossHandler();
    std::_Exit(EXIT_FAILURE);
}

/// Called when the session manager has gone, perhaps before the display is lost. On X11, Qt is connected to
/// it, and would now end the program without calling `lossHandler`.
void handleSessionManagerLoss(IceConn) { handleX11Loss(nullptr); }

} // namespace

void whenDisplayIsLost(std::function<void()> function) {
    {
        const std::lock_guard lock(mutex);
        lossHandler = std::move(function);
        isEnding = false;
        changed.notify_all();
    }
    if (defaultMessageHandler) return; // the handlers are installed already
    defaultMessageHandler = qInstallMessageHandler(handleQtMessage);
    XSetIOErrorHandler(handleX11Loss);
    if (QGuiApplication::platformName() == "xcb") IceSetIOErrorHandler(handleSessionManagerLoss);
    g_log_set_writer_func(handleGtkMessage, nullptr, nullptr);
}

} // namespace lavena
