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
/// The session manager's protocol comes from X11, but is used on Wayland, too. Qt speaks it only on X11, so
/// this class does so on Wayland. Use it on the main loop's thread only.
class WaylandSession {
public:
    /// `isAllSaved` returns whether the session may end without a question. If not, `confirmLogout` asks the
    /// user, and returns whether the logout continues.
    WaylandSession(platform::MainLoop& loop, std::function<bool()> isAllSaved,
                   std::function<bool()> confirmLogout);
    ~WaylandSession();

private:
    using Connection = std::shared_ptr<_SmcConn>;

    static Connection connect(WaylandSession* self);
    void listen(Connection connection);
    void prepareEnd(bool mayAsk);
    void askUser();
    void handleCancelledLogout();

    const std::function<bool()> isAllSaved_, confirmLogout_;
    Connection connection_;
    std::unique_ptr<QSocketNotifier> notifier_;
    bool isAnswerPending_ = false; ///< whether the session manager waits for the user's answer
    Background background_;        ///< connects to the session manager, which may take long to answer
};

} // namespace lavena
