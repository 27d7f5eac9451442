#pragma once

#include <memory>

namespace test {

/// A session bus on which nothing starts by itself. It lives as long as this object; meanwhile this process
/// and its children use it as the user's own. One at a time.
class PrivateSessionBus {
public:
    PrivateSessionBus();
    ~PrivateSessionBus();
    PrivateSessionBus(const PrivateSessionBus&) = delete;

    /// GNOME's keyring, new and unlocked, or as this object's last one left it. It has no way to ask the user
    /// for anything.
    void startKeyring();
    void stopKeyring();

    /// Ends the bus at once, as a crash would.
    void crash();

private:
    struct State;
    std::unique_ptr<State> state_;
};

} // namespace test
