#pragma once

#include "Lavena/Model/Background.h"

#include <functional>
#include <memory>

class QSocketNotifier;
struct _SmcConn;

namespace lavena {

/// Has a logout or a shutdown wait for the user's answer, and for what is still to be written down. Under X11
/// Qt does that by itself, on Wayland it doesn't. Belongs to the main loop.
class WaylandSession {
public:
    /// `isAllSaved` tells whether the session may end at once. Otherwise `mayEnd` asks the user; the session
    /// goes on with its end, or not, when it returns.
    WaylandSession(platform::MainLoop& loop, std::function<bool()> isAllSaved, std::function<bool()> mayEnd);
    ~WaylandSession();

private:
    using Connection = std::shared_ptr<_SmcConn>;

    static Connection connect(WaylandSession* self);
    void listen(Connection connection);
    void prepareEnd(bool mayAsk);
    void ask();
    void stay();

    const std::function<bool()> isAllSaved_, mayEnd_;
    Connection connection_;
    std::unique_ptr<QSocketNotifier> notifier_;
    bool isAwaited_ = false; ///< by the session's manager, since he was told of a question
    Background background_;
};

} // namespace lavena
