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

std::mutex mutex;
std::condition_variable changed;
std::function<void()> onLoss;
bool isCalled = false;
QtMessageHandler write;

void callOnMainThread() {
    std::unique_lock lock(mutex);
    const auto call = onLoss;
    isCalled = bool(call);
    changed.notify_all();
    lock.unlock();
    if (call) call();
}

/// Called on any thread.
void reportLoss() {
    if (!qApp) return;
    if (QThread::currentThread() == qApp->thread()) return callOnMainThread();
    QMetaObject::invokeMethod(qApp, callOnMainThread, Qt::QueuedConnection);
    std::unique_lock lock(mutex);
    // The main thread may be busy on a slow computer, or also waiting for the display, and forever.
    constexpr std::chrono::seconds timeout(30);
    changed.wait_for(lock, timeout, [] { return isCalled || !onLoss; });
    changed.wait(lock, [] { return !isCalled; });
}

/// Qt reports the loss only in its log, on any thread, and then ends the program.
void handle(QtMsgType type, const QMessageLogContext& context, const QString& text) {
    write(type, context, text);
    if (text.contains("connection broke")) reportLoss();
}

/// So does GTK on Wayland, often before Qt notices. Qt takes the look of GNOME from it.
GLogWriterOutput handleGtkMessage(GLogLevelFlags level, const GLogField* fields, gsize count, void*) {
    const auto output = g_log_writer_default(level, fields, count, nullptr);
    std::string_view domain, text;
    for (const GLogField& field : std::span(fields, count)) {
        if (field.length >= 0) continue; // may lack the terminating zero
        if (!std::strcmp(field.key, "GLIB_DOMAIN")) domain = static_cast<const char*>(field.value);
        if (!std::strcmp(field.key, "MESSAGE")) text = static_cast<const char*>(field.value);
    }
    const bool isEnd = text.starts_with("Lost connection") ||
                       (text.starts_with("Error ") && text.find(" display") != text.npos);
    if (domain == "Gdk" && isEnd) reportLoss();
    return output;
}

/// GTK, from which Qt takes the look of GNOME, has a connection of its own to an X11 display. When that is
/// lost, Xlib ends the program, on the main thread and perhaps before Qt notices.
int handleX11Loss(Display*) {
    callOnMainThread();
    std::_Exit(EXIT_FAILURE);
}

/// On X11, Qt is connected to the session manager. That may end before the display, and would end the program
/// with it.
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
