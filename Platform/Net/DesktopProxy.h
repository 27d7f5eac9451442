#pragma once

#include "Platform/Net/Http.h"

namespace platform {

/// The one that the user has entered in GNOME's settings. He may change it at any time.
Proxy desktopProxy();

} // namespace platform
