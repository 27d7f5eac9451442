#pragma once

#include "Lavena/Model/Background.h"

#include <functional>
#include <memory>

class QSocketNotifier;
struct _SmcConn;

namespace lavena {

/// Makes a logout or shutdown wait for the user's answer and for unfinished transcription. For that it talks
/// to the session manager, the desktop's program that starts and ends sessions.
///
/// Only needed on Wayland, because on X11 Qt does the same. Use it on the main loop's thread only.
class WaylandSession {
public:
    /// `isAllSaved` returns whether the session may end without a question. If not, `mayEnd` asks the user,
    /// and returns whether the logout continues.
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
    bool isAnswerPending_ = false; ///< whether the session manager waits for the user's answer
    Background background_;
};

} // namespace lavena
