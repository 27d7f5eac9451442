#pragma once

#include <string>

/// Settings of the GNOME desktop that programs have to look up themselves. On other desktops, these functions
/// return 1, "" and false.
namespace platform::gnome {

/// Returns the factor by which the user wants text to be enlarged ("Large Text").
double textScale();

/// Returns the servers to be reached without the user's proxy, in the format of the variable NO_PROXY.
std::string hostsWithoutProxy();

/// Returns whether the service behind the desktop's own file dialog answers within this time.
bool hasFileDialog(double limitSeconds);

} // namespace platform::gnome
