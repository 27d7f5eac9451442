#pragma once

#include "Lavena/Model/Background.h"

#include <functional>
#include <memory>

class QSocketNotifier;
struct _SmcConn;

namespace lavena {

/// Makes a logout or shutdown wait for the user's answer, and for unfinished transcription. On X11 Qt does
/// that on its own, on Wayland it doesn't. For the main loop's thread only.
class WaylandSession {
public:
    /// `isAllSaved` returns whether the session may end at once. Otherwise `mayEnd` asks the user and returns
    /// whether the logout continues.
    WaylandSession(platform::MainLoop& loop, std::function<bool()> isAllSaved, std::function<bool()> mayEnd);
    ~WaylandSession();

private:
    using Connection = std::shared_ptr<_SmcConn>;

    static Connection connect(WaylandSession* self);
    void listen(Connection connection);
    void prepareEnd(bool mayAsk);
    void ask();
    void handleCancelledLogout();

    const std::function<bool()> isAllSaved_, mayEnd_;
    Connection connection_;
    std::unique_ptr<QSocketNotifier> notifier_;
    bool isAnswerPending_ = false; ///< the session manager waits for the answer to a question
    Background background_;
};

} // namespace lavena
