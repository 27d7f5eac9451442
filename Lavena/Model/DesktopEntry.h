#pragma once

#include <string_view>

namespace lavena {

/// The name of the application's desktop entry, without ".desktop". The desktop uses it for the menu entry,
/// the windows, the notifications and the autostart.
inline constexpr std::string_view desktopEntry = "local.lavena.Lavena";

} // namespace lavena
