#pragma once

#include <memory>
#include <string>
#include <vector>

namespace test {

/// The manager of a session, as GNOME and KDE have it, for one program. It lives as long as this object;
/// meanwhile this process and its children use it as the user's own. One at a time.
class PrivateSessionManager {
public:
    enum class Welcome { anybody, nobody };
    explicit PrivateSessionManager(Welcome welcome = Welcome::anybody);
    ~PrivateSessionManager();
    PrivateSessionManager(const PrivateSessionManager&) = delete;

    /// "end" the session, "save" it for later, "cancel" its end, or have the program "die". Any other word is
    /// just noted.
    void tell(const std::string& order);
    /// All that it was told and that the program has answered, in the manager's words.
    std::vector<std::string> notes() const;
    /// From now on it hears nobody.
    void stop();
    /// Ends it, without a word to the program.
    void leave();

private:
    struct State;
    std::unique_ptr<State> state_;
};

} // namespace test
