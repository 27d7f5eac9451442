#pragma once

/// What programs on GNOME have to ask for themselves. On other desktops it answers 1 and false.
namespace platform::gnome {

/// How much larger than its font says the user wants letters ("Large Text").
double textScale();

/// Whether the service behind the desktop's own file dialog answers within this time.
bool hasFileDialog(double limitSeconds);

} // namespace platform::gnome
