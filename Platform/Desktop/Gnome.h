#pragma once

#include <string>

/// What programs on GNOME have to ask for themselves. On other desktops it answers 1, false and nothing.
namespace platform::gnome {

/// How much larger than its font says the user wants letters ("Large Text").
double textScale();

/// The servers that the user wants to reach without his proxy, as in NO_PROXY.
std::string proxyExceptions();

/// Whether the service behind the desktop's own file dialog answers within this time.
bool hasFileDialog(double limitSeconds);

} // namespace platform::gnome
