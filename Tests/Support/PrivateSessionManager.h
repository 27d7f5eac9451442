#pragma once

#include <memory>
#include <string>
#include <vector>

namespace test {

/// An X11 session manager, like those of GNOME and KDE, for a single program. It lives as long as this
/// object; meanwhile this process and its children use it as the user's own. Only one may exist at a time.
class PrivateSessionManager {
public:
    enum class Welcome { anybody, nobody }; ///< whose connections are accepted
    explicit PrivateSessionManager(Welcome welcome = Welcome::anybody);
    ~PrivateSessionManager();
    PrivateSessionManager(const PrivateSessionManager&) = delete;

    /// Gives the manager one of these orders: "end" the session, "save" it, "cancel" its end, or make the
    /// program "die". Any other word is only logged.
    void send(const std::string& order);
    /// Returns the orders so far and the program's replies, in the manager's words.
    std::vector<std::string> notes() const;
    /// Suspends the manager, so that it no longer answers.
    void suspend();
    /// Ends the manager without telling the program.
    void exit();

private:
    struct State;
    std::unique_ptr<State> state_;
};

} // namespace test
