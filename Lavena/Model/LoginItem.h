#pragma once

#include "Lavena/Model/AppState.h"

#include <memory>
#include <string_view>

namespace platform {
class Autostart;
}

namespace lavena {

/// Whether Lavena starts when the user logs in. Reads and writes small files; thread-safe.
class LoginItem {
public:
    explicit LoginItem(std::shared_ptr<platform::Autostart> autostart);

    /// The argument that the program gets when it is started at login.
    static constexpr std::string_view argument = "--at-login";

    LoginItemState state() const;
    /// Switches this on when an installed Lavena starts for the first time. Tries only once, even if that
    /// fails, so the user's own choice stands from then on.
    void configureOnFirstLaunch();
    /// Throws platform::Error.
    void set(bool on);

private:
    std::shared_ptr<platform::Autostart> autostart_;
};

} // namespace lavena
