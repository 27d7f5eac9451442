#include "Lavena/Shell/LostDisplay.h"

#include <QCoreApplication>
#include <QString>
#include <QThread>

#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <mutex>
#include <utility>

#include <X11/Xlib.h>

namespace lavena {

namespace {

std::mutex mutex;
std::condition_variable changed;
std::function<void()> onLoss;
bool isAwaited = false; ///< until the function has returned, or is wanted no more
QtMessageHandler write;

void await(std::function<void()> function) {
    const std::lock_guard lock(mutex);
    isAwaited = bool(function);
    onLoss = std::move(function);
    changed.notify_all();
}

void callOnMainThread() {
    std::unique_lock lock(mutex);
    const auto call = std::exchange(onLoss, nullptr);
    changed.notify_all();
    lock.unlock();
    if (!call) return;
    call();
    await(nullptr);
}

/// Qt tells nobody but its log, from any thread, which then ends the program.
void handle(QtMsgType type, const QMessageLogContext& context, const QString& text) {
    write(type, context, text);
    if (!text.contains("connection broke") || !qApp) return;
    if (QThread::currentThread() == qApp->thread()) return callOnMainThread();
    QMetaObject::invokeMethod(qApp, callOnMainThread, Qt::QueuedConnection);
    std::unique_lock lock(mutex);
    constexpr std::chrono::seconds patience(5); // the main thread may wait for the display, too
    if (changed.wait_for(lock, patience, [] { return !onLoss; }))
        changed.wait(lock, [] { return !isAwaited; });
}

/// GTK, from which Qt has the looks of GNOME, loses a display of its own, and Xlib ends the program then.
/// That is on the main thread, and may be before Qt notices.
int handleForGtk(Display*) {
    callOnMainThread();
    std::_Exit(EXIT_FAILURE);
}

} // namespace

void whenDisplayIsLost(std::function<void()> function) {
    await(std::move(function));
    if (write) return;
    write = qInstallMessageHandler(handle);
    XSetIOErrorHandler(handleForGtk);
}

} // namespace lavena
