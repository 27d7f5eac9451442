#pragma once

#include <string>

/// Settings that programs on GNOME must look up themselves. Elsewhere, these return 1, "" and false.
namespace platform::gnome {

/// The factor by which the user wants text to be enlarged ("Large Text").
double textScale();

/// The servers to be reached without the user's proxy, in the format of NO_PROXY.
std::string proxyExceptions();

/// Returns whether the service behind the desktop's own file dialog answers within this time.
bool hasFileDialog(double limitSeconds);

} // namespace platform::gnome
