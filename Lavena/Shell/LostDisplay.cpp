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

std::mutex mutex;                ///< guards `onLoss` and `isCalled`
std::condition_variable changed; ///< reports that one of the two has changed
std::function<void()> onLoss;    ///< the function given to whenDisplayIsLost()
bool isCalled = false;           ///< whether the main thread has begun to call it
QtMessageHandler write;          ///< Qt's previous message handler, which writes the log

void callOnMainThread() {
    std::unique_lock lock(mutex);
    const auto call = onLoss;
    isCalled = bool(call);
    changed.notify_all();
    lock.unlock();
    if (call) call();
}

/// Makes the main thread call `onLoss`, and waits while that ends the program. May be called on any thread.
void reportLoss() {
    if (!qApp) return;
    if (QThread::currentThread() == qApp->thread()) return callOnMainThread();
    QMetaObject::invokeMethod(qApp, callOnMainThread, Qt::QueuedConnection);
    std::unique_lock lock(mutex);
    // On a slow computer, the main thread may be busy for some seconds. But it may also be waiting for the
    // lost display forever, so this thread waits no longer than half a minute.
    constexpr std::chrono::seconds timeout(30);
    changed.wait_for(lock, timeout, [] { return isCalled || !onLoss; });
    changed.wait(lock, [] { return !isCalled; });
}

/// Handles Qt's log messages. Only there does Qt report the loss, on any thread, before it ends the program.
void handle(QtMsgType type, const QMessageLogContext& context, const QString& text) {
    write(type, context, text);
    if (text.contains("connection broke")) reportLoss();
}

/// Handles GTK's log messages. On GNOME, Qt loads GTK, which on Wayland reports the loss there, often before
/// Qt notices.
GLogWriterOutput handleGtkMessage(GLogLevelFlags level, const GLogField* fields, gsize count, void*) {
    const auto output = g_log_writer_default(level, fields, count, nullptr);
    std::string_view domain, text;
    for (const GLogField& field : std::span(fields, count)) {
        if (field.length >= 0) continue; // only -1 means that the text ends with a zero
        if (!std::strcmp(field.key, "GLIB_DOMAIN")) domain = static_cast<const char*>(field.value);
        if (!std::strcmp(field.key, "MESSAGE")) text = static_cast<const char*>(field.value);
    }
    const bool isEnd = text.starts_with("Lost connection") ||
                       (text.starts_with("Error ") && text.find(" display") != text.npos);
    if (domain == "Gdk" && isEnd) reportLoss();
    return output;
}

/// Called by Xlib when a connection to an X11 display is lost. GTK, from which Qt takes the look of GNOME,
/// has a connection of its own. When that is lost, Xlib ends the program, perhaps before Qt notices.
int handleX11Loss(Display*) {
    callOnMainThread();
    std::_Exit(EXIT_FAILURE);
}

/// Called when the session manager has gone. On X11, Qt is connected to it, and would end the program. That
/// may happen before the display is lost.
void handleSessionManagerLoss(IceConn) { handleX11Loss(nullptr); }

} // namespace

void whenDisplayIsLost(std::function<void()> function) {
    {
        const std::lock_guard lock(mutex);
        onLoss = std::move(function);
        isCalled = false;
        changed.notify_all();
    }
    if (write) return;
    write = qInstallMessageHandler(handle);
    XSetIOErrorHandler(handleX11Loss);
    if (QGuiApplication::platformName() == "xcb") IceSetIOErrorHandler(handleSessionManagerLoss);
    g_log_set_writer_func(handleGtkMessage, nullptr, nullptr);
}

} // namespace lavena
