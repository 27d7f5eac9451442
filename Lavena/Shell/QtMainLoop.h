#pragma once

#include "Platform/Tasks/MainLoop.h"

#include <QObject>

namespace lavena {

/// The application's event loop. Make it on that loop's thread; what is posted after its end is dropped.
class QtMainLoop : public platform::MainLoop {
public:
    void post(std::function<void()> function) override;
    void after(double seconds, std::function<void()> function) override;

private:
    QObject receiver_;
};

} // namespace lavena
