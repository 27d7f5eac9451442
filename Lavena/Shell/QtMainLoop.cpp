#include "Lavena/Shell/QtMainLoop.h"

#include <QCoreApplication>
#include <QTimer>

#include <algorithm>
#include <chrono>

namespace lavena {

void QtMainLoop::post(std::function<void()> function) {
    QMetaObject::invokeMethod(&receiver_, std::move(function), Qt::QueuedConnection);
}

void QtMainLoop::after(double seconds, std::function<void()> function) {
    // Timers belong to the thread that creates them.
    post([this, seconds, function = std::move(function)] {
        // The limit is about eleven days. Qt's timers can't wait longer than 24.
        const std::chrono::duration<double> wait(std::clamp(seconds, 0.0, 1e6));
        QTimer::singleShot(std::chrono::ceil<std::chrono::milliseconds>(wait), Qt::PreciseTimer, &receiver_,
                           function);
    });
}

void QtMainLoop::runPosted() { QCoreApplication::sendPostedEvents(&receiver_); }

} // namespace lavena
