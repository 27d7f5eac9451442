#pragma once

#include "Platform/System/Path.h"

namespace platform {
class MainLoop;
}

namespace lavena {

class AppDelegate;

/// Saves pictures of what a new user sees, the first questions and the setup page, as PNG files in the
/// folder. Then quits the application. All this happens in the seconds after the function has returned. Skips
/// pictures that can't be written.
void takeSetupSnapshots(AppDelegate& application, platform::MainLoop& loop, const platform::Path& folder);

} // namespace lavena
