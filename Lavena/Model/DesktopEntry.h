#pragma once

#include <string_view>

namespace lavena {

/// By this name, with the ending ".desktop", the desktop knows the application: its menu entry, its windows,
/// its notifications and whether it opens at login.
inline constexpr std::string_view desktopEntry = "local.lavena.Lavena";

} // namespace lavena
