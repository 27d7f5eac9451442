#pragma once

#include "Platform/Tasks/MainLoop.h"

#include <QObject>

namespace lavena {

/// The application's event loop. Create it on that loop's thread; functions posted after its end are dropped.
class QtMainLoop : public platform::MainLoop {
public:
    void post(std::function<void()> function) override;
    void after(double seconds, std::function<void()> function) override;
    /// Runs what has been posted when Qt's own loop can't run. Delayed functions aren't run.
    void runPosted();

private:
    QObject receiver_;
};

} // namespace lavena
