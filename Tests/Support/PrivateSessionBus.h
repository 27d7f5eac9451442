#pragma once

#include <memory>

namespace test {

/// A D-Bus session bus that starts no services automatically. It lives as long as this object; meanwhile this
/// process and its children use it as the user's own. One at a time.
class PrivateSessionBus {
public:
    PrivateSessionBus();
    ~PrivateSessionBus();
    PrivateSessionBus(const PrivateSessionBus&) = delete;

    /// Starts GNOME's keyring, unlocked, with what the previous one has stored. It can't prompt the user.
    void startKeyring();
    void stopKeyring();

    /// Ends the bus at once, as a crash would.
    void crash();

private:
    struct State;
    std::unique_ptr<State> state_;
};

} // namespace test
