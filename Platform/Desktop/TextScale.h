#pragma once

namespace platform {

/// How much larger than its font says GNOME's user wants letters ("Large Text"). 1 where GNOME isn't
/// installed.
double textScale();

} // namespace platform
