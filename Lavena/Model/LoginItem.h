#pragma once

#include "Lavena/Model/AppState.h"

#include <memory>
#include <string_view>

namespace platform {
class Autostart;
}

namespace lavena {

/// Whether Lavena opens when the user logs in. Reads and writes small files; any thread.
class LoginItem {
public:
    explicit LoginItem(std::shared_ptr<platform::Autostart> autostart);

    /// The program's argument when it was opened in this way.
    static constexpr std::string_view argument = "--at-login";

    LoginItemState state() const;
    /// An installed Lavena opens at login from its first start on, until the user says otherwise: this asks
    /// for it once and never again, even if that failed.
    void configureOnFirstLaunch();
    /// Throws platform::Error.
    void set(bool on);

private:
    std::shared_ptr<platform::Autostart> autostart_;
};

} // namespace lavena
