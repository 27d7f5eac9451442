#pragma once

#include "Platform/Tasks/MainLoop.h"

#include <QObject>

namespace lavena {

/// The application's event loop. Make it on that loop's thread; what is posted after its end is dropped.
class QtMainLoop : public platform::MainLoop {
public:
    void post(std::function<void()> function) override;
    void after(double seconds, std::function<void()> function) override;
    /// Runs what has been posted, where Qt's own loop can't. What is to come after a time doesn't.
    void runPosted();

private:
    QObject receiver_;
};

} // namespace lavena
