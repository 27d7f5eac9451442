#pragma once

#include "Platform/Tasks/MainLoop.h"

#include <QObject>

namespace lavena {

/// Runs functions in Qt's event loop. Create it on that loop's thread. Functions that are still waiting when
/// it is destroyed are dropped.
class QtMainLoop : public platform::MainLoop {
public:
    void post(std::function<void()> function) override;
    void after(double seconds, std::function<void()> function) override;
    /// Runs the functions posted so far, but not the delayed ones. It is for times when Qt's own loop can't
    /// run.
    void runPosted();

private:
    QObject receiver_;
};

} // namespace lavena
