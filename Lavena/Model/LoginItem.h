#pragma once

#include "Lavena/Model/AppState.h"

#include <memory>
#include <string_view>

namespace platform {
class Autostart;
}

namespace lavena {

/// Controls whether Lavena starts when the user logs in. The functions return quickly, because they only read
/// and write small files. Thread-safe.
class LoginItem {
public:
    explicit LoginItem(std::shared_ptr<platform::Autostart> autostart);

    /// The argument that the program gets when it is started at login.
    static constexpr std::string_view argument = "--at-login";

    LoginItemState state() const;
    /// Switches the start at login on when an installed Lavena runs for the first time. Later calls do
    /// nothing, so that they never change what the user has chosen.
    void configureOnFirstLaunch();
    /// Switches the start at login on or off. Throws platform::Error.
    void set(bool on);

private:
    std::shared_ptr<platform::Autostart> autostart_;
};

} // namespace lavena
